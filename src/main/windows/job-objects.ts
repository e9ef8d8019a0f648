import { totalmem } from 'node:os';
import { bindOnce } from '../../node/foreign-functions.ts';

const killOnClose = 0x2000;
const breakawayOk = 0x800;
const silentBreakawayOk = 0x1000;
const processMemory = 0x100;
const jobMemory = 0x200;
const extendedLimitInformation = 9;
const processIdList = 3;
const mostMembers = 1_024;
const setQuotaAndTerminate = 0x101;

const gib = 1_073_741_824;
const processMemoryLimit = 2 * gib;

/** The host's own job: whatever the host has started ends with it. */
export type AppJob = {
  /** The host was in some job already when it started. */
  wasInJob: boolean;
  /** Lets the processes outlive the host. */
  releaseKillOnClose(): void;
  /** Nothing that starts becomes part of the job, until what this gives is called. */
  leave(): () => void;
};

/** The job of one command. A limited one may take half of the machine's memory, and ends with all that it has left. */
export type CommandJob = {
  release(): void;
  /** The numbers of its programs. */
  members(): number[];
  /** What to add to the output of a command that ran out of its memory; else null. */
  memoryNote(): string | null;
};

type Limits = { flags: number; process?: number; job?: number };
type Handle = number | bigint;

const jobObjectApi = bindOnce(koffi => {
  const basic = koffi.struct({
    PerProcessUserTimeLimit: 'int64_t',
    PerJobUserTimeLimit: 'int64_t',
    LimitFlags: 'uint32_t',
    MinimumWorkingSetSize: 'size_t',
    MaximumWorkingSetSize: 'size_t',
    ActiveProcessLimit: 'uint32_t',
    Affinity: 'size_t',
    PriorityClass: 'uint32_t',
    SchedulingClass: 'uint32_t',
  });
  const extended = koffi.struct({
    BasicLimitInformation: basic,
    IoInfo: koffi.array('uint64_t', 6),
    ProcessMemoryLimit: 'size_t',
    JobMemoryLimit: 'size_t',
    PeakProcessMemoryUsed: 'size_t',
    PeakJobMemoryUsed: 'size_t',
  });
  const record = koffi.pointer(extended);
  const members = koffi.struct({
    assigned: 'uint32_t',
    listed: 'uint32_t',
    pids: koffi.array('size_t', mostMembers, 'Array'),
  });
  const int = koffi.pointer('int32_t');
  const kernel32 = koffi.load('kernel32.dll');
  const query = (answer: typeof extended) =>
    kernel32.func('QueryInformationJobObject', 'int32_t', [
      'intptr_t',
      'int32_t',
      koffi.out(koffi.pointer(answer)),
      'uint32_t',
      'void *',
    ]);
  return {
    recordSize: koffi.sizeof(extended),
    membersSize: koffi.sizeof(members),
    queryLimits: query(extended),
    queryMembers: query(members),
    CreateJobObjectW: kernel32.func('CreateJobObjectW', 'intptr_t', ['void *', 'void *']),
    SetInformationJobObject: kernel32.func('SetInformationJobObject', 'int32_t', [
      'intptr_t',
      'int32_t',
      record,
      'uint32_t',
    ]),
    AssignProcessToJobObject: kernel32.func('AssignProcessToJobObject', 'int32_t', ['intptr_t', 'intptr_t']),
    GetCurrentProcess: kernel32.func('GetCurrentProcess', 'intptr_t', []),
    IsProcessInJob: kernel32.func('IsProcessInJob', 'int32_t', ['intptr_t', 'intptr_t', koffi.out(int)]),
    GetLastError: kernel32.func('GetLastError', 'uint32_t', []),
    OpenProcess: kernel32.func('OpenProcess', 'intptr_t', ['uint32_t', 'int32_t', 'uint32_t']),
    CloseHandle: kernel32.func('CloseHandle', 'int32_t', ['intptr_t']),
  };
});

/** Fails with the function's name and the system's error number. */
function succeeded<T>(name: string, result: T): T {
  // Read before anything else is called, or it is the error of something else.
  if (!result) throw new Error(`${name} failed: ${jobObjectApi().GetLastError()}`);
  return result;
}

