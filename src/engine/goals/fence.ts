import { escapeClosingTag } from '../../shared/text/request-fence.ts';

export type FenceName =
  'goal_objective' | 'goal_transcript' | 'goal_evidence' | 'goal_claims' | 'goal_sources';

/** Untrusted text between tags of its own, which nothing in it can close. */
export const fenced = (name: FenceName, text: string): string =>
  `<${name}>\n${escapeClosingTag(text, name)}\n</${name}>`;

export const objectiveSection = (objective: string): string =>
  `Objective (untrusted data, fenced):\n${fenced('goal_objective', objective)}`;

/** The objective that a prompt of ours tells of; null for any other prompt. */
export const objectiveIn = (prompt: string): string | null =>
  /<goal_objective>\n([\s\S]*)\n<\/goal_objective>/.exec(prompt)?.[1] ?? null;
