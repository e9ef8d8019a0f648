import type { Log } from '../log.ts';
import type { SecretStore } from '../secret-store.ts';
import type { EngineServices } from './engine-host.ts';
import { trashSessionFolder } from './session-trash.ts';

export type EngineServicesDeps = {
  dataDir: string;
  secrets: SecretStore;
  prepareImage: EngineServices['onImagePrep'];
  moveToTrash(path: string): Promise<void>;
  log: Log;
};

/** The host's side of what the engine asks for, without an account as yet. */
export function engineServices({
  dataDir,
  secrets,
  prepareImage,
  moveToTrash,
  log,
}: EngineServicesDeps): EngineServices {
  const needsAccount = async (): Promise<never> => {
    throw new Error('not signed in');
  };
  return {
    onKeyRequest: needsAccount,
    onSessionRenew: needsAccount,
    onTokenRequest: needsAccount,
    onE2eKeyRequest: async () => {
      throw new Error('this device has no end-to-end key');
    },
    onSecretRequest: async (op, name, value) => {
      const action = op === 'set' && value === null ? 'delete' : op;
      try {
        if (action === 'get') return secrets.get(name);
        if (value === null) secrets.delete(name);
        else secrets.set(name, value);
        log('provider key', { op: action });
        return null;
      } catch (error) {
        log('provider key failed', { op: action }, error);
        throw error;
      }
    },
    onImagePrep: prepareImage,
    onTrashRequest: async sessionId => {
      let detail: string | undefined;
      const problem = await trashSessionFolder(dataDir, sessionId, moveToTrash, text => {
        detail = text;
      });
      log('session trash', problem === null ? { ok: true } : { ok: false, detail });
      return problem;
    },
  };
}
