/**
 * Recognises plain three-part version numbers and holds them against a range that includes its
 * lower end but not its upper.
 */
const isVersion = /^\d+\.\d+\.\d+$/;

export const versionIn = (word: string): string | null => (isVersion.test(word) ? word : null);

/** Part by part, a missing one counting as 0. */
export function compareVersions(one: string, other: string): number {
  const [parts, others] = [one, other].map(version => version.split('.').map(Number)) as [number[], number[]];
  for (let at = 0; at < Math.max(parts.length, others.length); at += 1) {
    // Compared as numbers, 0.142.4 is above 0.99.0; as text it would be below.
    const difference = (parts[at] ?? 0) - (others[at] ?? 0);
    if (difference !== 0) return difference;
  }
  return 0;
}

export const isTested = (version: string, { min, max }: { min: string; max: string }): boolean =>
  compareVersions(version, min) >= 0 && compareVersions(version, max) < 0;
