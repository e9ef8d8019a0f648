/*
 * Keeps what the phone shows of each session by applying one frame at a time to a map that the
 * caller owns. `showFrame` changes the map and its sessions in place, so a `register` frame has to
 * come before any other for the same `sid`. `phoneLines` turns the stored events into text and
 * leaves the map as it is.
 */
import type { PlainRecord } from '../../src/shared/checks.ts';
import { recordsIn, textIn } from '../../src/shared/loose-json.ts';
import type { PhoneFrame } from './frame-rules.ts';

/** A session as the phone shows it. */
export type PhoneSession = {
  info: PlainRecord;
  events: PlainRecord[];
  /** The answer that is being written. */
  live: string;
  /** What running tools have written. */
  output: string;
  /** Open questions by their id. */
  questions: Map<string, PlainRecord>;
  resolved: PlainRecord[];
};

export function showFrame(sessions: Map<string, PhoneSession>, { type, sid, body }: PhoneFrame): void {
  if (type === 'register') {
    // A second `register` for the same `sid` starts over with empty events and questions.
    const fresh = { info: body, events: [], live: '', output: '', questions: new Map(), resolved: [] };
    sessions.set(sid, fresh);
    return;
  }
  const session = sessions.get(sid)!;
  switch (type) {
    case 'unregister':
      sessions.delete(sid);
      break;
    case 'update':
      session.info = body;
      break;
    case 'event':
      session.events.push(body);
      // The whole answer is now among the events, so the text gathered from deltas would otherwise
      // stand there twice.
      if (body.type === 'assistant') session.live = '';
      break;
    case 'delta':
      if (body.kind === 'text') session.live += textIn(body, 'text');
      if (body.kind === 'tool_output') session.output += textIn(body, 'text');
      break;
    case 'approval.request':
      session.questions.set(textIn(body, 'approval_id'), body);
      break;
    case 'approval.resolved':
      session.questions.delete(textIn(body, 'approval_id'));
      session.resolved.push(body);
  }
}

/** The conversation as lines: `user: …`, `assistant: …`, `notice: …`. */
export const phoneLines = ({ events }: PhoneSession): string[] =>
  events.flatMap(event => {
    // The event's own text wins over its blocks, whose texts are joined without a separator; an
    // empty result gives no line.
    const text =
      textIn(event, 'text') ||
      recordsIn(event, 'blocks')
        .map(block => textIn(block, 'text'))
        .join('');
    return text ? [`${event.type}: ${text}`] : [];
  });
