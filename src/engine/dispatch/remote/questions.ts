import type { PlainRecord } from '../../../shared/checks.ts';
import { isRecord } from '../../../shared/checks.ts';
import type { ApprovalAnswer } from '../../../shared/messages/fields.ts';
import type { Question } from '../../runs/parts.ts';

const mostInput = 65_536;
const mostText = 4_096;

type Open = { sessionId: string; body: PlainRecord; options: string[]; by: string | null };

/** The answers that a phone may give. What holds for good is decided on the PC. */
const remoteApprovalOptions = (grantable: boolean): string[] =>
  grantable ? ['deny', 'once', 'session'] : ['deny', 'once'];

/** A tool's input, shortened when it is long. */
export function capApprovalInput(input: PlainRecord): PlainRecord {
  if (JSON.stringify(input).length <= mostInput) return input;
  const cut = withCutTexts(input) as PlainRecord;
  return JSON.stringify(cut).length <= mostInput ? cut : { cut: true };
}

function withCutTexts(value: unknown): unknown {
  if (typeof value === 'string')
    return value.length > mostText ? `${value.slice(0, mostText)}… (cut)` : value;
  if (Array.isArray(value)) return value.map(withCutTexts);
  if (!isRecord(value)) return value;
  return Object.fromEntries(Object.entries(value).map(([key, member]) => [key, withCutTexts(member)]));
}

/** The approval cards that are open on the PC, as the phones see them. */
export class OpenQuestions {
  private readonly open = new Map<string, Open>();

  /** Gives the body that asks the phones. */
  add(sessionId: string, { requestId, call, reason, grants }: Question): PlainRecord {
    const options = remoteApprovalOptions(grants !== null);
    const body = {
      approval_id: requestId,
      tool: call.name,
      input: capApprovalInput(call.input),
      reason: reason ?? '',
      options,
      session_scope: withCutTexts(grants ?? []),
    };
    this.open.set(requestId, { sessionId, body, options, by: null });
    return body;
  }

  of(sessionId: string): PlainRecord[] {
    return [...this.open.values()].flatMap(open => (open.sessionId === sessionId ? [open.body] : []));
  }

  isAsking(sessionId: string): boolean {
    return [...this.open.values()].some(open => open.sessionId === sessionId && open.by === null);
  }

  /** Takes a phone's answer; null for one that nobody waits for or that was not offered. */
  answerFrom(
    sessionId: string,
    { approval_id: id, answer, device }: PlainRecord,
  ): [string, ApprovalAnswer] | null {
    const open = typeof id === 'string' ? this.open.get(id) : undefined;
    if (!open || open.sessionId !== sessionId || open.by !== null) return null;
    if (typeof answer !== 'string' || !open.options.includes(answer)) return null;
    open.by = typeof device === 'string' && device ? `device:${device}` : 'device';
    return [id as string, answer as ApprovalAnswer];
  }

  /** Gives the body that tells the phones of the end; null for a card that was not known. */
  close(requestId: string, answer: ApprovalAnswer): PlainRecord | null {
    const open = this.open.get(requestId);
    if (!open) return null;
    this.open.delete(requestId);
    const told = answer === 'deny' || answer === 'once' ? answer : 'session';
    return { approval_id: requestId, answer: told, by: open.by ?? 'tui' };
  }
}
