import type { McpServerState, McpServerStatus } from '../../shared/messages/views.ts';
import { firstCodePoints } from '../../shared/text/code-points.ts';
import { safeOneLine } from '../../shared/text/safe-text.ts';
import { withoutServerSecrets } from './errors.ts';
import { isDefaultOrgServer } from './servers/account-servers.ts';
import { describeMcpServer, type McpServerConfig, mcpTransportKind } from './servers/config.ts';
import type { McpToolInfo } from './tools/tool-list.ts';
import { mcpToolName } from './tools/tool-name.ts';

const shownLength = 500;

export type ServerFacts = {
  config: McpServerConfig;
  state: McpServerState;
  error: string | null;
  definitions: McpToolInfo[];
};

/** The server wants a sign-in it does not accept: trying again would not help. */
export const isRefusedSignIn = (error: string | null) => error?.startsWith('HTTP 401') ?? false;

/** Servers write these texts: nothing in them may hide, reorder or flood what the user reads. */
export const shownText = (text: string) => firstCodePoints(safeOneLine(text), shownLength);

/** Secrets are hidden before the text is cut, or the beginning of one could stay. It may be megabytes long. */
export const shownError = (text: string) => shownText(withoutServerSecrets(text.slice(0, 20 * shownLength)));

export function serverStatus({ config, state, error, definitions }: ServerFacts): McpServerStatus {
  return {
    name: config.name,
    transport: mcpTransportKind(config),
    detail: safeOneLine(describeMcpServer(config)),
    state,
    error,
    tools: definitions.map(({ name }) => mcpToolName(config.name, name)),
    dispatch: config.dispatch,
    builtIn: config.builtIn === true,
    ...(config.authClientId ? { clientId: config.authClientId } : {}),
    ...(isDefaultOrgServer(config) ? reasonOf(state, error) : {}),
  };
}

function reasonOf(state: McpServerState, error: string | null): Pick<McpServerStatus, 'reason'> {
  if (state === 'notSignedIn') return { reason: 'sign_in_required' };
  if (state !== 'failed') return {};
  return { reason: isRefusedSignIn(error) ? 'token_rejected' : 'unavailable' };
}
