import { environmentWithout, envValueAnyCase } from '../../node/programs/environment.ts';
import { registryText } from '../../node/registry.ts';

const shellKey = 'SOFTWARE\\Microsoft\\PowerShell\\1\\ShellIds\\Microsoft.PowerShell';
const policyVariable = 'PSExecutionPolicyPreference';

/** The environment in which Windows PowerShell can run what developers run, given that of the host. */
export function commandEnvironment(env: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  // With the module path of a newer PowerShell, from which we may have been started, this one misses commands.
  const own = environmentWithout(env, /^PSModulePath$/i);
  // Where nobody has chosen a policy no script runs at all, and "npm" is one. What an administrator orders still holds.
  const chosen = envValueAnyCase(env, policyVariable) || hasScriptPolicy();
  return chosen ? own : { ...own, [policyVariable]: 'RemoteSigned' };
}

function hasScriptPolicy(): boolean {
  try {
    return (['user', 'machine'] as const).some(
      root => registryText(root, shellKey, 'ExecutionPolicy') !== null,
    );
  } catch {
    // Nothing is changed for somebody whose choice cannot be read.
    return true;
  }
}
