import { win32 } from 'node:path';
import { type Environment, environmentWithout, envValueAnyCase } from './environment.ts';
import { windowsFolder } from './process-tree.ts';

/** Carries a command text past the command line, whose length is limited. */
export const commandVariable = 'ORU_WINDOWS_AGENT_COMMAND';

/** Windows PowerShell 5.1, which every Windows has. */
export function powerShellLaunch(env: NodeJS.ProcessEnv, home: string) {
  return {
    file: win32.join(windowsFolder(env), 'System32', 'WindowsPowerShell', 'v1.0', 'powershell.exe'),
    args: ['-NoLogo'],
    cwd: envValueAnyCase(env, 'USERPROFILE') || home,
  };
}

/** The environment without what is ours: it would turn programs started by a command into parts of this one. */
export function shellEnvironment(env: NodeJS.ProcessEnv): Environment {
  return environmentWithout(env, /^(?:ELECTRON_|ORU_WINDOWS_)/i);
}

const consoleSetUp = [
  "$ProgressPreference='SilentlyContinue'",
  '[Console]::InputEncoding=[Text.UTF8Encoding]::new($false)',
  '[Console]::OutputEncoding=[Text.UTF8Encoding]::new($false)',
  '$OutputEncoding=[Console]::OutputEncoding',
];

/**
 * Runs a script block so that the process ends with the last program's exit code, or with 1 when only the command
 * itself reported errors. What native programs write to their error output counts as no error.
 */
function shellPrelude(scriptBlock: string): string[] {
  return [
    '$__oruErrors=$Error.Count',
    // As in a new shell: whoever asks for 0 means a program that has run.
    '$global:LASTEXITCODE=$null',
    `& ${scriptBlock}`,
    '$__oruCode=0',
    "if($LASTEXITCODE){$__oruCode=$LASTEXITCODE}elseif(@($Error | Select-Object -First ($Error.Count-$__oruErrors) | Where-Object { $_.FullyQualifiedErrorId -notlike 'NativeCommandError*' }).Count){$__oruCode=1}",
    '$host.SetShouldExit($__oruCode)',
  ];
}

/** For a command that comes through standard input. */
export const stdinCommandPrelude = [
  ...consoleSetUp,
  ...shellPrelude('([ScriptBlock]::Create([Console]::In.ReadToEnd()))'),
].join(';');

/** For a command in `commandVariable`. */
export const envCommandPrelude = [
  ...consoleSetUp,
  `$__oruCommand=[ScriptBlock]::Create($env:${commandVariable})`,
  `Remove-Item Env:${commandVariable}`,
  ...shellPrelude('$__oruCommand'),
].join(';');
