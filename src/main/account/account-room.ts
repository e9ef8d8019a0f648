/*
 * Joins the account manager, the organisation key, sign-in for MCP clients and the connection
 * phase into one object that the engine and the page talk to. `start` reads the key state, tells
 * the engine what the organisation decides and then builds the manager, whose callbacks carry
 * state to the page and models to the engine. The closures share the mutable `orgKey` and
 * `manager` and compute server lists and engine messages from them at call time, so a changed key
 * has to be stored before it is announced. Until `start` has run, engine requests for account keys
 * and tokens reject, and page requests to sign in or out do nothing.
 */
import { join } from 'node:path';
import { messageOf } from '../../shared/errors.ts';
import type { AccountState, ConnectionPhase } from '../../shared/messages/account.ts';
import type { AccountModels } from '../../shared/messages/host-records.ts';
import type { ReconnectEnvironment, ReconnectPhase } from '../../shared/reconnect.ts';
import { catalogText } from '../../shared/texts/catalogue.ts';
import { installBaseUrl } from '../../shared/workflow/install-base.ts';
import type { Shell } from '../desktop/shell.ts';
import type { Log } from '../log.ts';
import type { UsedAccount } from './account-in-use.ts';
import { AccountManager } from './account-manager.ts';
import { lacksKnownModels } from './account-state.ts';
import {
  buildEndpoints,
  orgKeyConfig,
  personalDispatchUrl,
  personalMcpServers,
  signInServers,
} from './build-endpoints.ts';
import { ConnectionStatusAggregator } from './connection-status.ts';
import { McpSignIn } from './mcp-sign-in.ts';
import { isClientId } from './mcp-tokens.ts';
import {
  mergeSignInServers,
  type OrgKeyState,
  OrgKeyStore,
  orgKeySummary,
  remoteOrgOff,
} from './organization/org-key-store.ts';
import { dispatchE2eKey } from './secrets/device-key.ts';
import { SecretFileStore, secretCodec, unprotected } from './secrets/secret-files.ts';
import type { Sleep } from './sign-in/device-login.ts';
import { httpClient } from './sign-in/http.ts';
import { deviceName } from './sign-in/service-session.ts';
import { isDevelopmentBuild } from './version.ts';

type AccountUpdate = Omit<AccountModels, 'type'>;

/** The engine as the account needs it. */
export type AccountEngine = {
  account: {
    accountModels(update: AccountUpdate): void;
    /**
     * A null address means that there is no dispatch service to offer to the engine.
     */
    dispatch(address: string | null, bugReports: boolean, defaultMcp: AccountUpdate['defaultMcp']): void;
    remoteOrgOff(off: boolean): void;
    modelsAway(away: boolean): void;
    workflowInstall(base: string): void;
  };
  endDispatch(): Promise<void>;
  request(request: { type: 'mcp.reconnect' }): unknown;
};

export type AccountRoomDeps = {
  shell: Pick<Shell, 'packaged' | 'version' | 'protection' | 'messageBox' | 'openExternal' | 'pickFiles'>;
  dataDir: string;
  env: NodeJS.ProcessEnv;
  hostname: string;
  fetch: typeof fetch;
  log: Log;
  /** Where this build gets its updates. */
  updateUrl?: string | undefined;
  /**
   * Asked for anew at each use and never kept here, so a call reaches whichever engine this
   * returns at that moment.
   */
  engine(): AccountEngine;
  showState(state: AccountState): void;
  showConnection(phase: ConnectionPhase | null): void;
  /** The engine has been told of the account's models. */
  modelsKnown(): void;
  /** The network is back: whatever may have died unnoticed is to be tried again. */
  kickNetwork(): void;
  /**
   * Left out, the system's clock, timers and random numbers are used. The same object serves the
   * connection status, the manager and its reconnecting, so a substitute moves them together.
   */
  time?: Time;
};

export type Time = ReconnectEnvironment<NodeJS.Timeout> & {
  now(): number;
  sleep?: Sleep;
  pollFloor?: number;
};

