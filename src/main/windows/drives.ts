import { bindOnce } from '../../node/foreign-functions.ts';

const logicalDrives = bindOnce(koffi => koffi.load('kernel32.dll').func('GetLogicalDrives', 'uint32_t', []));

/** The roots of all drives, also of those that are empty or far away: none is looked into. */
export function driveRoots(): string[] {
  const letters = [...'ABCDEFGHIJKLMNOPQRSTUVWXYZ'];
  const present: number = logicalDrives()();
  return letters.filter((_, at) => present & (1 << at)).map(letter => `${letter}:\\`);
}
