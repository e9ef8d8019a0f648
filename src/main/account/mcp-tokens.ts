import { createHash } from 'node:crypto';
import { messageOf } from '../../shared/errors.ts';
import type { Log } from '../log.ts';
import { JoinedWork } from './joined-work.ts';
import type { SecretFileStore } from './secrets/secret-files.ts';
import {
  DeviceLoginClient,
  type DeviceLoginDeps,
  type DeviceLoginStart,
  SignInError,
  type SignInServer,
  type TokenRecord,
} from './sign-in/device-login.ts';
import { readToken } from './sign-in/server-account.ts';

const listName = 'oru-windows.clients';
const tokenPrefix = 'oru-windows.client.';
const signInAgain = 'not signed in — sign in to this server from Settings > MCP';

export const isClientId = (id: string) => /^[A-Za-z0-9][A-Za-z0-9._-]{0,63}$/.test(id);

export type McpClientTokensDeps = DeviceLoginDeps & {
  store: SecretFileStore;
  log: Log;
  /** Where the account is signed in; null without an account. */
  server(): SignInServer | null;
};

/** Tokens for MCP servers that want a client of their own at the account's sign-in server. */
export class McpClientTokens {
  private readonly deps: McpClientTokensDeps;
  private readonly pending = new Map<string, JoinedWork<string>>();
  /** Renewed tokens that could not be written. */
  private readonly unsaved = new Map<string, TokenRecord>();
  /** Raised by `clear`, so that what is still under way then writes nothing back. */
  private generation = 0;

  constructor(deps: McpClientTokensDeps) {
    this.deps = deps;
  }

  name(clientId: string): string {
    return `${tokenPrefix}${createHash('sha256').update(clientId).digest('hex').slice(0, 24)}`;
  }

  ids(): string[] {
    try {
      const ids: unknown = JSON.parse(this.deps.store.read(listName) ?? '[]');
      return Array.isArray(ids) ? ids.filter(id => typeof id === 'string') : [];
    } catch {
      return [];
    }
  }

  /** An access token for this client. */
  token(clientId: string): Promise<string> {
    const work = this.pending.get(clientId) ?? new JoinedWork();
    this.pending.set(clientId, work);
    return work.run(() => this.tokenOnce(clientId));
  }

  /** Leads the user through a device sign-in for this client. */
  async signIn(
    clientId: string,
    onCode: (start: DeviceLoginStart) => void,
    signal: AbortSignal,
  ): Promise<void> {
    const { store } = this.deps;
    const { generation } = this;
    const oidc = this.oidc(clientId);
    const discovery = await oidc.discover({ signal });
    const start = await oidc.startDeviceLogin(discovery, signal);
    if (signal.aborted) throw new SignInError('cancelled');
    onCode(start);
    const token = await oidc.waitForToken(discovery, start, signal);
    if (generation !== this.generation) throw new SignInError('notSignedIn');
    store.write(this.name(clientId), JSON.stringify(token));
    this.unsaved.delete(clientId);
    const ids = this.ids();
    if (!ids.includes(clientId)) store.write(listName, JSON.stringify([...ids, clientId]));
  }

  /** Waits until the tokens that the server is renewing have been written. */
  async settled(): Promise<void> {
    await Promise.all([...this.pending.values()].map(work => work.settled()));
  }

  /** Forgets all tokens, also those that the list does not know. */
  clear(): void {
    this.generation += 1;
    this.pending.clear();
    this.unsaved.clear();
    this.deps.store.deleteAll(tokenPrefix);
    this.deps.store.delete(listName);
  }

  private oidc(clientId: string): DeviceLoginClient {
    if (!isClientId(clientId)) throw new Error('bad auth_client_id');
    const server = this.deps.server();
    if (!server) throw new SignInError('notSignedIn');
    const { scopes: _, ...rest } = server;
    return new DeviceLoginClient({ ...rest, clientId }, this.deps);
  }

  private stored(clientId: string): TokenRecord | null {
    return this.unsaved.get(clientId) ?? readToken(this.deps.store.read(this.name(clientId)), clientId);
  }

  private async tokenOnce(clientId: string): Promise<string> {
    const { generation } = this;
    const oidc = this.oidc(clientId);
    const token = this.stored(clientId);
    if (!token) throw new Error(signInAgain);
    if (oidc.isFresh(token) && token.issuer === oidc.server.issuer) return token.access_token;
    const discovery = await oidc.discover();
    if (token.issuer !== discovery.issuer) throw new Error(signInAgain);
    const renewed = oidc.isFresh(token) ? token : await oidc.refresh(token, discovery);
    if (generation !== this.generation) throw new Error(signInAgain);
    if (!renewed) {
      this.unsaved.delete(clientId);
      this.deps.store.delete(this.name(clientId));
      throw new Error(signInAgain);
    }
    if (renewed !== token) this.save(clientId, renewed);
    return renewed.access_token;
  }

  /** A renewed token has ended the one before it: also when it cannot be written, it is all there is. */
  private save(clientId: string, token: TokenRecord): void {
    this.unsaved.set(clientId, token);
    try {
      this.deps.store.write(this.name(clientId), JSON.stringify(token));
      this.unsaved.delete(clientId);
    } catch (error) {
      this.deps.log('sign-in not saved', messageOf(error));
    }
  }
}
