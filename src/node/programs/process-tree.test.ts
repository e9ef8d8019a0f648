import { expect, onTestFinished, test, vi } from 'vitest';
import { killProcessTree } from './process-tree.ts';
import { runningPrograms } from './running.ts';

vi.mock('./running.ts', () => ({ runningPrograms: vi.fn() }));

test('git keeps its console for a moment, after which nothing ends that has the number of an ended program', () => {
  vi.useFakeTimers();
  const kill = vi.spyOn(process, 'kill').mockReturnValue(true);
  onTestFinished(() => {
    vi.useRealTimers();
    kill.mockRestore();
  });
  const killed = () => kill.mock.calls.flatMap(([pid, signal]) => (signal === 'SIGKILL' ? [pid] : []));
  const shell = { pid: 6, started: 1, name: 'powershell.exe', parent: 1 };
  const console = { pid: 7, started: 2, name: 'conhost.exe', parent: 6 };
  const git = { pid: 8, started: 3, name: 'git.exe', parent: 6 };
  const hook = { pid: 9, started: 4, name: 'sh.exe', parent: 8 };
  vi.mocked(runningPrograms).mockReturnValue([shell, console, git, hook]);
  killProcessTree(6);
  expect(killed().sort()).toEqual([6, 9]);

  const late = { ...hook, pid: 10, started: 5 };
  const stranger = { pid: 9, started: 6, name: 'editor.exe', parent: 1 };
  const itsChild = { pid: 11, started: 7, name: 'node.exe', parent: 9 };
  vi.mocked(runningPrograms).mockReturnValue([git, late, stranger, itsChild]);
  kill.mockClear();
  vi.runAllTimers();
  expect(killed()).toEqual([8, 10]);
});
