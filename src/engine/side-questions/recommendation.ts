/*
 * Runs one recommendation from start to end: it reads the session's records, picks the model to
 * ask, sends the sample and parses the reply. recommendMode settles which model may be used and
 * turns failures into an answer with an error text, while recommendation makes the call and
 * throws. The session need not be in memory, as its records and, if necessary, its meta come from
 * the store.
 */
import { messageOf } from '../../shared/errors.ts';
import type { PageOutput } from '../../shared/messages/engine-outputs.ts';
import type { PermissionMode } from '../../shared/messages/fields.ts';
import type { AskModel } from '../models/ask.ts';
import { failedCallText } from '../models/failed-call.ts';
import { joinedText } from '../models/protocols/chat-protocol.ts';
import { unlessOff } from '../models/reasoning.ts';
import type { ModelInfo, ModelUsage } from '../models/types.ts';
import { addUsage } from '../models/usage.ts';
import { classifierMaxTokens, classifierTimeoutMs, maskUrls } from '../permissions/auto/classifier.ts';
import { classifierOf } from '../runs/run-start.ts';
import { ReadRecords } from '../sessions/transcript/read-records.ts';
import type { SessionMeta } from '../sessions/transcript/records.ts';
import { awayModelText, pickModel, settingsRefusal } from '../settings/engine-settings.ts';
import {
  type ModeRecommendation,
  ModeRecommendationError,
  modeRecommenderPrompt,
  modeSample,
  parseModeRecommendation,
} from './mode-recommender.ts';
import type { SideQuestionsDeps } from './question.ts';

/** Has a model look at what a session did, and say which permission mode would fit. Changes nothing. */
export async function recommendMode(
  deps: SideQuestionsDeps,
  sessionId: string,
): Promise<PageOutput<'mode.recommendation'>> {
  const { sessions, models } = deps;
  const { store } = sessions.deps;
  const known = sessions.inMemory(sessionId);
  // The answer helper reads this variable when it is called, so answers given after the meta is
  // loaded carry the session's real mode instead of the first guess.
  let current: PermissionMode = known?.meta.permission_mode ?? 'default';
  const answer = (suggestion: ModeRecommendation | null, error: string | null = null) =>
    ({ type: 'mode.recommendation', sessionId, current, suggestion, error }) as const;
  if (known?.running) return answer(null, '세션이 실행 중입니다');
  try {
    const read = new ReadRecords();
    // One reader takes all records in order, and each may yield none, one or several.
    const records = (await store.readInSlices(sessionId)).flatMap(record => read.add(record));
    const meta: SessionMeta = known?.meta ?? store.meta(sessionId);
    current = meta.permission_mode;
    const { settings } = models.settings(meta.cwd);
    const model = pickModel(settings, meta.model);
    const classifier = model && classifierOf(settings, model);
    // A string from classifierOf is a reason for refusing and is passed on as the error. Without
    // one, a refusal by the settings comes first, then the text about a model that is away, then
    // the general message.
    if (!classifier || typeof classifier === 'string') {
      const away = settingsRefusal(settings) ?? awayModelText(settings, meta.model);
      return answer(null, classifier ?? away ?? '쓸 수 있는 모델이 없습니다');
    }
    // The check for a moved model applies only when the session's own model does the classifying;
    // a separate classifier is not compared with it.
    const moved = classifier === model ? models.movedProblem(meta.model, model) : null;
    if (moved) return answer(null, moved);
    // Usage is added only to a session held in memory, since there is no running total for any
    // other.
    const onUsage = (usage: ModelUsage) => known && addUsage(known.total, usage);
    // Fields of the request win over those from unlessOff, and onUsage is added to whatever limits
    // the call brings.
    const ask: AskModel = (asked, request, limits) =>
      deps.ask(asked, { ...unlessOff(settings), ...request }, { ...limits, onUsage });
    return answer(await recommendation(ask, classifier, modeSample(meta.cwd, current, records)));
  } catch (error) {
    return answer(null, maskUrls(messageOf(error)));
  }
}

/** Every failure says where it came from. */
async function recommendation(ask: AskModel, model: ModelInfo, text: string): Promise<ModeRecommendation> {
  const messages = [{ role: 'user' as const, content: [{ type: 'text' as const, text }] }];
  const request = { system: modeRecommenderPrompt, messages, maxTokens: classifierMaxTokens };
  // Only failures of the call itself are reworded here, so a timeout reads "classifier call: timed
  // out". Errors thrown further down keep their own message.
  const { blocks, complete } = await ask(model, request, { timeoutMs: classifierTimeoutMs }).catch(error => {
    const named = (said: string) =>
      `classifier call: ${said === 'model call timed out' ? 'timed out' : said}`;
    throw new Error(failedCallText(error, model, named));
  });
  // A reply that was cut off is refused before parsing, since its first line could look valid and
  // still lack part of the reason.
  if (!complete) {
    throw new ModeRecommendationError(
      '모델의 답이 끝나기 전에 끊겼습니다. 다시 하세요 (classifier stream closed without a Done event)',
    );
  }
  return parseModeRecommendation(joinedText(blocks));
}
