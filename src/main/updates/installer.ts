import type { spawn } from 'node:child_process';
import { createHash } from 'node:crypto';
import { closeSync, openSync, readSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { windowsFolder } from '../../node/programs/process-tree.ts';
import { catalogText } from '../../shared/texts/catalogue.ts';
import type { PreparedUpdate } from './prepare.ts';
import { UpdateError } from './requests.ts';

type Spawn = typeof spawn;

/** How long an installer has to run before we make room for it. */
const firstMomentMs = 200;
const quitDelaySeconds = 3;

/** It has lain on the disk since it was proven. Reads it at one go: at quit nothing waits for an answer. */
export function checkAgain({ file, sha256 }: PreparedUpdate): void {
  const hash = createHash('sha256');
  const piece = Buffer.allocUnsafe(1_048_576);
  const handle = openSync(file, 'r');
  try {
    for (let size = readSync(handle, piece); size > 0; size = readSync(handle, piece)) {
      hash.update(piece.subarray(0, size));
    }
  } finally {
    closeSync(handle);
  }
  if (hash.digest('hex') !== sha256) throw new UpdateError(catalogText('desktop.update.err.hashMismatch'));
}

const onItsOwn = { detached: true, stdio: 'ignore', windowsHide: true } as const;

/** Starts the installer, which starts the new version. It fails unless the installer runs. */
export function startInstaller(file: string, spawn: Spawn): Promise<void> {
  return new Promise((resolve, reject) => {
    // Its working folder must not be one that it replaces.
    const child = spawn(file, ['--updated', '/S', '--force-run'], { ...onItsOwn, cwd: dirname(file) });
    child.on('error', reject);
    child.on('exit', code =>
      code === 0 ? resolve() : reject(new Error(`the installer ended with ${code}`)),
    );
    child.on('spawn', () => setTimeout(resolve, firstMomentMs));
    child.unref();
  });
}

/** Starts the installer once this application has ended. */
export function startInstallerAfterQuit(file: string, env: NodeJS.ProcessEnv, spawn: Spawn): void {
  const { program, args } = quitInstallCommand(file, windowsFolder(env), quitDelaySeconds);
  const child = spawn(program, args, { ...onItsOwn, cwd: dirname(file), windowsVerbatimArguments: true });
  // It is reported later, when nobody is there any more.
  child.on('error', () => {});
  if (child.pid === undefined) throw new Error(`${program} could not be started`);
  child.unref();
}

/** The command line is written as cmd reads it: it drops the outer quotes and leaves all within them alone. */
export function quitInstallCommand(file: string, windows: string, seconds: number) {
  if (/["%&]/.test(file + windows)) throw new Error('installer path not usable');
  const system = (name: string) => join(windows, 'System32', name);
  const times = Math.max(1, Math.floor(seconds)) + 1;
  const line = `"${system('ping.exe')}" -n ${times} 127.0.0.1 >nul & "${file}" --updated /S`;
  return { program: system('cmd.exe'), args: ['/d', '/s', '/c', `"${line}"`] };
}
