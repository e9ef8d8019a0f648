import { runPiped } from '../../../node/programs/piped-program.ts';

export type ProgramRun = {
  file: string;
  args: string[];
  cwd: string;
  env: NodeJS.ProcessEnv;
  input?: string;
  timeoutMs: number;
  /** Bytes of each of both outputs; whoever writes more is ended. */
  maxOutput: number;
  signal?: AbortSignal;
};

export type ProgramResult = {
  /** Null for a program that was ended or could not be started. */
  code: number | null;
  stdout: string;
  stderr: string;
  timedOut: boolean;
};

/** Runs a program to its end. It never fails; its own programs end with it. */
export async function runProgram(run: ProgramRun): Promise<ProgramResult> {
  const { input = '', maxOutput, signal } = run;
  const ending = new AbortController();
  const end = () => ending.abort();
  if (signal?.aborted) end();
  signal?.addEventListener('abort', end);
  const output = limited(maxOutput, end);
  const errorOutput = limited(maxOutput, end);
  try {
    const { code, stopped } = await runPiped({
      ...run,
      input,
      signal: ending.signal,
      onOutput: output.add,
      onErrorOutput: errorOutput.add,
    });
    return {
      code: stopped ? null : code,
      stdout: output.text(),
      stderr: errorOutput.text(),
      timedOut: stopped === 'timedOut',
    };
  } catch {
    return { code: null, stdout: '', stderr: '', timedOut: false };
  } finally {
    signal?.removeEventListener('abort', end);
  }
}

function limited(max: number, onMore: () => void) {
  const pieces: string[] = [];
  let size = 0;
  return {
    add: (piece: string) => {
      size += Buffer.byteLength(piece);
      if (size > max) onMore();
      else pieces.push(piece);
    },
    text: () => pieces.join(''),
  };
}
