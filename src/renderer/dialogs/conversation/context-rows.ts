/*
 * Turns a context report into labelled rows of text for two lists: what fills the context, and
 * what the session has used. It only reads the report and touches no page element. An unknown
 * window size or price gets a text that says so, and for the user's own models it points to the
 * settings where the value can be entered.
 */
import type { ContextReport, WindowSource } from '../../../shared/messages/views.ts';
import { autoCompactText, isNearAutoCompact } from '../../chat/status/auto-compact.ts';
import { formatCost, formatNumber } from '../../chat/status/formats.ts';
import type { Fact } from '../../dom/fact-list.ts';

/**
 * The mapped type demands a text for each source: a new one in WindowSource does not compile until
 * it is named here.
 */
const sources: { [source in WindowSource]: string } = {
  table: '모델 표의 context_window',
  server: '로그인 서버의 모델 정보',
  ollamaLoaded: 'Ollama 서버, 불러온 모델이 쓰는 크기 (/api/ps)',
  ollamaModelfile: 'Ollama 서버, Modelfile num_ctx (/api/show)',
  ollamaCloud: 'Ollama 클라우드 모델의 최대 크기 (/api/show)',
  claudeCli: 'claude CLI의 기본 크기',
};

/** What fills the model's context, and what the session has used. */
export function contextRows(report: ContextReport): { context: Fact[]; usage: Fact[] } {
  const { window, windowSource, contextTokens, instructions, memory, plan } = report;
  const tokens = `${formatNumber(contextTokens)} 토큰`;
  // With a known size the share is rounded to whole percent: 50,000 tokens in a window of 200,000
  // give 25%. Null and 0 both count as unknown, which also keeps the division from a zero.
  const size: [string, string][] = window
    ? [
        ['컨텍스트 크기', `${formatNumber(window)} 토큰 (${sources[windowSource ?? 'server']})`],
        ['대화', `${tokens} (컨텍스트의 ${Math.round((100 * contextTokens) / window)}%)`],
      ]
    : [
        ['컨텍스트 크기', report.own ? unknownOwn : unknownListed],
        ['대화', tokens],
      ];
  // Instructions are measured in bytes, so their tokens are an estimate at four bytes each,
  // rounded down: 10,003 bytes become about 2,500.
  const context = [
    ...size,
    [
      '지침',
      instructions.count > 0
        ? `약 ${formatNumber(Math.floor(instructions.bytes / 4))} 토큰, 파일 ${instructions.count}개`
        : '없음',
    ],
    [
      '자동 메모리',
      memory.enabled ? `켜짐, 이 폴더의 세션 요약 ${memory.count}개` : '꺼짐 (auto_memory.enabled)',
    ],
    ['자동 압축', `${autoCompactText(plan, window)}. 두 단계: 오래된 도구 출력을 지우고, 모자라면 요약`],
  ].map(([label, value]): Fact => ({ label: label!, value: value! }));
  // Pushed after the others, so the warning stands right below the row on automatic compaction;
  // its empty label makes it read as a continuation of that row.
  if (isNearAutoCompact(plan, window, contextTokens)) {
    const value = '곧 자동 압축합니다 (압축 시점의 90%를 넘음)';
    context.push({ label: '', value, look: 'problem-line' });
  }
  return {
    context,
    usage: [
      {
        label: '세션 사용량',
        value: `입력 ${formatNumber(report.input)} / 출력 ${formatNumber(report.output)} 토큰`,
      },
      { label: '예상 비용', value: costText(report) },
      { label: '모델', value: report.model ?? '없음' },
    ],
  };
}

const unknownOwn = '모름. 모델 탭에서 이 모델의 컨텍스트 크기를 넣을 수 있습니다';
const unknownListed = '모름. 로그인 서버가 이 모델의 크기를 알려 주지 않았습니다';

/**
 * A reported cost comes first, with the remark that it is an estimate, and a missing amount counts
 * as 0 there. Otherwise null alone means that no price is known: a cost of 0 is shown as a cost.
 */
function costText({ cost, reported, own }: ContextReport): string {
  if (reported) {
    return `≈${formatCost(cost ?? 0)} (claude CLI가 알려 준 이 세션의 추정 비용. API 정가 기준이라 구독으로 쓰면 실제 청구액이 아닙니다)`;
  }
  if (cost !== null) return formatCost(cost);
  return own
    ? '— (가격 정보가 없습니다. 설정의 모델 탭에서 이 모델의 가격(USD, 100만 토큰당)을 넣으세요)'
    : '— (이 모델에는 가격 정보가 없습니다)';
}
