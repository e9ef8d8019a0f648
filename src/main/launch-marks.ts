const names = ['whenReady', 'readyToShow', 'accountModels', 'mcp'] as const;
export type LaunchMark = (typeof names)[number];
type Marks = { [K in LaunchMark]: number };

/**
 * Notes when each stage of the start was first reached, by a clock that counts milliseconds from the start
 * of the process, and reports the four times once.
 */
export function launchMarks(clock: () => number, report: (marks: Marks) => void) {
  const marks = new Map<LaunchMark, number>();
  return {
    /** True only for the call that completes the set. */
    mark(name: LaunchMark): boolean {
      try {
        const elapsed = clock();
        if (marks.has(name) || !Number.isFinite(elapsed) || elapsed < 0) return false;
        marks.set(name, Math.round(elapsed));
        if (marks.size < names.length) return false;
        report(Object.fromEntries(marks) as Marks);
        return true;
      } catch {
        return false;
      }
    },
  };
}
