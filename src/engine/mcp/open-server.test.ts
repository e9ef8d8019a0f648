/*
 * Starts a tool server and a language server from the same bare command, with the platform given
 * as win32, and checks the environment that reaches the interpreter of each. A shell script named
 * in ComSpec writes that environment to a text file, and the test polls both files for the
 * variable.
 */
import { chmodSync, existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { DispatchHeaders } from '../dispatch/headers.ts';
import { FolderDiagnostics } from '../lsp/folder-diagnostics.ts';
import { openServer } from './open-server.ts';
import { makeMcpServerConfig } from './servers/config.ts';

test('a server that is a batch file finds none of its programs in the folder', async () => {
  // What Windows calls C:\server.cmd is here a file of that name, and its interpreter only notes what it gets.
  const folder = mkdtempSync(join(tmpdir(), 'oru-batch-'));
  // The batch file's name holds no slash, so on a POSIX host it is relative and lands in the
  // working directory.
  const before = process.cwd();
  process.chdir(folder);
  onTestFinished(() => {
    process.chdir(before);
    rmSync(folder, { recursive: true });
  });
  writeFileSync('C:\\server.CMD', '');
  const noteOf = (name: string) => join(folder, name);
  const envFor = (name: string) => {
    writeFileSync(name, `#!/bin/sh\n/usr/bin/env > ${noteOf(name)}.txt\n`);
    chmodSync(name, 0o755);
    return { PATH: 'C:\\', ComSpec: noteOf(name), nodefaultcurrentdirectoryinexepath: '' };
  };
  const command = 'server';

  // Calling envFor also writes the script; a name for each caller keeps one's note from passing
  // for the other's.
  const access = {
    deps: { env: envFor('tools') },
    platform: 'win32',
    headers: new DispatchHeaders(),
  } as const;
  const tools = openServer(makeMcpServerConfig('mine', { command }), folder, access, false);
  await tools.notify({ jsonrpc: '2.0', method: 'x' }, new AbortController().signal);
  const diagnostics = new FolderDiagnostics({
    platform: 'win32',
    env: envFor('language'),
    emit: () => {},
    post: () => {},
  });
  writeFileSync('main.go', '');
  diagnostics.take(folder, { go: { command } }, 'run')!.afterEdit('main.go');

  // Until a note exists the poll yields false, which fails the match and is tried again.
  for (const name of ['tools', 'language']) {
    const note = `${noteOf(name)}.txt`;
    await expect
      .poll(() => existsSync(note) && readFileSync(note, 'utf8'))
      .toMatch(/^NoDefaultCurrentDirectoryInExePath=1$/m);
  }
  await Promise.all([tools.close(), diagnostics.close()]);
});
