import type { EngineOutput } from '../../shared/messages/engine-outputs.ts';
import type { AskModel } from '../models/ask.ts';
import type { ModelCatalog } from '../models/catalog/model-catalog.ts';
import { classifyModelError, type FailureClass } from '../models/failures.ts';
import { joinedText } from '../models/protocols/chat-protocol.ts';
import { unlessOff } from '../models/reasoning.ts';
import type { ModelInfo, ModelUsage } from '../models/types.ts';
import { addUsage } from '../models/usage.ts';
import type { Sessions } from '../sessions/sessions.ts';
import type { SessionState } from '../sessions/state.ts';
import type { EngineSettings } from '../settings/engine-settings.ts';

const maxTokens = 1_024;
const quotes = '"\'`“”‘’';

export type SideQuestionsDeps = {
  sessions: Sessions;
  models: ModelCatalog;
  ask: AskModel;
  emit: (output: EngineOutput) => void;
  env: NodeJS.ProcessEnv;
  /** The next word in the session is not the user's: a goal is pursued, or waits for an answer. */
  pursuesGoal: (sessionId: string) => Promise<boolean>;
};

export type AsideAnswer = { text: string } | { failed: FailureClass };

type Aside = {
  session: SessionState;
  settings: EngineSettings;
  model: ModelInfo;
  system: string;
  text: string;
};

/**
 * Asks for one line about a session, and counts what it costs to the session. An answer that is not whole says
 * nothing; one that never came says why.
 */
export async function askAside(
  ask: AskModel,
  { session, settings, model, system, text }: Aside,
  signal: AbortSignal,
): Promise<AsideAnswer> {
  const messages = [{ role: 'user' as const, content: [{ type: 'text' as const, text }] }];
  try {
    const request = { ...unlessOff(settings), system, messages, maxTokens };
    const onUsage = (usage: ModelUsage) => addUsage(session.total, usage);
    const { blocks, complete } = await ask(model, request, { signal, onUsage });
    return { text: complete ? joinedText(blocks) : '' };
  } catch (error) {
    return { failed: classifyModelError(error) };
  }
}

/** The questions of one kind that wait for their answer: one for a session, the latest. */
export class OpenQuestions {
  private readonly open = new Map<string, AbortController>();

  begin(sessionId: string): AbortController {
    this.stop(sessionId);
    const question = new AbortController();
    this.open.set(sessionId, question);
    return question;
  }

  /** False when another question has taken its place. */
  end(sessionId: string, question: AbortController): boolean {
    return this.open.get(sessionId) === question && this.open.delete(sessionId);
  }

  stop(sessionId: string): void {
    this.open.get(sessionId)?.abort();
  }

  stopAll(): void {
    for (const question of this.open.values()) question.abort();
  }
}

/** Without the quotes around the whole text. One that only begins or ends with a quoted word keeps them. */
export function unquoted(text: string): string {
  const inner = text.slice(1, -1);
  const [first = '', last = ''] = [text.at(0), text.at(-1)];
  const isWrapped = text.length > 1 && quotes.includes(first) && quotes.includes(last);
  return isWrapped && !inner.includes(first) && !inner.includes(last) ? unquoted(inner.trim()) : text;
}