const systemTime: Time = {
  now: Date.now,
  setTimer: setTimeout,
  clearTimer: clearTimeout,
  random: Math.random,
};

/** The account with everything that asks for it. Before `start` nobody is signed in. */
export function accountRoom(deps: AccountRoomDeps) {
  const { shell, dataDir, log, time = systemTime } = deps;
  const { now } = time;
  const secrets = join(dataDir, 'secrets');
  // In a packaged build environment variables can supply no endpoints or key signers.
  // `installBaseUrl` is different: it gets `deps.env` in either case.
  const environment = shell.packaged ? {} : deps.env;
  const orgKeys = new OrgKeyStore(dataDir);
  const status = new ConnectionStatusAggregator(time, deps.showConnection);
  const config = () => orgKeyConfig(buildEndpoints, environment, shell.version);
  let orgKey: OrgKeyState = { kind: 'none' };
  let manager: AccountManager<NodeJS.Timeout> | null = null;
  const mcpSignIn = new McpSignIn({
    shell,
    // Looks the manager up when called, because this object is built before `start` has made one.
    signIn: (...args) => withManager().clientSignIn(...args),
    signedIn: () => deps.engine().request({ type: 'mcp.reconnect' }),
  });

  // Depends on the current `orgKey`; a list taken before the key changes is out of date
  // afterwards.
  const servers = () => mergeSignInServers(signInServers(buildEndpoints, environment, shell.version), orgKey);

  /** What the organisation decides for everybody on this machine, signed in or not. */
  function tellOrganization() {
    const { account } = deps.engine();
    account.remoteOrgOff(remoteOrgOff(orgKey));
    // A key of any kind but 'imported' counts as absent here, so a broken one contributes no
    // update address.
    const key = orgKey.kind === 'imported' ? orgKey.key : null;
    account.workflowInstall(
      installBaseUrl({
        env: deps.env,
        organization: key && { address: key.updateUrl, allowInsecure: key.updateAllowInsecure },
        build: deps.updateUrl,
        isDevelopment: isDevelopmentBuild(shell.version),
      }),
    );
  }

  /** The services that come with an account at this kind of server. */
  function servicesOf(server: 'personal' | 'organization') {
    const key = orgKey.kind === 'imported' ? orgKey.key : null;
    const personal = server === 'personal';
    const address = personal ? personalDispatchUrl(buildEndpoints, environment) : key?.dispatchUrl;
    const mcp = personal ? personalMcpServers(buildEndpoints, environment) : (key?.mcp ?? []);
    // Addresses that are empty or too long are dropped here instead of reaching the engine. A key
    // with two MCP servers, one of them with an address of 3,000 characters, yields a `defaultMcp`
    // of one entry. `dispatchBugs` needs both the personal server and a usable address, so it is
    // false for an organisation.
    return {
      personalDispatch: shortAddress(address),
      dispatchBugs: personal && shortAddress(address) !== null,
      defaultMcp: mcp.filter(({ url }) => shortAddress(url)),
    };
  }

  function tellModels(used: UsedAccount | null) {
    const server = used?.server;
    // Null for `used` still sends a full update, which clears what the engine knew: no models,
    // `signedIn` false, server null. The fields from `servicesOf` are then left out of the message
    // altogether. An account without models differs from that, as `signedIn` depends on `used`
    // alone.
    deps.engine().account.accountModels({
      models: used?.models ?? [],
      defaultModel: used?.defaultModel ?? null,
      signedIn: used !== null,
      server: server?.id ?? null,
      serverName: server?.name.slice(0, 255) ?? null,
      apiUrl: shortAddress(server?.apiUrl),
      remoteOrgOff: remoteOrgOff(orgKey),
      ...(server ? servicesOf(server.id) : {}),
    });
    // Comes after the update, because listeners may rely on the engine having the models by now.
    deps.modelsKnown();
  }

  // Import and removal both end here. The new state is stored first, since `tellOrganization`,
  // `servers` and `servicesOf` read it from the shared variable and not from a parameter.
  async function applyOrgKeyState(state: OrgKeyState) {
    orgKey = state;
    tellOrganization();
    const list = servers();
    // Asked before `setServers`, while the manager still works with the old list. If the account
    // goes away with the new one, the dispatch is ended and awaited first.
    if (manager?.leavesWith(list)) await deps.engine().endDispatch();
    manager?.setServers(list, orgKeySummary(state));
    // The server is looked up again, as `setServers` may have changed it. Only an organisation
    // account needs the message: personal addresses do not come from the key.
    if (manager?.server()?.id === 'organization') {
      const { personalDispatch, defaultMcp } = servicesOf('organization');
      deps.engine().account.dispatch(personalDispatch, false, defaultMcp);
    }
    const ids = list.map(({ id }) => id);
    log('organization key', state.kind, ids);
  }

  /** Reads what earlier runs have left and goes on with the last sign-in. */
  function start() {
    // A second call must not build another manager, which would leave the first one running with
    // no reference to stop it by.
    if (manager) return;
    // Has to precede `tellOrganization` and `servers`, which would otherwise still see the initial
    // 'none'.
    orgKey = orgKeys.state(config(), now());
    if (orgKey.kind === 'broken') log('organization key broken', orgKey.why);
    tellOrganization();
    const codec = secretCodec(shell);
    // Missing protection does not end the start: the user is warned, and the store gets the codec
    // all the same.
    if (!codec.available) warnUnprotected();
    const list = servers();
    manager = new AccountManager({
      ...time,
      servers: list,
      orgKey: orgKeySummary(orgKey),
      store: new SecretFileStore(secrets, codec),
      http: httpClient(deps.fetch, 15_000, `oru-windows/${shell.version}`),
      version: shell.version,
      device: deviceName(deps.hostname),
      reconnect: time,
      savedModelsFile: join(dataDir, 'org-models.json'),
      log,
      // The manager's own connections go into the same aggregator as those the engine reports
      // through `connectionChanged`, so the page sees one phase for both.
      onConnection: (source, phase) => status.set(source, phase),
      onState: state => {
        deps.showState(state);
        deps.engine().account.modelsAway(lacksKnownModels(state));
      },
      onModels: tellModels,
    });
    log(
      'sign-in targets',
      list.map(({ id }) => id),
    );
    // Not awaited, so `start` returns at once and results arrive through the callbacks above.
    // `manager` is already assigned by then, which lets requests that come in during the restore
    // find it.
    void manager.restore();
  }

  function warnUnprotected() {
    log('sign-in:', unprotected);
    const message = catalogText('desktop.account.safeStorageUnavailable');
    const buttons = [catalogText('desktop.dialog.close')];
    // Nobody waits for the box, and a failure to show it is swallowed; the log line above has
    // already recorded the warning.
    shell.messageBox({ type: 'warning', message, buttons }).catch(() => {});
  }

  // Turns a missing manager into an exception, which the async services below pass on as a
  // rejected promise.
  function withManager(): AccountManager<NodeJS.Timeout> {
    if (!manager) throw new Error('not signed in');
    return manager;
  }

  return {
    start,
    /** Nothing is tried again after this. */
    stop() {
      mcpSignIn.stop();
      manager?.stop();
      // Clears the pending show and hide timers, so no delayed phase reaches the page after the
      // stop.
      status.dispose();
    },
    /** Waits for what must not get lost when the application ends. */
    settled: async () => manager?.settled(),
    /** Tries at once what waits for its next try. */
    kick: () => manager?.kick(),
    /** A connection of the engine has changed. */
    connectionChanged: (source: string, phase: ReconnectPhase) => status.set(source, phase),
    /** A page that begins knows nothing yet. */
    pageLoaded() {
      // Repeats the present state for a new page. Before `start` there is no account state to
      // show, and only the connection phase is sent.
      if (manager) deps.showState(manager.current());
      deps.showConnection(status.current());
    },
    orgKey: () => orgKey,
    /** What the engine asks for. */
    services: {
      onKeyRequest: async (endpoint: string, stale: string | null) =>
        shortKey(await withManager().inUse.key(endpoint, stale)),
      onSessionRenew: async () => withManager().inUse.renewSession(),
      // A client's name selects that client's token. Null stands for the account itself, where
      // `renew` decides between a renewed access token and the one at hand.
      onTokenRequest: async (client: string | null, renew: boolean) => {
        const account = withManager();
        if (client !== null) return shortKey(await account.clientToken(client));
        return shortKey(await (renew ? account.inUse.renewAccessToken() : account.inUse.accessToken()));
      },
      onE2eKeyRequest: async () => {
        try {
          const codec = secretCodec(shell);
          // Stricter than `start`, which only warns: without protection the key is not even asked
          // for.
          if (!codec.available) throw new Error(unprotected);
          return dispatchE2eKey(secrets, codec);
        } catch (error) {
          log('dispatch e2e key failed', messageOf(error));
          // Thrown again after logging, so that the engine's request fails instead of ending
          // without a key.
          throw error;
        }
      },
    },
    /** What the page asks for. */
    answers: {
      'account.get': async () => manager?.current() ?? null,
      'account.signIn': (serverId: string) => void manager?.signIn(serverId),
      'account.cancel': () => manager?.cancelSignIn(),
      async 'account.signOut'() {
        if (!manager) return;
        // The dispatch ends while the account is still signed in; `signOut` starts only when that
        // is done.
        await deps.engine().endDispatch();
        await manager.signOut();
      },
      'account.openBrowser'() {
        const code = manager?.current().code;
        const address = code?.uriComplete ?? code?.uri ?? '';
        // Only http and https addresses are handed to the system, since the address comes from the
        // sign-in server. Without a code the address is empty and fails here too.
        if (!/^https?:\/\//i.test(address)) return;
        shell.openExternal(address).catch(error => log('sign-in page not opened', messageOf(error)));
      },
      'account.recheck': () => void manager?.recheckPending(),
      async 'account.importOrgKey'(): Promise<string | null> {
        const [file] = await shell.pickFiles({
          title: '관리자에게 받은 조직 키 파일을 고르세요',
          buttonLabel: '가져오기',
          multiple: false,
          filters: [
            { name: '조직 키 파일', extensions: ['json'] },
            { name: '모든 파일', extensions: ['*'] },
          ],
        });
        // A cancelled dialogue answers null just like a successful import; text in the answer is
        // an error message.
        if (file === undefined) return null;
        try {
          // Applying the key stands inside the `try` as well, so its failures also reach the page
          // as text.
          await applyOrgKeyState(orgKeys.importFile(file, config(), now()));
          return null;
        } catch (error) {
          return messageOf(error);
        }
      },
      async 'account.removeOrgKey'(): Promise<string | null> {
        try {
          orgKeys.remove();
        } catch (error) {
          log('organization key remove failed', error);
          return messageOf(error);
        }
        // Reached only when the file is gone, so a failed removal leaves the key in force.
        await applyOrgKeyState({ kind: 'none' });
        return null;
      },
      'connection.network'(online: unknown) {
        // Only a literal false means offline. Any other value, undefined included, counts as
        // online and also kicks the network.
        status.setOffline(online === false);
        if (online !== false) deps.kickNetwork();
      },
      mcpClientSignIn(clientId: string) {
        // Requests before `start` or with a malformed id are dropped without an answer.
        if (manager && isClientId(clientId)) void mcpSignIn.start(clientId);
      },
    },
  };
}

/** The engine refuses longer ones, and its request would wait for an answer that never comes. */
function shortKey(key: string): string {
  // 8,191 characters pass, 8,192 throw. Throwing gives the caller an error at once.
  if (key.length < 8_192) return key;
  throw new Error('the account server gave a key that is too long');
}

/**
 * Unlike `shortKey` this never throws: an address that is missing, empty or has 2,048 characters
 * or more becomes null, which callers treat as no service.
 */
const shortAddress = (address: string | null | undefined) =>
  address && address.length < 2_048 ? address : null;
