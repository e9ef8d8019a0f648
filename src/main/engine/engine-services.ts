/*
 * Supplies the engine's secret, image and trash services from the stores and functions it is
 * given, and logs secret changes and trash results on the way.
 */
import type { Log } from '../log.ts';
import type { SecretStore } from '../secret-store.ts';
import type { EngineServices } from './engine-host.ts';
import { trashSessionFolder } from './session-trash.ts';

/** The part that the account answers. */
export type AccountServices = Pick<
  EngineServices,
  'onKeyRequest' | 'onSessionRenew' | 'onTokenRequest' | 'onE2eKeyRequest'
>;

export type EngineServicesDeps = {
  dataDir: string;
  secrets: SecretStore;
  prepareImage: EngineServices['onImagePrep'];
  moveToTrash(path: string): Promise<void>;
  log: Log;
};

/** What the engine gets from the host whether or not somebody is signed in. */
export function engineServices({
  dataDir,
  secrets,
  prepareImage,
  moveToTrash,
  log,
}: EngineServicesDeps): Omit<EngineServices, keyof AccountServices> {
  return {
    onSecretRequest: async (op, name, value) => {
      // The engine has no delete operation: a 'set' with null means delete, and is logged as such.
      const action = op === 'set' && value === null ? 'delete' : op;
      try {
        // A successful read returns before the log line, so just changes and failures are written
        // down.
        if (action === 'get') return secrets.get(name);
        if (value === null) secrets.delete(name);
        else secrets.set(name, value);
        log('provider key', { op: action });
        return null;
      } catch (error) {
        log('provider key failed', { op: action }, error);
        // Thrown on so that the host answers with an error; returning null would read as success.
        throw error;
      }
    },
    onImagePrep: prepareImage,
    onTrashRequest: async sessionId => {
      let detail: string | undefined;
      // `detail` is for the log alone, while `problem` goes back as the text for the user.
      const problem = await trashSessionFolder(dataDir, sessionId, moveToTrash, text => {
        detail = text;
      });
      log('session trash', problem === null ? { ok: true } : { ok: false, detail });
      return problem;
    },
  };
}
