const versionForm = /^([0-9]+\.[0-9]+\.[0-9]+)\+oru\.([0-9]+)$/;

/** Which of two builds of the same release is the later one; null when they are not of one release. */
export const comparePackVersions = (a: string, b: string): -1 | 0 | 1 | null => {
  const [left, right] = [versionForm.exec(a), versionForm.exec(b)];
  if (!left || !right || left[1] !== right[1]) return null;
  const [one, other] = [BigInt(left[2]!), BigInt(right[2]!)];
  if (one === other) return 0;
  return one < other ? -1 : 1;
};
