/*
 * Draws the telemetry settings of a folder and sends changes back. `folderPanel` gets the request
 * for the view, the test that picks out the answer, and the functions that turn it into elements.
 * The server, key and content parts are built from the same view and write through one shared
 * `TelemetryRows`, which guards removals, while the keys themselves go to the engine as requests
 * of their own. A blank field is stored as null, which removes its entry; `enabled` is stored as
 * true or false instead.
 */
import { langfuseAddress } from '../../shared/addresses.ts';
import type { TelemetryView } from '../../shared/messages/views.ts';
import { defaultTraceBytes } from '../../shared/settings/limits.ts';
import { isHttpUrl } from '../../shared/settings/schema.ts';
import { type TelemetryKey, telemetryKeyPath } from '../../shared/settings/telemetry-keys.ts';
import { makeButton, makeElement } from '../dom/elements.ts';
import { cardOf, itemOf } from './controls/card.ts';
import { Drafts } from './controls/drafts.ts';
import { keyForm } from './controls/key-form.ts';
import { makeSelect } from './controls/select.ts';
import { settingField, settingSwitch } from './controls/setting-field.ts';
import { folderPanel, type SettingTools, settingList } from './folder-panel.ts';
import type { PanelPage, SettingsPanel } from './panel.ts';

export const identityChoices = [
  { value: 'plain', label: '그대로 (plain)' },
  { value: 'hash', label: 'SHA-256 해시 (hash)' },
  { value: 'none', label: '보내지 않음 (none)' },
];

const organization =
  '조직 계정은 기관 정책에 따라 oru-api를 거쳐 항상 보냅니다. 프롬프트·답·도구 입력과 출력이 들어갑니다. 아래 Langfuse 설정은 쓰지 않습니다.';
const toService =
  '개인 계정은 설정에 사용 기록(telemetry) 항목이 없으면 oru 서비스(oru-api)로 기본 전송합니다. 프롬프트와 도구 출력도 잘라서 보내지만, 서버 기본 설정에서는 본문을 버리고 모델·토큰 수·시간·도구 이름·계정 이름만 남습니다. 로그인하기 전에는 보내지 않습니다.';
const toLangfuse =
  '개인 계정과 로그인하지 않은 실행은 아래에서 켠 Langfuse로만 보냅니다. 설정에 사용 기록(telemetry) 항목이 있으면 그 설정이 그대로 쓰이고 oru 서비스로는 보내지 않습니다. 기본 전송으로 돌리려면 설정 파일의 telemetry 항목을 지우세요.';

const muted = (text: string) => makeElement('p', 'muted', text);

/** Where the traces of runs go and what they may hold. */
export function usagePanel(element: HTMLElement, page: PanelPage): SettingsPanel {
  // Made once for the panel and not in `content`, which builds new elements from each view. Both
  // key forms share it.
  const drafts = new Drafts();
  return folderPanel<TelemetryView>(element, page, {
    heading: '사용 기록',
    waitsFor: '사용 기록 설정을 불러오는 중입니다…',
    get: cwd => ({ type: 'telemetry.get', cwd }),
    take: output => (output.type === 'telemetry.view' ? output : null),
    about({ org, service, now }, { set }) {
      // Writes without the guard of `telemetryRows`, which matters for removals only. Once
      // `enabled` is there as false, the settings do say something, and that ends the default
      // sending.
      const stop = () => set(telemetryKeyPath('enabled'), false);
      const line = makeElement('div', 'line');
      line.append(makeButton('plain', 'oru 서비스로 보내지 않기', stop));
      // An organization's text wins over the other two. The button depends on `service` alone.
      return [
        org ? makeElement('p', '', organization) : muted(service ? toService : toLangfuse),
        muted(`지금: ${now}`),
        ...(service ? [line] : []),
      ];
    },
    mend: '설정 파일의 telemetry를 고치세요. 그때까지 Langfuse로 보내지 않습니다.',
    noFolder: '세션을 고르면 그 폴더의 프로젝트 로컬 설정(.oru\\config.local.json)도 함께 봅니다.',
    content(view, tools) {
      // One object for all three parts, because it remembers whether `enabled` has been written.
      // With one for each part, a write in the first would be unknown to the others.
      const rows = telemetryRows(view, tools);
      return [...serverPart(view, rows), ...keyPart(view, rows, tools, drafts), ...contentPart(view, rows)];
    },
  });
}

type TelemetryRows = {
  /** Null removes the setting. */
  set(key: TelemetryKey, value: unknown): boolean;
  row(
    key: TelemetryKey,
    label: string,
    control: HTMLInputElement | HTMLSelectElement,
    help?: string[],
  ): HTMLElement;
};

/**
 * A personal account sends to its service as soon as no settings say anything. So `enabled` is never removed, and
 * stands there before anything else is.
 */
function telemetryRows({ layers }: TelemetryView, tools: SettingTools): TelemetryRows {
  // Whether `enabled` stands in the settings: taken from the view at first, then kept up by the
  // writes below, since this view does not change after them.
  let said = layers.enabled !== null;
  const set = (key: TelemetryKey, value: unknown) => {
    // Removing the only entry would leave no telemetry settings at all. If they hold just a host,
    // blanking it first writes `enabled` as false and then removes the host, so one entry stays.
    // The inner call has a value that is not null, so it goes no deeper.
    if (value === null && !said) set('enabled', false);
    said ||= key === 'enabled';
    return tools.set(telemetryKeyPath(key), value);
  };
  return {
    set,
    row(key, label, control, help = []) {
      // `enabled` gets no reset, as that would remove it. The others reset through the guarded
      // `set`, not through `tools.set`.
      const reset = key === 'enabled' ? undefined : () => set(key, null);
      return tools.row(telemetryKeyPath(key), { label, control, help, reset });
    },
  };
}

