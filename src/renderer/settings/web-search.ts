/*
 * Builds the web search settings from the view that the engine sends for a folder. The provider in
 * that view decides which parts stand between the provider row and the limit, so another choice
 * brings its own parts only when a view with it is drawn. Settings go out through `set` below
 * `web_search`, where null removes an entry. Keys go out through `ask`, in a request that names
 * the folder and the provider.
 */
import { braveSignUpPage, tavilySignUpPage } from '../../shared/addresses.ts';
import { type WebSearchProvider, webSearchProviders } from '../../shared/messages/fields.ts';
import type { WebSearchView } from '../../shared/messages/views.ts';
import { defaultSearches } from '../../shared/settings/limits.ts';
import { makeElement } from '../dom/elements.ts';
import { cardOf, itemOf } from './controls/card.ts';
import { Drafts } from './controls/drafts.ts';
import { keyForm } from './controls/key-form.ts';
import { makeSelect } from './controls/select.ts';
import { settingField } from './controls/setting-field.ts';
import { folderPanel, type SettingTools, settingList } from './folder-panel.ts';
import type { PanelPage, SettingsPanel } from './panel.ts';

export const searchProviderChoices: { value: string; label: string }[] = [
  { value: '', label: '로그인 서버 검색 중계 (기본)' },
  { value: 'brave', label: 'Brave Search' },
  { value: 'tavily', label: 'Tavily' },
  { value: 'relay', label: '다른 검색 중계 (relay)' },
];

const muted = (text: string) => makeElement('p', 'muted', text);
/**
 * The start of each key form's id; the provider follows, as in `search-key-brave`. Drafts are
 * forgotten by this start, so the two uses must stay alike.
 */
const keyFormId = 'search-key-';

/** Who searches the web for the agent, with which key, and how often. */
export function webSearchPanel(element: HTMLElement, page: PanelPage): SettingsPanel {
  const drafts = new Drafts();
  return folderPanel<WebSearchView>(element, page, {
    heading: '웹 검색',
    waitsFor: '웹 검색 설정을 불러오는 중입니다…',
    get: cwd => ({ type: 'webSearch.get', cwd }),
    take: output => (output.type === 'webSearch.view' ? output : null),
    about: () => [],
    mend: '설정 파일의 web_search를 고치세요. 그때까지 WebSearch는 이 문제를 모델에게 알립니다.',
    noFolder: '세션을 고르면 그 폴더의 프로젝트 설정(.oru\\)도 함께 봅니다.',
    content(view, tools) {
      // The view's provider may be a string that is not known. The search gives it the narrower
      // type, or undefined, and then there is no key part.
      const keyed = webSearchProviders.find(provider => provider === view.provider);
      // Blank means the default relay, so the order of tools is offered for it too. An unknown
      // provider passes neither test and leaves just the provider row and the limit.
      const relayed = view.provider === '' || view.provider === 'relay';
      return [
        providerRow(view, tools, drafts),
        ...(keyed ? keyPart(keyed, view, tools, drafts) : []),
        ...(relayed ? relayPart(view, tools) : []),
        ...limitPart(view, tools),
      ];
    },
  });
}

function providerRow(
  { provider, summary }: WebSearchView,
  { row, set }: SettingTools,
  drafts: Drafts,
): HTMLElement {
  // A copy, because an unknown value may be added below and the exported list must not grow with
  // each drawing.
  const choices = [...searchProviderChoices];
  // A settings file can hold a provider that is not in the list. Without a choice of its own, the
  // select could not show what is really set.
  if (!choices.some(({ value }) => value === provider)) {
    choices.push({ value: provider, label: `${provider} (모르는 값)` });
  }
  const control = makeSelect(choices, provider);
  control.addEventListener('change', () => {
    // The form of the other one goes, and what is typed there with it.
    drafts.forget(keyFormId);
    // The default choice has a blank value, so picking it removes the entry.
    set(['web_search', 'provider'], control.value || null);
  });
  const help = [
    `지금: ${summary}`,
    '모델이 WebSearch를 쓸 때마다 묻습니다. 검색어는 고른 제공자에게 갑니다.',
  ];
  return row(['web_search', 'provider'], { label: '제공자', control, help });
}

