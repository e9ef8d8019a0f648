/**
 * Parses references to Issues and merge requests, and builds and recognises labels that carry a
 * four-character agent id.
 */
export type IssueRef = { kind: 'issue' | 'mr'; n: bigint };

/**
 * The pattern below allows 20 digits, which can exceed 64 bits: 18446744073709551615 is accepted,
 * 18446744073709551616 gives null.
 */
const largest = 2n ** 64n - 1n;

/** "#12", "12" and "GH-12" name an Issue, "!12" a merge request. */
export function parseIssueRef(text: string): IssueRef | null {
  // Zero and leading zeros do not match, so each number has one spelling per prefix.
  const [, prefix, digits] = /^(#|!|GH-)?([1-9]\d{0,19})$/.exec(text) ?? [];
  if (digits === undefined || BigInt(digits) > largest) return null;
  return { kind: prefix === '!' ? 'mr' : 'issue', n: BigInt(digits) };
}

const agentId = '[A-Z0-9]{4}';

export const isAgentId = (text: string): boolean => new RegExp(`^${agentId}$`).test(text);
export const isAgentLabel = (text: string): boolean => new RegExp(`^agent::${agentId}$`).test(text);
export const agentLabel = (id: string): string => `agent::${id}`;
