import { win32 } from 'node:path';
import { registryText } from '../registry.ts';

const name = 'NODE_OPTIONS';
const machineKey = 'SYSTEM\\CurrentControlSet\\Control\\Session Manager\\Environment';

/**
 * An installed Electron takes most of the user's NODE_OPTIONS out of the environment of each of its processes, and so
 * out of that of every program they start. Here they come back, for those programs alone: Electron has read its own.
 */
export function restoreNodeOptions(
  env: NodeJS.ProcessEnv = process.env,
  { platform, versions, execPath }: Pick<NodeJS.Process, 'platform' | 'versions' | 'execPath'> = process,
): void {
  // This is how Electron itself tells an installed application.
  const installed =
    versions.electron !== undefined && win32.basename(execPath).toLowerCase() !== 'electron.exe';
  if (platform !== 'win32' || !installed) return;
  try {
    const options = registryText('user', 'Environment', name) ?? registryText('machine', machineKey, name);
    if (options !== null) env[name] = options;
  } catch {
    // What the user starts goes on without them.
  }
}
