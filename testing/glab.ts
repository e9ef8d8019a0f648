import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { PracticeGitLab } from '../practice/gitlab/server.ts';
import type { GlabRunner } from '../src/engine/workflow/gitlab/glab.ts';

/**
 * Asks the practice GitLab as its program `glab` would in a folder with this remote, but without starting a program
 * for each call. It names no host, so it suits a client that is told none.
 */
export function quickGlab({ programs }: PracticeGitLab, origin = ''): GlabRunner {
  const address = readFileSync(join(programs, 'address'), 'utf8');
  return async (args, input = new Uint8Array()) => {
    const call = { args, origin, host: '', input: Buffer.from(input).toString() };
    const answer = await fetch(address, { method: 'POST', body: JSON.stringify(call) });
    const { stdout, stderr, code } = (await answer.json()) as {
      stdout: string;
      stderr: string;
      code: number;
    };
    return {
      stdout: Buffer.from(stdout),
      stderr: Buffer.from(stderr),
      failed: code !== 0,
      notFound: false,
    };
  };
}
