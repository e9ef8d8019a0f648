import { bindOnce } from '../../node/foreign-functions.ts';
import { environmentWithout, envValueAnyCase } from '../../node/programs/environment.ts';

const shellKey = 'SOFTWARE\\Microsoft\\PowerShell\\1\\ShellIds\\Microsoft.PowerShell';
const currentUser = 0x8000_0001 | 0;
const localMachine = 0x8000_0002 | 0;
const textValue = 2;
const policyVariable = 'PSExecutionPolicyPreference';

const registry = bindOnce(koffi => ({
  RegGetValueW: koffi
    .load('advapi32.dll')
    .func('RegGetValueW', 'int32_t', [
      'intptr_t',
      'str16',
      'str16',
      'uint32_t',
      'void *',
      'void *',
      'void *',
    ]),
}));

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
    const { RegGetValueW } = registry();
    const isSet = (root: number) =>
      RegGetValueW(root, shellKey, 'ExecutionPolicy', textValue, null, null, null) === 0;
    return isSet(currentUser) || isSet(localMachine);
  } catch {
    // Nothing is changed for somebody whose choice cannot be read.
    return true;
  }
}
