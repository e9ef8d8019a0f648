import { spawn } from 'node:child_process';
import { readdirSync, readFileSync } from 'node:fs';
import { win32 } from 'node:path';
import { envValueAnyCase } from './environment.ts';

/** Ends a program that still runs, and everything it has started. */
export function killProcessTree(pid: number): void {
  if (process.platform !== 'win32') {
    for (const id of [-pid, ...startedBy(pid)]) kill(id);
    return;
  }
  const taskkill = win32.join(windowsFolder(process.env), 'System32', 'taskkill.exe');
  const killer = spawn(taskkill, ['/pid', String(pid), '/T', '/F'], { windowsHide: true, stdio: 'ignore' });
  killer.on('error', () => kill(pid));
}

export function windowsFolder(env: NodeJS.ProcessEnv): string {
  return envValueAnyCase(env, 'SystemRoot') || 'C:\\Windows';
}

/** A negative id names a process group. */
function kill(id: number) {
  try {
    process.kill(id, 'SIGKILL');
  } catch {
    // It has ended by itself, or leads no group.
  }
}

/** The program and its descendants, also those in process groups of their own (as `timeout` makes one). */
function startedBy(pid: number): Set<number> {
  const found = new Set([pid]);
  const processes = linuxProcesses();
  // A set is walked to its end, including what is added on the way.
  for (const id of found) {
    for (const each of processes) if (each.parent === id || each.session === id) found.add(each.pid);
  }
  return found;
}

/** Empty on other systems: there the process group has to do. */
function linuxProcesses() {
  if (process.platform !== 'linux') return [];
  return readdirSync('/proc').flatMap(name => {
    try {
      if (!/^\d/.test(name)) return [];
      const status = readFileSync(`/proc/${name}/stat`, 'utf8');
      // The program's name, in parentheses, may hold anything.
      const [, parent, , session] = status
        .slice(status.lastIndexOf(')') + 2)
        .split(' ')
        .map(Number);
      return [{ pid: Number(name), parent, session }];
    } catch {
      return [];
    }
  });
}