/** A default is shown by the field's placeholder. */
export const blankIfDefault = (value: string | number, usual: string | number): string =>
  value === usual ? '' : String(value);

function serverPart({ enabled, host }: TelemetryView, { row, set }: TelemetryRows): HTMLElement[] {
  const sends = settingSwitch(enabled, on => set('enabled', on));
  const address = settingField({
    text: blankIfDefault(host, langfuseAddress),
    placeholder: langfuseAddress,
    // Text that is neither blank nor an http address gives false, and nothing is written. Blank
    // text becomes null, which brings the default address back.
    store: text => (text === '' || isHttpUrl(text)) && set('host', text || null),
  });
  const help = `직접 운영하는 Langfuse(기본 ${langfuseAddress})나 Langfuse Cloud 주소. 실행이 시작될 때와 끝날 때 보내고, 실패하면 한 번 더 보낸 뒤 버립니다.`;
  return [
    makeElement('h3', '', 'Langfuse'),
    settingList(row('enabled', 'Langfuse로 보내기', sends), row('host', '주소', address, [help])),
  ];
}

const secrets = [
  { kind: 'public', name: '공개 키', placeholder: 'pk-lf-…' },
  { kind: 'secret', name: '비밀 키', placeholder: 'sk-lf-…' },
] as const;

function keyPart(
  { cwd, keys, publicKeyEnv, secretKeyEnv }: TelemetryView,
  { row, set }: TelemetryRows,
  { ask }: SettingTools,
  drafts: Drafts,
): HTMLElement[] {
  // Each kind gives two items, its present state and the form for a new key, so the card holds
  // four in the order of `secrets`.
  const items = secrets.flatMap(({ kind, name, placeholder }) => {
    const { label, stored } = keys[kind];
    // A key does not pass through `set`, so it is not written as a telemetry setting. The request
    // carries the folder that the view was made for.
    const send = (key: string | null) => ask({ type: 'telemetry.setKey', cwd, kind, key });
    return [
      itemOf(makeElement('p', '', name), makeElement('span', 'mark', label)),
      keyForm(drafts, { id: `langfuse-key-${kind}`, name, placeholder, stored, send }),
    ];
  });
  // Edits the name of an environment variable, not a key. A name equal to the usual one leaves the
  // field blank, with the usual one as placeholder.
  const variable = (key: TelemetryKey, label: string, name: string, usual: string) => {
    const text = blankIfDefault(name, usual);
    return row(
      key,
      label,
      settingField({ text, placeholder: usual, store: typed => set(key, typed || null) }),
    );
  };
  return [
    makeElement('h3', '', '키'),
    cardOf(items),
    settingList(
      variable('public_key_env', '공개 키 환경 변수', publicKeyEnv, 'LANGFUSE_PUBLIC_KEY'),
      variable('secret_key_env', '비밀 키 환경 변수', secretKeyEnv, 'LANGFUSE_SECRET_KEY'),
    ),
    muted('찾는 순서: 환경 변수(위 이름) → 자격 증명 관리자. 설정 파일에는 키를 두지 않습니다.'),
  ];
}

function contentPart(view: TelemetryView, { row, set }: TelemetryRows): HTMLElement[] {
  const { sendPrompts, redactToolOutput, maxOutputChars, identity } = view;
  // Off is the default here, so only true is written and switching off removes the entry.
  const prompts = settingSwitch(sendPrompts, on => set('send_prompts', on || null));
  // The other way round: on is the default, so switching on removes the entry and only false is
  // written.
  const redacted = settingSwitch(redactToolOutput, on => set('redact_tool_output', on ? null : false));
  const most = settingField({
    text: blankIfDefault(maxOutputChars, defaultTraceBytes),
    placeholder: String(defaultTraceBytes),
    min: 0,
    // Blank is tested before the conversion because `Number('')` is 0, and 0 is a limit that can
    // be set: blank removes the entry, while "0" stores 0.
    store: text => set('max_output_chars', text === '' ? null : Number(text)),
  });
  const who = makeSelect(identityChoices, identity);
  // `plain` is the default and is stored by removing the entry; `hash` and `none` are written as
  // they are.
  who.addEventListener('change', () => set('identity', who.value === 'plain' ? null : who.value));
  return [
    makeElement('h3', '', '보내는 내용'),
    settingList(
      row('send_prompts', '프롬프트와 답 보내기', prompts),
      row('redact_tool_output', '도구 출력 가리기', redacted),
      row('max_output_chars', '도구 입력·출력 최대 바이트', most),
      row('identity', '사용자 신원', who),
    ),
    muted(
      '프롬프트와 답을 보내지 않으면 도구 입력도 함께 길이만 보냅니다. 도구 출력을 가리면 길이만 보냅니다. 보내는 도구 입력과 출력은 최대 바이트에서 자릅니다.',
    ),
    muted(
      '사용자 신원은 git user.email, 없으면 이 PC의 사용자@컴퓨터 이름입니다. 해시는 쉽게 보이지 않게 할 뿐 회사 메일 목록으로 되짚을 수 있습니다.',
    ),
  ];
}
