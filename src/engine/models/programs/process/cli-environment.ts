import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import type { Environment } from '../../../../node/programs/environment.ts';

/** What a program needs to find its user, the network and the system. Nothing else of ours is its business. */
const passedEnvNames = new Set(
  [
    ['HOME', 'USER', 'LOGNAME', 'USERNAME', 'LANG', 'LANGUAGE', 'TZ', 'TMPDIR', 'TMP', 'TEMP'],
    ['XDG_CONFIG_HOME', 'XDG_DATA_HOME', 'XDG_CACHE_HOME', 'XDG_STATE_HOME', 'XDG_RUNTIME_DIR'],
    ['HTTP_PROXY', 'HTTPS_PROXY', 'NO_PROXY', 'ALL_PROXY'],
    ['SSL_CERT_FILE', 'SSL_CERT_DIR', 'NODE_EXTRA_CA_CERTS'],
    ['SYSTEMROOT', 'WINDIR', 'USERPROFILE', 'APPDATA', 'LOCALAPPDATA', 'PROGRAMDATA', 'HOMEDRIVE'],
    ['HOMEPATH', 'SYSTEMDRIVE', 'COMSPEC', 'PATHEXT', 'PROGRAMFILES'],
    ['CLAUDE_CONFIG_DIR'],
  ].flat(),
);

const withheld = { claude: [], codex: ['HOME', 'CLAUDE_CONFIG_DIR'], copilot: ['CLAUDE_CONFIG_DIR'] };

/** The environment of a program that works in its own `folder`. It finds no other program by name. */
export async function cliEnvironment(
  program: keyof typeof withheld,
  folder: string,
  source: NodeJS.ProcessEnv,
  more: Environment = {},
): Promise<Environment> {
  const bin = join(folder, 'bin');
  await mkdir(bin, { mode: 0o700 });
  const left: readonly string[] = withheld[program];
  const passed = Object.entries(source).filter((entry): entry is [string, string] => {
    const [name, value] = entry;
    const known = name.toUpperCase();
    return !!value && (passedEnvNames.has(known) || known.startsWith('LC_')) && !left.includes(known);
  });
  return { ...Object.fromEntries(passed), PATH: bin, ...more };
}
