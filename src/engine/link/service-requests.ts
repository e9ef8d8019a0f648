/*
 * Turns requests to the host into promises. Each call takes a fresh id, registers a waiter under
 * it with a time limit, posts the message and then awaits the reply. `answer` is the way back in:
 * it sorts replies by type into one of four maps, where the id finds the waiter. What counts as a
 * failure differs by kind, so each method reads its own reply and throws when it brings no
 * success.
 */
import { ImageFailure } from '../../shared/errors.ts';
import { imageErrorTexts } from '../../shared/images.ts';
import type { EngineOutput } from '../../shared/messages/engine-outputs.ts';
import type { AttachedImage } from '../../shared/messages/fields.ts';
import type { HostRecord } from '../../shared/messages/host-records.ts';
import type { EngineDeps } from '../deps.ts';

const keyTimeout = 120_000;
const secretTimeout = 30_000;
const imageTimeout = 60_000;
const trashTimeout = 120_000;

type ServiceReply = HostRecord<'key.reply' | 'secret.reply' | 'image.reply' | 'trash.reply'>;
type ReplyOf<T extends ServiceReply['type']> = HostRecord<T>;

/** The requests of one kind that still wait for their answer. */
class PendingReplies<R> {
  private readonly waiting = new Map<string, (reply: R) => void>();

  /**
   * Settles once, by the reply or by the timer, whichever comes first; both take the entry out of
   * the map. `onTimeout` builds its error only when the time has run out.
   */
  wait(id: string, timeoutMs: number, onTimeout: () => Error): Promise<R> {
    return new Promise((resolve, reject) => {
      const timer = setTimeout(() => {
        this.waiting.delete(id);
        reject(onTimeout());
      }, timeoutMs);
      this.waiting.set(id, reply => {
        // Without this the timer would stay pending for its full time after the reply.
        clearTimeout(timer);
        resolve(reply);
      });
    });
  }

  /** A reply that nobody waits for any more is ignored. */
  answer(id: string, reply: R) {
    const resolve = this.waiting.get(id);
    this.waiting.delete(id);
    resolve?.(reply);
  }
}

export type HostServices = Required<
  Pick<
    EngineDeps,
    | 'requestKey'
    | 'renewSession'
    | 'requestToken'
    | 'requestE2eKey'
    | 'secrets'
    | 'prepareImage'
    | 'trashSession'
  >
>;

/** What the engine asks of the host, and the replies that come back by id. */
export class ServiceRequests {
  private readonly keys = new PendingReplies<ReplyOf<'key.reply'>>();
  private readonly secrets = new PendingReplies<ReplyOf<'secret.reply'>>();
  private readonly images = new PendingReplies<ReplyOf<'image.reply'>>();
  private readonly trash = new PendingReplies<ReplyOf<'trash.reply'>>();
  private readonly post: (output: EngineOutput) => void;
  private counter = 0;

  constructor(post: (output: EngineOutput) => void) {
    this.post = post;
  }

  /**
   * A reply whose type does not fit its id finds no waiter, and the request runs on to its
   * timeout.
   */
  answer(reply: ServiceReply) {
    if (reply.type === 'key.reply') this.keys.answer(reply.id, reply);
    else if (reply.type === 'secret.reply') this.secrets.answer(reply.id, reply);
    else if (reply.type === 'image.reply') this.images.answer(reply.id, reply);
    else this.trash.answer(reply.id, reply);
  }

  readonly services: HostServices = {
    requestKey: (endpoint, stale) => this.key(id => ({ type: 'key.request', id, endpoint, stale })),
    // The key in the reply is dropped, but it must not be empty, or `key` throws.
    renewSession: async () => {
      await this.key(id => ({ type: 'key.request', id, endpoint: '', stale: null, renew: true }));
    },
    // Waits among the keys, so its answer is a key.reply too. Flags that are not set are left out
    // of the message.
    requestToken: (client, renew) =>
      this.key(id => ({
        type: 'token.request',
        id,
        ...(client ? { client } : {}),
        ...(renew ? { renew: true } : {}),
      })),
    requestE2eKey: () => this.key(id => ({ type: 'e2eKey.request', id })),
    secrets: {
      get: name => this.secret('get', name, null),
      set: async (name, value) => {
        await this.secret('set', name, value);
      },
    },
    prepareImage: (bytes, forBugReport) => this.image(bytes, forBugReport),
    trashSession: sessionId => this.moveToTrash(sessionId),
  };

  /** The number never repeats, whatever the kind. */
  private nextId(prefix: string): string {
    // One counter serves all prefixes: after key1 comes sec2, not sec1.
    this.counter += 1;
    return `${prefix}${this.counter}`;
  }

  private async key(request: (id: string) => EngineOutput): Promise<string> {
    const id = this.nextId('key');
    // The waiter is registered before the post, so even a reply that arrives during the post is
    // matched.
    const reply = this.keys.wait(id, keyTimeout, () => new Error('no answer about the model key'));
    this.post(request(id));
    const { key, error } = await reply;
    // An empty key fails like a missing one. The text is "no key" only if the error is null; an
    // empty error text is kept.
    if (!key) throw new Error(error ?? 'no key');
    return key;
  }

  private async secret(op: 'get' | 'set', name: string, value: string | null): Promise<string | null> {
    const id = this.nextId('sec');
    const reply = this.secrets.wait(id, secretTimeout, () => new Error('no answer from Credential Manager'));
    this.post({ type: 'secret.request', id, op, name, value });
    const answer = await reply;
    // An empty error text counts as success here, unlike in `moveToTrash`. The value may still be
    // null.
    if (answer.error) throw new Error(answer.error);
    return answer.value;
  }

  private async image(bytes: Uint8Array, forBugReport: boolean): Promise<AttachedImage> {
    const id = this.nextId('img');
    const fail = (problem: keyof typeof imageErrorTexts) =>
      new ImageFailure(problem, imageErrorTexts[problem]);
    // A host that stays silent is reported as `noScaler`, a reply with neither image nor error as
    // `broken`.
    const reply = this.images.wait(id, imageTimeout, () => fail('noScaler'));
    // The array may be a view of part of a larger buffer; offset and length keep the rest out of
    // the message.
    const data = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString('base64');
    this.post({ type: 'image.request', id, data, ...(forBugReport ? { bug: true } : {}) });
    const { image, error } = await reply;
    if (!image) throw fail(error ?? 'broken');
    return image;
  }

  private async moveToTrash(sessionId: string): Promise<void> {
    const id = this.nextId('trash');
    const reply = this.trash.wait(id, trashTimeout, () => new Error('휴지통으로 옮기는 데 답이 없습니다'));
    this.post({ type: 'trash.request', id, sessionId });
    const { error } = await reply;
    // An empty text is a failure too: only null says the folder has moved.
    if (error !== null) throw new Error(error);
  }
}
