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

const allProcesses = 2;
const queryLimited = 0x1000;
const terminate = 1;
const suspendResume = 0x800;
const stillActive = 259;
const imageInformation = 37;
/** Git takes a smaller one of a test that it runs for an answer: "this commit is bad". */
const failed = 255;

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
  const ntdll = koffi.load('ntdll.dll');
  const next = (name: string) =>
    kernel32.func(name, 'int32_t', ['intptr_t', koffi.inout(koffi.pointer(entry))]);
  return {
    entrySize: koffi.sizeof(entry),
    CreateToolhelp32Snapshot: kernel32.func('CreateToolhelp32Snapshot', 'intptr_t', ['uint32_t', 'uint32_t']),
    Process32FirstW: next('Process32FirstW'),
    Process32NextW: next('Process32NextW'),
    OpenProcess: kernel32.func('OpenProcess', 'intptr_t', ['uint32_t', 'int32_t', 'uint32_t']),
    GetProcessTimes: kernel32.func('GetProcessTimes', 'int32_t', ['intptr_t', time, time, time, time]),
    GetExitCodeProcess: kernel32.func('GetExitCodeProcess', 'int32_t', [
      'intptr_t',
      koffi.out(koffi.pointer('uint32_t')),
    ]),
    TerminateProcess: kernel32.func('TerminateProcess', 'int32_t', ['intptr_t', 'uint32_t']),
    NtSuspendProcess: ntdll.func('NtSuspendProcess', 'int32_t', ['intptr_t']),
    NtQueryInformationProcess: ntdll.func('NtQueryInformationProcess', 'int32_t', [
      'intptr_t',
      'int32_t',
      'void *',
      'uint32_t',
      'void *',
    ]),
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

/** 0 for one that has ended: it stays in the list while somebody holds it. */
function startOf(pid: number): number {
  const api = windowsApi();
  const [started, ...others] = [[0], [0], [0], [0]] as [number[], number[], number[], number[]];
  const code = [0];
  withProcess(pid, queryLimited, process => {
    api.GetProcessTimes(process, started, ...others);
    api.GetExitCodeProcess(process, code);
  });
  return code[0] === stillActive ? Number(started[0]) : 0;
}

function withProcess(pid: number, rights: number, act: (process: number | bigint) => void) {
  const api = windowsApi();
  const handle = api.OpenProcess(rights, 0, pid);
  if (!handle) return;
  act(handle);
  api.CloseHandle(handle);
}

/** Whether a program is of the kind that has windows of its own and needs no console. */
export function hasOwnWindow(pid: number): boolean {
  const image = Buffer.alloc(64);
  withProcess(pid, queryLimited, process => {
    windowsApi().NtQueryInformationProcess(process, imageInformation, image, image.length, null);
  });
  return image.readUInt32LE(32) === 2;
}

/** It stands still until it is ended. */
export function suspend(pid: number): void {
  if (process.platform === 'win32') withProcess(pid, suspendResume, windowsApi().NtSuspendProcess);
  else kill(pid, 'SIGSTOP');
}

/** Whoever has started it takes it for a check that has failed. */
export function endAsFailed(pid: number): void {
  if (process.platform !== 'win32') kill(pid);
  else withProcess(pid, terminate, process => windowsApi().TerminateProcess(process, failed));
}

/** A negative number names a process group. */
export function kill(id: number, signal: NodeJS.Signals = 'SIGKILL'): void {
  try {
    process.kill(id, signal);
  } catch {
    // It has ended by itself, or leads no group.
  }
}
