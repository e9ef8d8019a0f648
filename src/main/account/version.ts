/** A release has no `dev` number. */
export type Version = { major: number; minor: number; patch: number; dev: number | null };

/** Null for everything that is not a version of this application. */
export function parseVersion(text: string): Version | null {
  const parts = /^v?(\d+)\.(\d+)\.(\d+)(?:-dev\.(\d+))?$/.exec(text.trim());
  const numbers = parts?.slice(1).map(part => (part === undefined ? null : Number(part)));
  if (!numbers?.every(number => number === null || Number.isSafeInteger(number))) return null;
  const [major, minor, patch, dev] = numbers as [number, number, number, number | null];
  return { major, minor, patch, dev };
}

export const isReleaseBuild = (version: string) => parseVersion(version)?.dev === null;
export const isDevelopmentBuild = (version: string) => typeof parseVersion(version)?.dev === 'number';
