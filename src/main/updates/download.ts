import { createHash } from 'node:crypto';
import { open } from 'node:fs/promises';
import { basename } from 'node:path';
import { catalogText } from '../../shared/texts/catalogue.ts';
import { askServer, UpdateError } from './requests.ts';

const mebibyte = 1_048_576;
/** A server that sends less than this in that time is as good as silent. */
const stallBytes = 65_536;
const stallMs = 60_000;

export type Download = {
  address: string;
  file: string;
  /** In bytes. */
  limit: number;
  /** Hears every few megabytes how many bytes have come. */
  onProgress?: (bytes: number) => void;
};

/** Gives the digest of what has come, and the bytes themselves when they cannot be many. */
export async function downloadFile(
  send: typeof fetch,
  { address, file, limit, onProgress }: Download,
): Promise<{ sha256: string; bytes: Buffer }> {
  const name = basename(file);
  const stalled = new UpdateError(catalogText('desktop.win.update.err.fileStalled', { name }));
  // Nobody else may read it before it is proven, and it will be started.
  const target = await open(file, 'wx', 0o700);
  const silence = new AbortController();
  const timer = setTimeout(() => silence.abort(stalled), stallMs);
  try {
    const response = await askServer(send, address, silence.signal);
    const { status, body } = response;
    if (status !== 200 || !body) {
      throw new UpdateError(catalogText('desktop.update.err.fileFailed', { name, status }), status);
    }
    const hash = createHash('sha256');
    const kept: Uint8Array[] = [];
    let total = 0;
    let told = 0;
    let lately = 0;
    const chunks = body.getReader();
    for (;;) {
      // A connection that is lost half-way is a server that no longer answers.
      const { done, value } = await chunks.read().catch(() => Promise.reject(stalled));
      if (done) break;
      total += value.length;
      lately += value.length;
      if (lately >= stallBytes) {
        lately = 0;
        timer.refresh();
      }
      if (total > limit) throw new UpdateError(catalogText('desktop.win.update.err.fileTooBig', { name }));
      hash.update(value);
      if (limit <= mebibyte) kept.push(value);
      await target.appendFile(value);
      if (total - told >= 8 * mebibyte) {
        told = total;
        onProgress?.(total);
      }
    }
    return { sha256: hash.digest('hex'), bytes: Buffer.concat(kept) };
  } catch (error) {
    throw silence.signal.aborted ? stalled : error;
  } finally {
    clearTimeout(timer);
    // Also when the disk is full: nobody reads what is still to come.
    silence.abort();
    await target.close();
  }
}
