import { messageOf } from '../../../shared/errors.ts';
import type { Unasked } from '../../../shared/messages/fields.ts';
import type { AutoVerdict } from '../../../shared/messages/run-events.ts';
import { ownWords } from '../../../shared/text/request-fence.ts';
import { toolDoes } from '../../../shared/tool-acts.ts';
import type { TranscriptEntry } from '../../sessions/transcript/records.ts';
import type { PermissionRules } from '../../settings/engine-settings.ts';
import type { ToolInput } from '../../tools/types.ts';
import {
  agentWords,
  type ClassifierInput,
  type ClassifierVerdict,
  classifierJson,
  hidesPart,
  maskUrls,
  messageLine,
  shownCall,
  type ToolCall,
} from './classifier.ts';

const usersKept = 20;
const callsKept = 30;
/**
 * When there are more, the oldest go, several at a time: in between, each question to the judge begins as the one before
 * did, and his service does not read it anew.
 */
const mostCalls = 45;
const verdictsKept = 512;
const consecutiveLimit = 3;
const totalLimit = 20;
/** Begins the reason of a question about what the judge cannot see to its end. */
export const tooLongToSee = 'too long for the auto classifier to see whole';

/** Which limit of blocked calls switched auto mode off. */
export type AutoModeOffCause = 'consecutive' | 'total';

/** What the user has said, as it is shown to the judge. */
export type Said = {
  text: string;
  /** The end of what the agent had said to him: his words may answer it. */
  to?: string;
  /** The id of the prompt, which he may take back. */
  prompt?: string;
};

/** What auto mode remembers of one session. One question is decided at a time. */
export class AutoModeDecider {
  #said: Said[];
  #calls: ToolCall[];
  /** Blocks since the last allowed call, and since auto mode was switched on. */
  #consecutive = 0;
  #total = 0;
  /** Reasons of allowed calls by their key; they hold for one scope and until the user speaks again. */
  readonly #allowed = new Map<string, string>();
  #scope = '';
  #generation = 0;
  #off = false;
  readonly #keep: (said: Said) => void;
  /** What the user has written to the run that goes on, and no model has read yet. */
  unread: () => Promise<string[]> = async () => [];

  /** `keep` writes down what the user says; `said` and `calls` are those of before. */
  constructor(keep: (said: Said) => void = () => {}, said: Said[] = [], calls: ToolCall[] = []) {
    this.#keep = keep;
    this.#said = said.slice(-usersKept);
    this.#calls = calls.slice(-callsKept);
  }

  /** For the transcript of a session that goes on with this conversation. */
  get entries(): TranscriptEntry[] {
    return [
      ...this.#said.map(said => ({ type: 'said' as const, said })),
      ...this.#calls.map(call => ({ type: 'called' as const, call: shownCall(call) })),
    ];
  }

  /**
   * What somebody else has written asks for nothing in the user's name. `answered` is what the agent had said when the
   * user wrote it.
   */
  notePrompt(id: string, prompt: string, unasked: Unasked | null = null, answered = ''): void {
    if (unasked === 'loop') this.noteAgain(prompt);
    else if (unasked !== 'other') {
      const to = agentWords(answered);
      this.noteUser(ownWords(prompt), { prompt: id, ...(to ? { to } : {}) });
    }
  }

  /** The user has it back, and has asked for nothing with it. */
  forgetPrompt(id: string): void {
    this.#said = this.#said.filter(({ prompt }) => prompt !== id);
    this.#allowed.clear();
    this.#generation += 1;
  }

