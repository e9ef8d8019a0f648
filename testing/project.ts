/*
 * Makes a temporary folder with the given files and a tool context rooted in it, then runs tools
 * there and gives their outcome as text that is the same on each run.
 */
import { mkdirSync, mkdtempSync, readFileSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { onTestFinished } from 'vitest';
import type { ToolContext, ToolDefinition, ToolInput } from '../src/engine/tools/types.ts';

/** For tests: a folder with files, removed after the test, and tool calls in it. */
export function testProject(files: { [name: string]: string | Uint8Array } = {}) {
  // The temporary folder may be a link; a tool that resolves it would then name another path, and
  // the replacement by "<cwd>" would miss it.
  const cwd = realpathSync(mkdtempSync(join(tmpdir(), 'oru-project-')));
  onTestFinished(() => rmSync(cwd, { recursive: true, force: true }));
  const path = (name: string) => join(cwd, name);
  for (const [name, content] of Object.entries(files)) {
    // A name may contain folders, as in "a/b.txt".
    mkdirSync(dirname(path(name)), { recursive: true });
    writeFileSync(path(name), content);
  }
  const context: ToolContext = {
    cwd,
    signal: new AbortController().signal,
    readDenied: () => false,
    readDenyRules: [],
    prepareImage: null,
    home: cwd,
    attachedImage: () => null,
    userAgent: 'oru/test',
    sessionId: 'session',
    sandbox: () => true,
  };
  return {
    cwd,
    path,
    read: (name: string) => readFileSync(path(name), 'utf8'),
    /** The result, or the error's message; the folder is written as "<cwd>". */
    call: async (tool: ToolDefinition, input: ToolInput, more: Partial<ToolContext> = {}) => {
      // `more` comes last, so a test can override any part of the context for one call.
      const result = await tool.run(input, { ...context, ...more }).catch((error: Error) => {
        return `${error.name}: ${error.message}`;
      });
      return result.replaceAll(cwd, '<cwd>');
    },
  };
}
