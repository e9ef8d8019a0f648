import { release, type } from 'node:os';
import type { PlatformKind } from '../../../shared/paths.ts';

export type EnvironmentFacts = { cwd: string; platform: string; date: string; branch: string | null };

/** Tells the model where it is. */
export function envBlock({ cwd, platform, date, branch }: EnvironmentFacts): string {
  return [
    '<env>',
    `working directory: ${cwd}`,
    `platform: ${platform}`,
    `date: ${date}`,
    branch === null ? 'git: not a git repository' : `git branch: ${branch}`,
    '</env>',
  ].join('\n');
}

export function platformText(platform: PlatformKind, architecture: string): string {
  const system = platform === 'win32' ? 'Windows' : type();
  return `${system} ${release()} ${architecture === 'x64' ? 'x86_64' : architecture}`;
}

/** The date on the user's calendar. */
export function localDate(time: Date): string {
  const two = (value: number) => String(value).padStart(2, '0');
  return `${time.getFullYear()}-${two(time.getMonth() + 1)}-${two(time.getDate())}`;
}
