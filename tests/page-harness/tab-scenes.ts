/*
 * Brings the settings of the page into named states that are meant to be looked at, with long
 * names, long addresses, problems and half-finished forms in them. The helper `at` makes a scene
 * out of a tab name and engine outputs: it shows session a, opens the tab, says the outputs to the
 * page and returns the panel. Scenes that need clicks or typing run `at` first and go on in the
 * panel they get back. Nothing is asserted here; a scene fails only when a step of it cannot be
 * done.
 */
import type { PageOutput } from '../../src/shared/messages/engine-outputs.ts';
import { openSettingsTab } from '../../testing/settings-tab.ts';
import { showSessions } from './fixtures.ts';
import type { PageUnderTest } from './harness.ts';
import { group, modelsTab, programs, row, telemetry, webSearch } from './tab-fixtures.ts';

const longName = 'company/a-model-with-a-very-long-name-that-nobody-would-type-2026-03-01-preview';
const longAddress = 'https://gateway.web-shop.example/teams/frontend/한빛물류/warehouse/model-proxy/v1';

/**
 * The first group has a model without a context window of its own but with a detected one; the
 * second strains the width with a long address and a long name. The order matters to
 * `settingsModelForms`, which takes the last buttons of the tab.
 */
const table = {
  problems: ['model practice-small: listed twice, the first is used'],
  groups: [
    group(
      'http://127.0.0.1:11434',
      [
        row('practice-coder:30b', {
          contextWindow: null,
          detected: { size: 32_768, source: 'ollamaLoaded' },
        }),
      ],
      { protocol: 'ollama', keyLabel: '필요 없음', storedKey: false },
    ),
    group(longAddress, [
      row('practice-1', { autoCompactTokens: 150_000, vision: true, pricing: { in: 3, out: 15 } }),
      row(longName, { contextWindow: null, vision: false }),
    ]),
  ],
} satisfies Partial<PageOutput<'modelsTab.view'>['view']>;

/** The settings at a tab, with what the engine says of it. */
const at =
  (tab: string, ...outputs: PageOutput[]) =>
  async (oru: PageUnderTest) => {
    await showSessions(oru, 'a');
    const panel = await openSettingsTab(oru.page, tab);
    // Without outputs, as for the fonts, the tab is left as it opens.
    await oru.say(...outputs);
    return panel;
  };

export const tabScenes: { [name: string]: (oru: PageUnderTest) => Promise<unknown> } = {
  settingsModels: at('모델', modelsTab(table)),
  settingsPrograms: async (oru: PageUnderTest) => {
    const tab = await at('모델', modelsTab(programs))(oru);
    await tab.getByText('Copilot CLI 래퍼').scrollIntoViewIfNeeded();
  },
  settingsNoModels: at('모델', modelsTab({ signIn: [] })),
  settingsProvider: async (oru: PageUnderTest) => {
    const tab = await at('모델', modelsTab(table))(oru);
    await tab.getByRole('button', { name: 'provider 추가…' }).click();
    await tab.getByLabel('종류').selectOption('openai-compatible');
    await tab.getByPlaceholder('base_url').fill('https://models.web-shop.example/v1');
    await tab.getByLabel('API 키').fill('0123456789abcdef');
    await tab.getByRole('button', { name: '확인', exact: true }).click();
    const models = [{ id: 'practice-large', contextWindow: 128_000, vision: null }];
    // The answer has to carry the `probeId` that the page made up for its question, so the request
    // is read before anything is said. If the click sent no probe, reading the id throws and the
    // scene fails here.
    const probe = (await oru.requests()).find(request => request.type === 'provider.probe')!;
    await oru.say({ type: 'provider.probed', probeId: probe.probeId, models, error: null });
  },
  // Leaves two forms in the tab at once: the key was sent off and is never answered, and the price
  // is a word where a number is expected.
  settingsModelForms: async (oru: PageUnderTest) => {
    const tab = await at('모델', modelsTab(table))(oru);
    await tab.getByRole('button', { name: '키…' }).last().click();
    await tab.getByLabel('API 키').fill('0123456789abcdef');
    await tab.getByRole('button', { name: '확인하고 저장' }).click();
    await tab.getByRole('button', { name: '고치기' }).last().click();
    await tab.getByLabel('입력 가격').fill('free');
    await tab.getByRole('button', { name: '저장', exact: true }).click();
  },
  settingsSearch: at(
    '웹 검색',
    webSearch({
      provider: 'relay',
      baseUrl: longAddress,
      maxPerSession: 40,
      envBudget: 100,
      summary: `검색 중계 ${longAddress} (tavily → searxng → duckduckgo)`,
      layers: { provider: 'user', base_url: 'user', tool: null, max_per_session: 'managed' },
      keys: { relay: { stored: true, label: '자격 증명 관리자' } },
    }),
  ),
  settingsSearchKey: at('웹 검색', webSearch({ provider: 'brave', layers: { provider: 'user' } })),
  settingsSearchProblem: at(
    '웹 검색',
    webSearch({ problem: 'websearch: web_search.tool must be a name or a list of names' }),
  ),
  settingsUsage: at('사용 기록', telemetry({ service: true, now: 'oru-api로 보냄' })),
  settingsLangfuse: at(
    '사용 기록',
    telemetry({
      enabled: true,
      host: longAddress,
      now: `Langfuse(${longAddress})로 보냄`,
      layers: { enabled: 'user', host: 'project', identity: 'managed' },
      keys: {
        public: { stored: true, label: '자격 증명 관리자' },
        secret: { stored: false, label: '환경 변수 LANGFUSE_SECRET_KEY' },
      },
    }),
  ),
  settingsFonts: at('글꼴'),
};
