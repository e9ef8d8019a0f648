export type DecisionSource =
  'rule' | 'protected' | 'private' | 'plant' | 'mode' | 'outside-cwd' | 'grant' | 'default';

export type PermissionDecision = {
  decision: 'allow' | 'ask' | 'deny';
  /** The step that decided. */
  source: DecisionSource;
  /** The deciding rule or grant. */
  rule?: string;
  guarded?: 'settings' | 'git';
  /** The reason in words, where the source does not say it all. */
  why?: string;
  /** The answer may hold for the session. */
  grantable: boolean;
  /** The rules such an answer grants. */
  grants?: string[];
  /** The same for the user to read. */
  grantLabel?: string;
};

export const ask = (source: DecisionSource, why?: string): PermissionDecision => ({
  decision: 'ask',
  source,
  ...(why && { why }),
  grantable: false,
});

const longestShown = 80;

/** A question that one answer settles for the session. */
export function askOnce(source: DecisionSource, grants: string[], why?: string): PermissionDecision {
  const shown = grants.map(rule => {
    const line = rule.replace(/\s+/g, ' ');
    return line.length > longestShown ? `${line.slice(0, longestShown)}…` : line;
  });
  return { ...ask(source, why), grantable: true, grants, grantLabel: shown.join(', ') };
}
