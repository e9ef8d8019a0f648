import { chmodSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { build } from 'esbuild';
import type { ProgramSettings } from './settings.ts';

export const codingPrograms = ['claude', 'codex', 'copilot'] as const;
export type CodingProgram = (typeof codingPrograms)[number];

/**
 * Puts a program into a folder, under the name by which it is looked for on the PATH. It finds nothing there itself,
 * so it names its interpreter in full. `root` is the folder of the sources.
 */
export async function installCodingProgram(
  folder: string,
  name: CodingProgram,
  root = process.cwd(),
): Promise<string> {
  const file = join(folder, name);
  mkdirSync(folder, { recursive: true });
  await build({
    absWorkingDir: root,
    entryPoints: [`practice/coding-programs/${name}.ts`],
    outfile: file,
    bundle: true,
    platform: 'node',
    target: 'node20',
    format: 'cjs',
    banner: { js: `#!${process.execPath}` },
    logLevel: 'warning',
  });
  chmodSync(file, 0o755);
  return file;
}

/** Tells an installed program how to be from its next start on. */
export const setCodingProgram = (file: string, settings: ProgramSettings): void =>
  writeFileSync(`${file}.json`, JSON.stringify(settings));