function createJob(): Handle {
  const api = jobObjectApi();
  return succeeded('CreateJobObjectW', api.CreateJobObjectW(null, null));
}

/** The whole record is written, so everything that is not named is zero. */
function limitRecord({ flags, process = 0, job = 0 }: Limits) {
  return {
    BasicLimitInformation: {
      PerProcessUserTimeLimit: 0,
      PerJobUserTimeLimit: 0,
      LimitFlags: flags,
      MinimumWorkingSetSize: 0,
      MaximumWorkingSetSize: 0,
      ActiveProcessLimit: 0,
      Affinity: 0,
      PriorityClass: 0,
      SchedulingClass: 0,
    },
    IoInfo: [0, 0, 0, 0, 0, 0],
    ProcessMemoryLimit: process,
    JobMemoryLimit: job,
    PeakProcessMemoryUsed: 0,
    PeakJobMemoryUsed: 0,
  };
}

function setLimits(job: Handle, limits: Limits) {
  const api = jobObjectApi();
  const { recordSize } = api;
  const done = api.SetInformationJobObject(job, extendedLimitInformation, limitRecord(limits), recordSize);
  succeeded('SetInformationJobObject', done);
}

function assign(job: Handle, process: Handle) {
  succeeded('AssignProcessToJobObject', jobObjectApi().AssignProcessToJobObject(job, process));
}

/** Puts this process into a job that ends everything in it when this process is gone, however it ends. */
export function enterAppJob(): AppJob {
  const api = jobObjectApi();
  const self = api.GetCurrentProcess();
  const inJob = [0];
  api.IsProcessInJob(self, 0, inJob);
  const job = createJob();
  let kill = killOnClose;
  let outside = 0;
  const update = () => setLimits(job, { flags: kill | breakawayOk | (outside > 0 ? silentBreakawayOk : 0) });
  update();
  assign(job, self);
  return {
    wasInJob: inJob[0] !== 0,
    releaseKillOnClose() {
      kill = 0;
      update();
    },
    leave() {
      outside += 1;
      update();
      return () => {
        outside -= 1;
        update();
      };
    },
  };
}

/** Puts a command that has just started into a job of its own. What it has started before stays outside. */
export function containCommand(pid: number, limited: boolean): CommandJob {
  const api = jobObjectApi();
  const job = createJob();
  const limit = Math.floor(totalmem() / 2);
  try {
    const limits = {
      flags: killOnClose | processMemory | jobMemory,
      process: processMemoryLimit,
      job: limit,
    };
    setLimits(job, limited ? limits : { flags: breakawayOk });
    const process = succeeded('OpenProcess', api.OpenProcess(setQuotaAndTerminate, 0, pid));
    try {
      assign(job, process);
    } finally {
      api.CloseHandle(process);
    }
  } catch (error) {
    api.CloseHandle(job);
    throw error;
  }
  let open = true;
  return {
    release: () => {
      if (open) api.CloseHandle(job);
      open = false;
    },
    members: () => {
      const list = { listed: 0, pids: [] as number[] };
      if (open) api.queryMembers(job, processIdList, list, api.membersSize, null);
      return list.pids.slice(0, list.listed).map(Number);
    },
    memoryNote: () => {
      if (!open || !limited) return null;
      const record = {} as ReturnType<typeof limitRecord>;
      const { recordSize } = api;
      if (!api.queryLimits(job, extendedLimitInformation, record, recordSize, null)) return null;
      return memoryKillNote(Number(record.PeakJobMemoryUsed), limit);
    },
  };
}

/** For the model: why its command found no more memory. Null while the command kept well under the limit. */
function memoryKillNote(peak: number, limit: number): string | null {
  if (limit <= 0 || peak < limit * 0.99) return null;
  return `[killed by oru: the command used ${sizeText(peak)} of memory, over half of this machine's (${sizeText(2 * limit)}) — it would have run the machine out of memory. Search smaller files or narrower patterns (a long-line file with a {0,N} pattern makes grep grow without end); do not grep session files under ~/.oru/projects]`;
}

function sizeText(bytes: number): string {
  return bytes >= gib ? `${(bytes / gib).toFixed(1)} GB` : `${Math.floor(bytes / 1_048_576)} MB`;
}
