import { createHash } from 'node:crypto';
import type { E2eStores } from './e2e/opening.ts';
import type { KnownEnvelope } from './e2e/stores.ts';
import type { DispatchMessage } from './groups/messages.ts';

/** The session has it to do now. */
const givenTo = (sessionId: string, envelope: KnownEnvelope): KnownEnvelope => ({
  ...envelope,
  given: [...envelope.given, sessionId],
  waiting: envelope.waiting.filter(id => id !== sessionId),
});

/**
 * Its sender sends an answer again, in another envelope, until the service says that it has it. Two sessions may well
 * answer the same request in the same words.
 */
const answerIn = ({ kind, replyTo, title, body, from }: DispatchMessage): string =>
  kind === 'reply' && replyTo !== ''
    ? createHash('sha256')
        .update(JSON.stringify([from.sessionId, replyTo, title, body]))
        .digest('base64url')
    : '';

/**
 * What became of the requests that came, for as long as the service can show them again: whatever it says, each is done
 * once, and none before the user trusts its device.
 */
export class RequestMemory {
  private readonly stores: Pick<E2eStores, 'peers' | 'seen'>;

  constructor(stores: Pick<E2eStores, 'peers' | 'seen'>) {
    this.stores = stores;
  }

  /** False when the session has had it before or, if it is for one member alone, any session here. */
  isOpen(sessionId: string, message: DispatchMessage): boolean {
    const { device, envelope, to } = message;
    const { seen } = this.stores;
    const known = seen.get(device, envelope);
    if (!known) return false;
    const answer = answerIn(message);
    const isSame = (each: KnownEnvelope) =>
      each.device === device && each.answer === answer && each.given.includes(sessionId);
    if (answer !== '' && seen.all.some(isSame)) return false;
    return to.kind === 'workgroup' ? !known.given.includes(sessionId) : known.given.length === 0;
  }

  /** Only once the session has it: a program that ends in between would have lost it. */
  give(sessionId: string, message: DispatchMessage): void {
    const known = this.stores.seen.get(message.device, message.envelope);
    if (known) this.stores.seen.note([{ ...givenTo(sessionId, known), answer: answerIn(message) }]);
  }

  /** It stays in the session's inbox until the user has said yes to its device, whoever has read it. */
  wait(sessionId: string, { device, envelope, newDevice }: DispatchMessage): void {
    const { seen } = this.stores;
    const known = seen.get(device, envelope);
    if (!known || !newDevice || known.waiting.includes(sessionId) || known.given.includes(sessionId)) return;
    seen.note([{ ...known, waiting: [...known.waiting, sessionId], code: newDevice.code }]);
  }

  /** These wait no more: nothing of them is for the session to do by itself. */
  settle(sessionId: string, ids: string[]): void {
    const settled = this.waitingFor(sessionId).filter(({ id }) => ids.includes(id));
    if (settled.length === 0) return;
    const left = ({ waiting }: KnownEnvelope) => waiting.filter(id => id !== sessionId);
    this.stores.seen.note(settled.map(known => ({ ...known, waiting: left(known) })));
  }

  waiting(sessionId: string): string[] {
    return this.waitingFor(sessionId).map(({ id }) => id);
  }

  /** What of it the session may do now. */
  due(sessionId: string): string[] {
    const { peers } = this.stores;
    const trusted = this.waitingFor(sessionId).filter(({ device, code }) => peers.isTrusted(device, code));
    return trusted.map(({ id }) => id);
  }

  /** What the user himself has told the session to do with a request is not done once more. */
  promptJoins(sessionId: string, prompt: string): void {
    const ids = [...prompt.matchAll(/^<dispatch-request id="([\w.-]+)" /gm)].map(([, id]) => id!);
    this.given(sessionId, ids);
  }

  /** The session has these, whatever other programs have noted. */
  given(sessionId: string, ids: string[]): void {
    if (ids.length === 0) return;
    const meant = this.stores.seen.all.filter(
      ({ id, given }) => ids.includes(id) && !given.includes(sessionId),
    );
    if (meant.length > 0) this.stores.seen.note(meant.map(known => givenTo(sessionId, known)));
  }

  /** The session goes on under another id. */
  continueAs(from: string, to: string): void {
    const moved = this.stores.seen.all.filter(({ given, waiting }) => [...given, ...waiting].includes(from));
    const changed = moved.map(known => ({
      ...known,
      given: known.given.includes(from) ? [...known.given, to] : known.given,
      waiting: known.waiting.map(id => (id === from ? to : id)),
    }));
    if (changed.length > 0) this.stores.seen.note(changed);
  }

  private waitingFor(sessionId: string): KnownEnvelope[] {
    return this.stores.seen.all.filter(({ waiting }) => waiting.includes(sessionId));
  }
}
