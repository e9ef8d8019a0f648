import type { EngineOutput } from '../shared/messages/engine-outputs.ts';
import type { LockBackend } from './sessions/locks.ts';
import type { PlatformKind, PrepareImage, ShellRunner } from './tools/types.ts';

/** Names and values in the user's secret store. */
export type SecretStore = {
  get(name: string): Promise<string | null>;
  /** Null removes the secret. */
  set(name: string, value: string | null): Promise<void>;
};

/** Everything the controller wants from the outside, so that a test can stand in for any of it. */
export type EngineDeps = {
  dataDir: string;
  home: string;
  /** Where the programs of this user find each other, if not in his home folder. */
  meetingHome?: string;
  appVersion: string;
  devModels: boolean;
  emit: (output: EngineOutput) => void;
  reconnect: {
    setTimer: (run: () => void, ms: number) => unknown;
    clearTimer: (timer: unknown) => void;
    /** Uniform in [0, 1). */
    random: () => number;
  };

  // Services of the host. Each answers within its time-out or fails.
  /** The key of a model endpoint; `stale` is one that was just refused. */
  requestKey?: (endpoint: string, stale: string | null) => Promise<string>;
  renewSession?: () => Promise<void>;
  requestToken?: (client?: string, renew?: boolean) => Promise<string>;
  requestE2eKey?: () => Promise<string>;
  secrets?: SecretStore;
  prepareImage?: PrepareImage;
  trashSession?: (sessionId: string) => Promise<void>;

  /** Absent: the PowerShell tool runs commands inside the engine. */
  tools?: { shell: { runner: ShellRunner } };
  subTools?: { shell: { runner: ShellRunner } };

  // Replaceable parts of the machine, each with the engine's own default.
  platform?: PlatformKind;
  env?: NodeJS.ProcessEnv;
  managedFile?: string | null;
  /** Keeps a session open in one engine at a time; absent where the system has no such locks. */
  lockBackend?: LockBackend;
  modelFetch?: typeof fetch;
  telemetryFetch?: typeof fetch;
  dispatchFetch?: typeof fetch;
  dispatchIntervalMs?: number;
  telemetryRetryMs?: number;
  rateLimitSleep?: (ms: number, signal: AbortSignal) => Promise<void>;
};