  /** The user's words that come again and again: they may not push out what else he has said. */
  noteAgain(text: string): void {
    if (!this.#said.some(said => said.text === messageLine(text))) this.noteUser(text);
  }

  noteUser(text: string, more: Omit<Said, 'text'> = {}): void {
    const said = { text: messageLine(text), ...more };
    this.#said = [...this.#said, said].slice(-usersKept);
    this.#allowed.clear();
    this.#generation += 1;
    this.#keep(said);
  }

  noteCall(tool: string, input: ToolInput): void {
    const calls = [...this.#calls, { tool, input }];
    this.#calls = calls.length > mostCalls ? calls.slice(-callsKept) : calls;
    if (!toolDoes(tool, 'writes files')) return;
    // Nobody judged what was written, and the same command may run it now.
    this.#generation += 1;
    this.#forgetCommands();
  }

  #forgetCommands(): void {
    for (const key of this.#allowed.keys())
      if (!toolDoes(key.split('\0', 1)[0]!, 'writes files')) this.#allowed.delete(key);
  }

  /** Auto mode was chosen anew. */
  reset(): void {
    this.#off = false;
    this.#consecutive = 0;
    this.#total = 0;
    this.#allowed.clear();
  }

  /** `switchOff` is called once, when too many calls were blocked. A null key is never answered from memory. */
  async decide(
    action: ToolCall,
    key: string | null,
    scope: string,
    classify: (input: ClassifierInput) => Promise<ClassifierVerdict>,
    switchOff: (cause: AutoModeOffCause) => void,
  ): Promise<AutoVerdict> {
    if (this.#off) return { kind: 'ask', reason: 'auto is off for this session after repeated blocks' };
    const unread = await this.#unreadLines();
    const basis = [scope, ...unread].join('\0');
    if (basis !== this.#scope) {
      this.#scope = basis;
      this.#allowed.clear();
    }
    const known = key === null ? undefined : this.#allowed.get(key);
    if (known !== undefined) {
      this.#consecutive = 0;
      return { kind: 'allowed', reason: `${known} (allowed earlier in this session)` };
    }

    const generation = this.#generation;
    const said = this.#said.map(({ text, to }) => (to ? { text, to } : text));
    const userMessages = [...said, ...unread].slice(-usersKept);
    const input = { userMessages, history: [...this.#calls], action };
    let verdict: ClassifierVerdict;
    try {
      verdict = await classify(input);
    } catch (error) {
      const message = maskUrls(messageOf(error));
      return { kind: 'ask', reason: `the auto-mode classifier could not decide: ${message}` };
    }
    // What the user has written while the judge was thinking may forbid or allow it, and what he has taken back does not.
    if ((await this.#unreadLines()).join('\0') !== unread.join('\0'))
      return this.decide(action, key, scope, classify, switchOff);
    if (!verdict.allow) {
      // He has to block what he cannot read to its end; the user can.
      if (hidesPart(input)) return { kind: 'ask', reason: `${tooLongToSee}; ${verdict.reason}` };
      this.#countBlock(switchOff);
      return { kind: 'blocked', reason: verdict.reason };
    }
    this.#consecutive = 0;
    // It may replace what another command runs.
    if (toolDoes(action.tool, 'runs commands')) this.#forgetCommands();
    if (key !== null && basis === this.#scope && generation === this.#generation) {
      if (this.#allowed.size >= verdictsKept) this.#allowed.clear();
      this.#allowed.set(key, verdict.reason);
    }
    return { kind: 'allowed', reason: verdict.reason };
  }

  /** What the user has written that no model has read yet, as it is shown to the judge. */
  async #unreadLines(): Promise<string[]> {
    return (await this.unread()).map(text => messageLine(ownWords(text)));
  }

  #countBlock(switchOff: (cause: AutoModeOffCause) => void): void {
    this.#consecutive += 1;
    this.#total += 1;
    const tooMany = this.#consecutive >= consecutiveLimit || this.#total >= totalLimit;
    if (this.#off || !tooMany) return;
    this.#off = true;
    switchOff(this.#consecutive >= consecutiveLimit ? 'consecutive' : 'total');
  }
}

export function autoModeOffNotice(cause: AutoModeOffCause): string {
  const count = cause === 'consecutive' ? '연속 3회' : '누적 20회';
  return `auto 꺼짐: 분류기 차단이 ${count} 나와 이 세션은 default mode로 돌아갑니다. 다시 켜려면 권한 모드에서 auto mode를 고르세요.`;
}

const placeFields = ['file_path', 'path', 'notebook_path', 'directory', 'cwd'];

/** What makes two calls the same question; null for a call that reaches outside the folder. */
export function autoModeCacheKey(
  tool: string,
  input: ToolInput,
  isInside: (path: string) => boolean,
): string | null {
  const places = placeFields.map(field => input[field]).filter(value => value !== undefined);
  const inside = places.every(place => typeof place === 'string' && (place === '' || isInside(place)));
  return inside ? `${tool}\0${classifierJson(input)}` : null;
}

/** What a verdict depends on beside the conversation. */
export function autoModeScope(
  sessionId: string,
  mode: string,
  { allow, ask, deny }: PermissionRules,
  grants: string[],
): string {
  return [sessionId, mode, ...[allow, ask, deny, grants].map(texts => texts.join('\x01'))].join('\0');
}
