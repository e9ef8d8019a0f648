import { randomBytes } from 'node:crypto';
import { type SecretCodec, SecretFileStore } from './secret-files.ts';

const name = 'dispatch-e2e';

/**
 * The keys of this device for end-to-end encrypted messages, as JSON text; made on first use. A stored one is never
 * replaced, also when it does not open: other devices know its public half, and it may open again.
 */
export function dispatchE2eKey(folder: string, codec: SecretCodec): string {
  const store = new SecretFileStore(folder, codec);
  let stored: string | null;
  try {
    stored = store.read(name);
  } catch {
    throw new Error(
      'the key file does not open (another Windows user wrote it, or it is damaged): ' +
        `${store.file(name)} — it may also come from another PC; without it, the next start makes a new key`,
    );
  }
  if (stored !== null) return stored;
  const fresh = () => randomBytes(32).toString('base64url');
  const text = JSON.stringify({ suite: 'oru-e2e-1', kem_private: fresh(), sign_seed: fresh() });
  store.write(name, text);
  return text;
}