function keyPart(
  provider: WebSearchProvider,
  { cwd, keys }: WebSearchView,
  { ask }: SettingTools,
  drafts: Drafts,
): HTMLElement[] {
  // A provider without an entry in the view counts as having no stored key.
  const { label = '없음', stored = false } = keys[provider] ?? {};
  const used = itemOf(makeElement('p', '', '지금 쓰는 키'), makeElement('span', 'mark', label));
  const form = keyForm(drafts, {
    id: keyFormId + provider,
    name: '새 키',
    placeholder: '새 키',
    stored,
    send: key => ask({ type: 'webSearch.setKey', cwd, provider, key }),
  });
  return [makeElement('h3', '', '키'), cardOf([used, form]), muted(webSearchKeyText(provider))];
}

/** Where the engine looks for the key of a provider, and where one is had. */
export function webSearchKeyText(provider: WebSearchProvider): string {
  if (provider === 'relay') {
    return '찾는 순서: 자격 증명 관리자 → 설정 파일 web_search.api_key. 둘 다 없고 주소가 로그인 서버면 로그인 키를 씁니다(로그인 키는 다른 주소로 보내지 않습니다).';
  }
  // The relay has returned above. Whatever is not `brave` gets the Tavily pair, so a further
  // provider needs a case of its own here.
  const [variable, page] =
    provider === 'brave' ? ['BRAVE_API_KEY', braveSignUpPage] : ['TAVILY_API_KEY', tavilySignUpPage];
  return `찾는 순서: 환경 변수 ${variable} → 자격 증명 관리자 → 설정 파일 web_search.api_key. 무료 키: ${page}`;
}

/**
 * Blank parts are dropped: " a, ,b," gives a and b, and blank text gives an empty list instead of
 * one blank name.
 */
export const splitCommaList = (text: string): string[] =>
  text
    .split(',')
    .map(part => part.trim())
    .filter(Boolean);

const toolsHelp =
  '쉼표로 구분합니다. 앞의 도구가 실패하면 다음 도구로 넘어갑니다(키가 거부되면 멈춤). 비우면 tavily → searxng → duckduckgo.';

function relayPart({ provider, baseUrl, tools }: WebSearchView, { row, set }: SettingTools): HTMLElement[] {
  const address = settingField({
    text: baseUrl,
    placeholder: '로그인 서버',
    // The row with this field is shown only for `relay`; the default relay has no address to edit.
    store: text => set(['web_search', 'base_url'], text || null),
  });
  const order = settingField({
    text: tools.join(', '),
    placeholder: 'tavily, searxng, duckduckgo',
    store(text) {
      const names = splitCommaList(text);
      // Compares the names, not the text, with what the field was drawn with. Changing "a, b" to
      // "a,b" gives the same names and writes nothing, while "b, a" is a change, since the order
      // counts.
      if (names.join() === splitCommaList(order.defaultValue).join()) return false;
      // An empty list is stored as null, so the entry goes and the default order holds.
      return set(['web_search', 'tool'], names.length > 0 ? names : null);
    },
  });
  return [
    makeElement('h3', '', '검색 중계'),
    settingList(
      ...(provider === 'relay' ? [row(['web_search', 'base_url'], { label: '주소', control: address })] : []),
      row(['web_search', 'tool'], { label: '도구 순서', control: order, help: [toolsHelp] }),
    ),
  ];
}

function limitPart({ maxPerSession, envBudget }: WebSearchView, { row, set }: SettingTools): HTMLElement[] {
  // A limit of 0 or less is shown as blank, with the default as placeholder. A positive one is
  // shown even when it equals the default.
  const control = settingField({
    text: maxPerSession > 0 ? String(maxPerSession) : '',
    placeholder: String(defaultSearches),
    min: 1,
    // Blank has to be caught first, as `Number('')` would store 0 instead of removing the entry.
    store: text => set(['web_search', 'max_per_session'], text === '' ? null : Number(text)),
  });
  // Used only when `envBudget` is not null; a budget of 0 is still mentioned.
  const overruled = `ⓘ 환경 변수 ORU_WEB_SEARCH_MAX_PER_SESSION=${envBudget}이 이 값보다 먼저입니다`;
  const help = [
    envBudget === null ? '' : overruled,
    '한도를 다 쓰면 모델에게 모은 정보로 계속하라고 알립니다. 바꾸면 다음 실행부터 씁니다.',
  ];
  return [
    makeElement('h3', '', '세션 검색 한도'),
    row(['web_search', 'max_per_session'], { label: '세션마다', control, help }),
  ];
}
