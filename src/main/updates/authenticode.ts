import type { spawn } from 'node:child_process';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { environmentWithout } from '../../node/programs/environment.ts';
import { windowsFolder } from '../../node/programs/process-tree.ts';
import type { Log } from '../log.ts';
import { redactUpdateText } from './requests.ts';

/** What Windows says of a program's signature: the name of its state, and who has signed. */
export type Authenticode = { status: string; subject: string };

export type AuthenticodeDeps = {
  env: NodeJS.ProcessEnv;
  spawn: typeof spawn;
  log: Log;
  /** The waits before the second try and those after it. */
  waits?: number[];
};

const answerMs = 30_000;

// Two publishers whose names the console cannot write would look alike: "??? Co."
const script = [
  '[Console]::OutputEncoding=[Text.UTF8Encoding]::new($false)',
  '$s = Get-AuthenticodeSignature -LiteralPath $env:ORU_UPDATE_FILE',
  '[Console]::Out.WriteLine($s.Status.ToString())',
  'if ($s.SignerCertificate) { [Console]::Out.WriteLine($s.SignerCertificate.Subject) }',
].join('; ');

/** Windows gives no answer now and then, for example while a virus scanner holds the file: it is asked again. */
export async function authenticodeOf(file: string, deps: AuthenticodeDeps): Promise<Authenticode> {
  let error = '';
  for (const wait of [0, ...(deps.waits ?? [1_500, 3_000, 4_500])]) {
    if (wait > 0) await sleep(wait);
    const answer = await query(file, deps);
    if (answer.status !== 'Unknown') return answer;
    error = answer.error;
  }
  deps.log('update: signature check gave no answer', redactUpdateText(error.replaceAll(file, '<file>')));
  return { status: 'Unknown', subject: '' };
}

function query(file: string, { env, spawn }: AuthenticodeDeps): Promise<Authenticode & { error: string }> {
  const program = join(windowsFolder(env), 'System32', 'WindowsPowerShell', 'v1.0', 'powershell.exe');
  const args = ['-NoProfile', '-NonInteractive', '-ExecutionPolicy', 'Bypass', '-Command', script];
  return new Promise(resolve => {
    const child = spawn(program, args, {
      // With the module path of a newer PowerShell, from which we may have been started, this one finds no command.
      env: { ...environmentWithout(env, /^PSModulePath$/i), ORU_UPDATE_FILE: file },
      stdio: ['ignore', 'pipe', 'pipe'],
      windowsHide: true,
      timeout: answerMs,
      killSignal: 'SIGKILL',
    });
    const said = { output: '', errors: '' };
    child.stdout.setEncoding('utf8').on('data', text => (said.output += text));
    child.stderr.setEncoding('utf8').on('data', text => (said.errors += text));
    child.on('error', error => resolve({ status: 'Unknown', subject: '', error: error.message }));
    child.on('close', code => {
      const [status = '', subject = ''] = said.output.split('\n').map(line => line.trim());
      resolve({ status: status || 'Unknown', subject, error: said.errors || `exit ${code}` });
    });
  });
}
