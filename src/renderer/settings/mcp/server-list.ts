/*
 * Turns one view of the servers into elements for the panel, keeping no state between calls. The
 * servers of the user or the managed list come first, each as a card, then the general warnings,
 * then each project folder with its own cards and warnings. All cards are built by the same
 * function; what differs is whether a card gets a way to remove its server and whether that is
 * locked.
 */
import type { McpServerStatus, McpView } from '../../../shared/messages/views.ts';
import { makeButton, makeElement } from '../../dom/elements.ts';
import { iconElement } from '../../dom/icons.ts';
import { headingWithPath } from '../controls/heading.ts';

export type ServerActions = {
  remove(name: string): void;
  signIn(clientId: string): void;
};

/** Why a server could not be removed. */
export type RemovalFailure = { name: string; text: string };

const managedNote =
  '조직의 관리자 설정이 MCP 서버 목록을 정했습니다. 이 목록이 설정 파일의 목록과 프로젝트 폴더의 목록 대신 쓰이고, 여기서 추가·지울 수 없습니다. 로그인 기본 서버는 함께 씁니다.';

const muted = (text: string) => makeElement('p', 'muted', text);
const wrong = (text: string) => makeElement('p', 'error-line', text);

/** The servers of the user or the organisation, and after them those of each open folder. */
export function serverList(
  view: McpView,
  failure: RemovalFailure | null,
  actions: ServerActions,
): HTMLElement[] {
  const { managed, configError, servers, warnings, projects } = view;
  const parts: HTMLElement[] = managed ? [muted(managedNote)] : [];
  // An error in the configuration outranks the empty text: with both, only the error and how to go
  // on are told.
  if (configError) {
    const source = managed ? '관리자 설정' : 'settings.json';
    parts.push(
      wrong(`${source}의 mcp_servers를 쓸 수 없어 어떤 서버도 붙이지 않았습니다: ${configError}`),
      muted(`${managed ? '관리자가 ' : ''}설정 파일을 고치면 앱이 다시 읽습니다.`),
    );
  } else if (servers.length === 0) {
    parts.push(muted('MCP 서버가 없습니다. 아래에서 추가하거나 설정 파일의 "mcp_servers"에 적으세요.'));
  }
  for (const server of servers) {
    // Built-in and managed servers get no delete button at all; a configuration error only
    // disables the button of the others.
    const remove = server.builtIn || managed ? null : actions.remove;
    parts.push(serverCard(server, { ...actions, remove }, configError !== null));
    // Matched by name, so the text stands right below its card, and is not shown once the server
    // is gone from the view.
    if (failure?.name === server.name) parts.push(wrong(failure.text));
  }
  parts.push(...warnings.map(wrong));
  return [...parts, ...projects.flatMap(project => projectServers(project, actions))];
}

function projectServers(project: McpView['projects'][number], { signIn }: ServerActions) {
  const { folder, configError, servers, warnings } = project;
  const parts = [
    headingWithPath('프로젝트 폴더:', folder),
    muted(
      '이 폴더의 세션은 위 목록 대신 이 목록과 로그인 기본 서버를 씁니다. 폴더의 .oru 설정 파일을 고치면 앱이 다시 읽습니다.',
    ),
  ];
  if (configError) {
    const text = `이 폴더의 mcp_servers를 쓸 수 없어 이 폴더 세션은 MCP 서버 없이 실행됩니다: ${configError}`;
    parts.push(wrong(text));
  } else if (servers.length === 0) parts.push(muted('서버가 없습니다.'));
  // `remove: null` leaves these cards without a delete button; sign-in works as above.
  const cards = servers.map(server => serverCard(server, { signIn, remove: null }, false));
  return [...parts, ...cards, ...warnings.map(wrong)];
}

type CardActions = { signIn: ServerActions['signIn']; remove: ServerActions['remove'] | null };

function serverCard(server: McpServerStatus, { signIn, remove }: CardActions, locked: boolean): HTMLElement {
  const { name, detail, state, tools, dispatch, clientId } = server;
  const card = makeElement('div', 'card described');
  const head = makeElement('div', 'line');
  head.append(makeElement('strong', '', name));
  if (remove) {
    const button = makeButton('quiet apart', '삭제', () => remove(name));
    button.prepend(iconElement('trash', 14));
    button.disabled = locked;
    head.append(button);
  }
  const status = makeElement('p', state === 'failed' ? 'error-line' : '', mcpStatusText(server));
  card.append(head, muted(detail + (dispatch ? ' · oru-dispatch' : '')), status);
  // Offered for a server with its own client id in each state but connected, failed included.
  if (clientId && state !== 'connected') {
    card.append(makeButton('plain', '이 서버에 로그인', () => signIn(clientId)));
  }
  if (tools.length > 0) {
    const list = makeElement('ul', 'names');
    list.append(...tools.map(tool => makeElement('li', '', tool)));
    card.append(list);
  }
  return card;
}

/**
 * The mapped type makes a missing text for a new reason a type error.
 */
const reasons: { [reason in NonNullable<McpServerStatus['reason']>]: string } = {
  sign_in_required: 'oru에 로그인하면 연결됩니다. 로그인하기 전에는 서버를 호출하지 않습니다',
  token_rejected: '서버가 로그인을 받아들이지 않았습니다. 다시 로그인하세요',
  unavailable: '서버에 연결할 수 없습니다. 자동으로 다시 연결을 시도하고 있습니다',
};

export function mcpStatusText({ reason, state, tools, clientId, error }: McpServerStatus): string {
  // A reason comes before the state: a failed server with `unavailable` shows that text and not
  // its `error`, though its card still has the error style.
  if (reason) return reasons[reason];
  switch (state) {
    case 'connecting':
      return '연결 중…';
    case 'connected':
      return `연결됨 · 도구 ${tools.length > 0 ? `${tools.length}개` : '없음'}`;
    case 'notSignedIn':
      return clientId ? '이 서버 전용 로그인이 필요합니다' : 'oru에 로그인하면 연결됩니다';
    case 'failed':
      // With no error, trimming leaves `연결 실패:` without the trailing space.
      return `연결 실패: ${error ?? ''}`.trim();
  }
}
