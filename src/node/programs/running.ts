import { readdirSync, readFileSync } from 'node:fs';
import { bindOnce } from '../foreign-functions.ts';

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

/** Empty on other systems than Windows and Linux, and where Windows does not tell. */
export function runningPrograms(): Running[] {
  try {
    if (process.platform === 'win32') return windowsPrograms();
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
      const fields = status
        .slice(end + 2)
        .split(' ')
        .map(Number);
      const [, parent = 0, , session] = fields;
      const name = status.slice(status.indexOf('(') + 1, end);
      return [{ pid: Number(id), started: fields[19] ?? 0, name, parent, session }];
    } catch {
      return [];
    }
  });
}

const allProcesses = 2;
const queryLimited = 0x1000;

const windowsApi = bindOnce(koffi => {
  const entry = koffi.struct({
    size: 'uint32_t',
    usage: 'uint32_t',
    pid: 'uint32_t',
    heap: 'uintptr_t',
    module: 'uint32_t',
    threads: 'uint32_t',
    parent: 'uint32_t',
    priority: 'int32_t',
    flags: 'uint32_t',
    name: koffi.array('char16_t', 260, 'String'),
  });
  const time = koffi.out(koffi.pointer('uint64_t'));
  const kernel32 = koffi.load('kernel32.dll');
  const next = (name: string) =>
    kernel32.func(name, 'int32_t', ['intptr_t', koffi.inout(koffi.pointer(entry))]);
  return {
    entrySize: koffi.sizeof(entry),
    CreateToolhelp32Snapshot: kernel32.func('CreateToolhelp32Snapshot', 'intptr_t', ['uint32_t', 'uint32_t']),
    Process32FirstW: next('Process32FirstW'),
    Process32NextW: next('Process32NextW'),
    OpenProcess: kernel32.func('OpenProcess', 'intptr_t', ['uint32_t', 'int32_t', 'uint32_t']),
    GetProcessTimes: kernel32.func('GetProcessTimes', 'int32_t', ['intptr_t', time, time, time, time]),
    CloseHandle: kernel32.func('CloseHandle', 'int32_t', ['intptr_t']),
  };
});

/** Without those that this user may not look at. */
function windowsPrograms(): Running[] {
  const api = windowsApi();
  const list = api.CreateToolhelp32Snapshot(allProcesses, 0);
  const entry = { size: api.entrySize } as { size: number; pid: number; parent: number; name: string };
  const found: Running[] = [];
  for (let more = api.Process32FirstW(list, entry); more; more = api.Process32NextW(list, entry)) {
    const { pid, parent, name } = entry;
    const started = startOf(pid);
    if (started > 0) found.push({ pid, started, name, parent });
  }
  api.CloseHandle(list);
  return found;
}

function startOf(pid: number): number {
  const api = windowsApi();
  const handle = api.OpenProcess(queryLimited, 0, pid);
  if (!handle) return 0;
  const [started, ...others] = [[0], [0], [0], [0]] as [number[], number[], number[], number[]];
  api.GetProcessTimes(handle, started, ...others);
  api.CloseHandle(handle);
  return Number(started[0]);
}
