const ownModel = 'claude-cli';
const prefix = `${ownModel}/`;
export const claudeContextWindow = 200_000;

export const claudeModelId = (value: string): string => (value === 'default' ? ownModel : prefix + value);

/** What the program calls the model; empty for its own choice. */
export const claudeAlias = (id: string): string => (id.startsWith(prefix) ? id.slice(prefix.length) : '');

/** For the user's shell, which takes any of these quotes for the end of a text. */
export const claudeLoginCommand = (path: string): string =>
  `& '${path.replace(/['\u2018-\u201b]/g, quote => quote + quote)}' auth login`;
