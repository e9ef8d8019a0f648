import { isRecord, type PlainRecord } from '../../../../shared/checks.ts';

const ownModel = 'claude-cli';
const prefix = `${ownModel}/`;

export const claudeModelId = (value: string): string => (value === 'default' ? ownModel : prefix + value);

/** What the program calls the model; empty for its own choice. */
export const claudeAlias = (id: string): string => (id.startsWith(prefix) ? id.slice(prefix.length) : '');

export const isClaudeCliModel = (id: string): boolean => id === ownModel || id.startsWith(prefix);

export const isClaudeWrapperEnabled = ({ wrappers }: PlainRecord): boolean =>
  isRecord(wrappers) && wrappers.claude === true;

/** For the user's shell, which takes any of these quotes for the end of a text. */
export const claudeLoginCommand = (path: string): string =>
  `& '${path.replace(/['\u2018-\u201b]/g, quote => quote + quote)}' auth login`;
