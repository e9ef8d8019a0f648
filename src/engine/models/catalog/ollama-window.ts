import type { RunEvent } from '../../../shared/messages/run-events.ts';
import { standingTokens } from '../../runs/loop.ts';
import type { RunPart } from '../../runs/parts.ts';
import type { SessionState } from '../../sessions/state.ts';
import type { ModelCatalog } from './model-catalog.ts';

/** What instructions and tools may take of a window and still leave room for work. */
const standingShare = 0.5;

/** Ollama cuts what does not fit without a word, tools first: the user hears of it before the model answers. */
export function ollamaWindowPart(
  models: Pick<ModelCatalog, 'loadedWindow'>,
  emit: (runId: string, event: RunEvent) => void,
): RunPart {
  const told = new WeakMap<SessionState, number>();
  return {
    join: run => ({
      afterPrompt: async () => {
        const { model, session, abort } = run;
        if (model.protocol !== 'ollama' || model.wrapper) return;
        const stopped = new Promise<null>(resolve =>
          abort.signal.addEventListener('abort', () => resolve(null), { once: true }),
        );
        const loaded = () => Promise.race([models.loadedWindow(model.id, abort.signal), stopped]);
        const window = model.numCtx ?? (await loaded());
        if (!window) return;
        const standing = standingTokens(run);
        const fits = standing <= window * standingShare;
        // A conversation that has no room would be compacted again and again.
        run.model = { ...model, contextWindow: fits ? window : undefined };
        if (fits || told.get(session) === window) return;
        told.set(session, window);
        emit(run.id, { kind: 'notice', text: tooSmallText(window, standing) });
      },
    }),
  };
}

const tooSmallText = (window: number, standing: number) =>
  `Ollama가 이 모델에 준 컨텍스트가 너무 작습니다: ${window.toLocaleString('en')}토큰 가운데 지침과 도구가 ${standing.toLocaleString('en')}토큰입니다. 넘치면 모델이 도구를 보지 못합니다 — Ollama 설정의 Context length나 모델 탭의 컨텍스트 크기를 늘리세요`;
