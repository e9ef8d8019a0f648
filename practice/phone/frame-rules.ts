/*
 * Checks every frame that arrives on one connection and hands back the parts the phone needs.
 * `check` tests the envelope, then the body's members, then whether the session may send this type
 * now. It remembers ids and registered sessions between calls, so each connection needs its own
 * instance and frames must be given in the order they came.
 */
import { isRecord, type PlainRecord } from '../../src/shared/checks.ts';

export type PhoneFrame = { type: string; sid: string; body: PlainRecord };

/**
 * Keys are joined with commas before the test, so a missing, extra or misplaced member fails.
 */
const info = 'sid,cwd,title,model,running,pid';
/** The members of each body, in their order. */
const bodies: { [type: string]: RegExp } = {
  register: new RegExp(`^${info}$`),
  update: new RegExp(`^${info}$`),
  unregister: /^$/,
  event: /^(?!.*\b(signature|compact_messages)\b).*\btype\b/,
  delta: /^kind,(tool_use_id,)?text$/,
  'approval.request': /^approval_id,tool,input,reason,options,session_scope$/,
  'approval.resolved': /^approval_id,answer,by$/,
};

/** What a host may expect of the frames on one connection. */
export class FrameRules {
  private readonly ids = new Set<string>();
  private readonly registered = new Set<string>();

  /** Throws with the rule that was broken. */
  check(text: string): PhoneFrame {
    const frame: unknown = JSON.parse(text);
    if (!isRecord(frame)) throw new Error('a frame that is no object');
    const { v, type, sid, id, ts, body } = frame;
    const keys = Object.keys(frame).join();
    if (v !== 1 || keys !== 'v,type,sid,id,ts,body') throw new Error(`a frame with ${keys}`);
    if (typeof type !== 'string' || typeof sid !== 'string' || !isRecord(body))
      throw new Error('a bad frame');
    if (typeof id !== 'string' || !/^[0-9a-f]{24}$/.test(id) || this.ids.has(id)) throw new Error('a bad id');
    this.ids.add(id);
    // Only the exact form that `toISOString` writes survives the round trip; an unreadable time
    // makes it throw by itself.
    if (typeof ts !== 'string' || new Date(ts).toISOString() !== ts) throw new Error('a bad time');
    // An unknown type has no pattern and is refused here too.
    if (!bodies[type]?.test(Object.keys(body).join())) {
      throw new Error(`${type} with ${Object.keys(body).join()}`);
    }
    // What a compacted conversation was made of is not for the phone.
    if (type === 'event' && body.type === 'compact' && 'payload' in body)
      throw new Error('a compact payload');
    // Both sides equal means a second `register`, or another type for a session that is not
    // registered.
    if ((type === 'register') === this.registered.has(sid)) throw new Error(`${type} out of turn`);
    if (type === 'register') this.registered.add(sid);
    if (type === 'unregister') this.registered.delete(sid);
    return { type, sid, body };
  }
}
