/*
 * Lists, suspends, resumes, ends and inspects the processes of Windows by calls into kernel32 and
 * ntdll. The list comes from a snapshot, completed by a start time for each process. What concerns
 * a single process goes through `withProcess`, which lends an open handle for the length of one
 * callback. A process that cannot be opened raises no error: the callback is skipped, and the
 * caller answers with the value it began with. The module is also imported on other systems, so
 * the functions ask for the bound libraries when they are called.
 */
import { bindOnce } from '../foreign-functions.ts';
import type { Running } from './running.ts';

const allProcesses = 2;
const terminate = 1;
const readMemory = 0x10;
const suspendResume = 0x800;
const query = 0x400;
const queryLimited = 0x1000;
const stillActive = 259;
const basicInformation = 0;
const imageInformation = 37;
const needsNoConsole = 2;
/** Git takes a smaller one of a test that it runs for an answer: "this commit is bad". */
const failed = 255;

const windowsApi = bindOnce(koffi => {
  // Windows writes into this memory directly, so order and width of the fields must match its own
  // layout. The caller has to fill in `size` before the first call, or Windows refuses it.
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
  // koffi writes the result into the first element of an array that the caller passes, hence the
  // `[0]` in `startOf`.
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
    ReadProcessMemory: kernel32.func('ReadProcessMemory', 'int32_t', [
      'intptr_t',
      'uint64_t',
      'void *',
      'size_t',
      'void *',
    ]),
    CloseHandle: kernel32.func('CloseHandle', 'int32_t', ['intptr_t']),
    NtResumeProcess: ntdll.func('NtResumeProcess', 'int32_t', ['intptr_t']),
    NtSuspendProcess: ntdll.func('NtSuspendProcess', 'int32_t', ['intptr_t']),
    NtQueryInformationProcess: ntdll.func('NtQueryInformationProcess', 'int32_t', [
      'intptr_t',
      'int32_t',
      'void *',
      'uint32_t',
      'void *',
    ]),
  };
});

/** Without those that this user may not look at. */
export function runningPrograms(): Running[] {
  const api = windowsApi();
  const list = api.CreateToolhelp32Snapshot(allProcesses, 0);
  const entry = { size: api.entrySize } as { size: number; pid: number; parent: number; name: string };
  const found: Running[] = [];
  // Each step overwrites the same `entry`, so its fields are copied out before the next one. A
  // zero from either call ends the walk.
  for (let more = api.Process32FirstW(list, entry); more; more = api.Process32NextW(list, entry)) {
    const { pid, parent, name } = entry;
    const started = startOf(pid);
    // 0 means ended or not to be opened. Without a start time `ProgramTree` could not tell a
    // process from a later one with the same number.
    if (started > 0) found.push({ pid, started, name, parent });
  }
  api.CloseHandle(list);
  return found;
}

/** 0 for one that has ended: it stays in the list while somebody holds it. */
function startOf(pid: number): number {
  const api = windowsApi();
  const [started, ...others] = [[0], [0], [0], [0]] as [number[], number[], number[], number[]];
  // Stays 0 when the process cannot be opened, which differs from `stillActive`, so the result is
  // 0 as well.
  const code = [0];
  withProcess(pid, queryLimited, process => {
    api.GetProcessTimes(process, started, ...others);
    api.GetExitCodeProcess(process, code);
  });
  // Windows counts in steps of 100 nanoseconds since 1601, more than a number holds exactly. The
  // rounding is the same each time, so two looks at one process still compare equal.
  return code[0] === stillActive ? Number(started[0]) : 0;
}

/**
 * The handle is valid only inside `act`, which must neither keep it nor use it later.
 */
function withProcess(pid: number, rights: number, act: (process: number | bigint) => void) {
  const api = windowsApi();
  const handle = api.OpenProcess(rights, 0, pid);
  if (!handle) return;
  act(handle);
  api.CloseHandle(handle);
}

/**
 * Windows counts suspensions: a process suspended twice needs two resumes before it runs again.
 */
export const resume = (pid: number) => withProcess(pid, suspendResume, windowsApi().NtResumeProcess);
export const suspend = (pid: number) => withProcess(pid, suspendResume, windowsApi().NtSuspendProcess);

export function endAsFailed(pid: number): void {
  withProcess(pid, terminate, process => windowsApi().TerminateProcess(process, failed));
}

/** Whether a program is of the kind that has windows of its own and needs no console. */
export function hasOwnWindow(pid: number): boolean {
  // Zeros remain when nothing could be read. They differ from `needsNoConsole`, so the answer is
  // then false.
  const image = Buffer.alloc(64);
  withProcess(pid, queryLimited, process => {
    windowsApi().NtQueryInformationProcess(process, imageInformation, image, image.length, null);
  });
  return image.readUInt32LE(32) === needsNoConsole;
}

/** From the program's own memory: only newer versions of Windows tell it otherwise. */
export function commandLine(pid: number): string {
  const api = windowsApi();
  let text = '';
  withProcess(pid, query | readMemory, process => {
    const read = (address: bigint, length: number) => {
      const bytes = Buffer.alloc(length);
      api.ReadProcessMemory(process, address, bytes, length, null);
      return bytes;
    };
    // Follows addresses in the other process: `basic` leads to a block, the block to the
    // parameters, and these hold the length and address of the text. If an early step fails, its
    // zeros carry on to a length of 0, and the text stays empty.
    const basic = Buffer.alloc(48);
    api.NtQueryInformationProcess(process, basicInformation, basic, basic.length, null);
    const parameters = read(basic.readBigUInt64LE(8) + 0x20n, 8).readBigUInt64LE();
    const line = read(parameters + 0x70n, 16);
    // The length counts bytes, not characters: `node a.js` has 9 characters and takes 18 bytes.
    text = read(line.readBigUInt64LE(8), line.readUInt16LE()).toString('utf16le');
  });
  return text;
}
