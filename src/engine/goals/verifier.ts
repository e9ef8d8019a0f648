/*
 * Puts questions to the judging model and reads its answers. verifierAsk binds a model and an
 * abort signal into a function that sends one request and returns text with its token cost. That
 * text then goes to parseVerdict or parseClaims, which both take the first JSON object out of it.
 * They differ in strictness: an unusable verdict throws UnclearVerdict, while unusable claims
 * merely give an empty list.
 */
import { isRecord, type PlainRecord } from '../../shared/checks.ts';
import type { AskModel } from '../models/ask.ts';
import { ProviderError } from '../models/errors.ts';
import { failedCallText } from '../models/failed-call.ts';
import type { ModelInfo } from '../models/types.ts';
import { clipBytes } from './evidence.ts';
import type { GoalClaim } from './record.ts';

/** Its message is for the user, and for the model where a tool has raised it. */
export class GoalError extends Error {
  /**
   * UnclearVerdict inherits this name, so the two can be told apart by instanceof but not by name.
   */
  override readonly name = 'GoalError';
}

/** The judge has said something else than was asked. */
export class UnclearVerdict extends GoalError {}

/** Puts one request to the model that judges a run's goal. */
export type VerifierAsk = (
  system: string,
  text: string,
  timeoutMs: number,
) => Promise<{ text: string; tokens: number }>;

const decisions = ['met', 'not_met', 'impossible', 'waiting'] as const;
export type GoalVerdict = { decision: (typeof decisions)[number]; reason: string };

const mostClaims = 32;
const claimBytes = 2_000;
const allClaimsBytes = 16_384;

/**
 * Each call stands alone: one user message, no history, and temperature 0 to keep judgements as
 * steady as the model allows.
 */
export function verifierAsk(ask: AskModel, model: ModelInfo, signal: AbortSignal): VerifierAsk {
  return async (system, text, timeoutMs) => {
    const messages = [{ role: 'user' as const, content: [{ type: 'text' as const, text }] }];
    const { blocks, usage, complete } = await ask(
      model,
      { system, messages, temperature: 0 },
      { signal, timeoutMs },
    ).catch(error => {
      const { message } = error as Error;
      // The timeout is recognised by its exact message, so rewording that message where it is
      // raised would send timeouts down the general path below.
      if (error instanceof ProviderError && message === 'model call timed out') {
        // Shown in whole seconds: 180000 ms reads 180s.
        throw new GoalError(`goal: verifier timed out after ${Math.round(timeoutMs / 1_000)}s`);
      }
      const text = failedCallText(error, model, said => `goal: verifier stream: ${said}`);
      throw new GoalError(text, { cause: error });
    });
    // A stream cut short may hold half an answer, so it fails here before any of its text is read
    // as a verdict.
    if (!complete) throw new GoalError('goal: verifier stream ended early');
    const answer = blocks.map(block => (block.type === 'text' ? block.text : '')).join('');
    return { text: answer, tokens: usage.input + usage.output };
  };
}

export function parseVerdict(answer: string): GoalVerdict {
  const given = firstJsonObject(answer);
  if (!given) throw new UnclearVerdict('goal: verifier: verifier answer was not valid JSON');
  const said = typeof given.decision === 'string' ? given.decision : '';
  // The match is exact, so "Met" or "met " counts as unknown. Guessing at a near miss could end a
  // goal that nobody has judged as reached.
  const decision = decisions.find(known => known === said);
  if (!decision) {
    throw new UnclearVerdict(`goal: verifier: unknown decision: ${clipBytes(said, 100, '…[clipped]')}`);
  }
  const reason = typeof given.reason === 'string' ? given.reason : '';
  return { decision, reason: clipBytes(reason, 2_000, '…[clipped]') };
}

export function parseClaims(answer: string): GoalClaim[] {
  const given = firstJsonObject(answer)?.claims;
  if (!Array.isArray(given)) return [];
  const claims: GoalClaim[] = [];
  let total = 0;
  for (const item of given) {
    const { id, text, sourceRefs }: PlainRecord = isRecord(item) ? item : {};
    const claim = typeof text === 'string' ? text : '';
    const bytes = Buffer.byteLength(claim);
    total += bytes;
    // Reading stops at the first claim that breaks a limit; those before it are kept, those after
    // it are not looked at. Nine claims of 2000 bytes give eight: they total 16000, and the ninth
    // would make 18000, over 16384.
    if (claims.length >= mostClaims || bytes > claimBytes || total > allClaimsBytes) break;
    const refs = Array.isArray(sourceRefs) ? sourceRefs.filter(ref => typeof ref === 'string') : [];
    claims.push({ id: typeof id === 'string' ? id : '', text: claim, sourceRefs: refs.slice(0, mostClaims) });
  }
  return claims;
}

/** Models like to write around what they were asked for. */
function firstJsonObject(text: string): PlainRecord | null {
  // Without a brace this is -1 and the loop below never runs.
  const start = text.indexOf('{');
  let depth = 0;
  let quoted = false;
  for (let at = start; at >= 0 && at < text.length; at += 1) {
    const letter = text[at];
    if (quoted) {
      // Skips the escaped character, so that \" does not end the string. Braces inside strings are
      // not counted either.
      if (letter === '\\') at += 1;
      else if (letter === '"') quoted = false;
    } else if (letter === '"') quoted = true;
    else if (letter === '{') depth += 1;
    else if (letter === '}') {
      depth -= 1;
      // Depth returns to zero at the brace that closes the first one: from Sure: {"a":{"b":1}}
      // done it cuts {"a":{"b":1}}. If that piece does not parse, later ones are not tried.
      if (depth === 0) return objectFrom(text.slice(start, at + 1));
    }
  }
  return null;
}

/**
 * Broken JSON becomes null instead of an exception, which leaves each caller to decide how serious
 * that is.
 */
function objectFrom(text: string): PlainRecord | null {
  try {
    const value: unknown = JSON.parse(text);
    return isRecord(value) ? value : null;
  } catch {
    return null;
  }
}
