/** What tells this build from others of its version; each may be empty. */
export type Build = { commit: string; date: string; number: string };

/** Put in by the build. */
declare const oruBuild: Build | undefined;

export const build: Build = typeof oruBuild === 'undefined' ? { commit: '', date: '', number: '' } : oruBuild;
