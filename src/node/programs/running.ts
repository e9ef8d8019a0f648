import { readdirSync, readFileSync } from 'node:fs';
import * as windows from './windows-programs.ts';

/** A program that runs. Its number alone may soon be that of another one. */
export type Running = {
  pid: number;
  /** Counted in the system's own way. */
  started: number;
  name: string;
  parent: number;
  /** Elsewhere than on Windows, the first program of its terminal, or of its pipes. */
  session?: number | undefined;
};

const onWindows = process.platform === 'win32';

/** Empty on other systems than Windows and Linux, and where Windows does not tell. */
export function runningPrograms(): Running[] {
  try {
    if (onWindows) return windows.runningPrograms();
    return process.platform === 'linux' ? linuxPrograms() : [];
  } catch {
    return [];
  }
}

function linuxPrograms(): Running[] {
  return readdirSync('/proc').flatMap(id => {
    try {
      if (!/^\d/.test(id)) return [];
      const status = readFileSync(`/proc/${id}/stat`, 'utf8');
      // The program's name, in parentheses, may hold anything.
      const end = status.lastIndexOf(')');
      const [state, ...fields] = status.slice(end + 2).split(' ');
      // It has ended, and its parent has not taken notice.
      if (state === 'Z') return [];
      const [parent = 0, , session] = fields.map(Number);
      const name = status.slice(status.indexOf('(') + 1, end);
      return [{ pid: Number(id), started: Number(fields[18]), name, parent, session }];
    } catch {
      return [];
    }
  });
}

/** The words with which a program was started; empty where they cannot be had. */
export function commandLine(pid: number): string {
  try {
    return onWindows
      ? windows.commandLine(pid)
      : readFileSync(`/proc/${pid}/cmdline`, 'utf8').replaceAll('\0', ' ');
  } catch {
    return '';
  }
}

/** It stands still until it is ended, or goes on. */
export const suspend = (pid: number) => (onWindows ? windows.suspend(pid) : kill(pid, 'SIGSTOP'));
export const resume = (pid: number) => (onWindows ? windows.resume(pid) : kill(pid, 'SIGCONT'));

/** Whoever has started it takes it for a check that has failed. */
export const endAsFailed = (pid: number) => (onWindows ? windows.endAsFailed(pid) : kill(pid));

/** A negative number names a process group. */
export function kill(id: number, signal: NodeJS.Signals = 'SIGKILL'): void {
  try {
    process.kill(id, signal);
  } catch {
    // It has ended by itself, or leads no group.
  }
}
