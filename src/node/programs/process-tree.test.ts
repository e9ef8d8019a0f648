import { expect, onTestFinished, test, vi } from 'vitest';
import { killProcessTree } from './process-tree.ts';
import { runningPrograms } from './running.ts';

vi.mock('./running.ts', () => ({ runningPrograms: vi.fn() }));

test('what is left of a git ends later, and nothing that has the number of an ended program by then', () => {
  vi.useFakeTimers();
  const kill = vi.spyOn(process, 'kill').mockReturnValue(true);
  onTestFinished(() => {
    vi.useRealTimers();
    kill.mockRestore();
  });
  const git = { pid: 8, started: 2, name: 'git', parent: 7 };
  const hook = { pid: 9, started: 3, name: 'sh', parent: 8 };
  vi.mocked(runningPrograms).mockReturnValue([{ pid: 7, started: 1, name: 'sh', parent: 1 }, git, hook]);
  killProcessTree(7);
  vi.mocked(runningPrograms).mockReturnValue([
    git,
    { ...hook, pid: 10, started: 4 },
    { pid: 9, started: 5, name: 'editor', parent: 1 },
    { pid: 11, started: 6, name: 'node', parent: 9 },
  ]);
  kill.mockClear();
  vi.runAllTimers();
  expect(kill.mock.calls.map(([pid]) => pid)).toEqual([8, 10]);
});
