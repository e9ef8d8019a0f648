import { join } from 'node:path';
import type { PlainRecord } from '../../shared/checks.ts';
import { messageOf } from '../../shared/errors.ts';
import type { McpCall } from '../mcp/connection.ts';
import { E2eDeviceKeys } from './e2e/device-keys.ts';
import { type E2eParts, e2eFilter } from './e2e/filter.ts';
import { deviceCode, KnownDevices } from './e2e/known-devices.ts';
import { type E2eStores, unopenedText } from './e2e/opening.ts';
import { E2eReplayStore } from './e2e/stores.ts';
import { UnsettledSends } from './e2e/unsettled-sends.ts';
import { RequestMemory } from './request-memory.ts';
import { readDeviceId } from './service/identity.ts';

/** This computer as others know it: its id, and the keys that the host keeps for it, with what they seal and open. */
export class Device {
  keys: E2eDeviceKeys | null = null;
  /** Why there are none. */
  keyWhy = 'signed out of oru-dispatch';
  /** Settles when the keys that are being asked for are there, or are known not to come. */
  loaded: Promise<void> = Promise.resolve();
  private id: string | null = null;
  private readonly dataDir: string;
  private readonly askKey: (() => Promise<string>) | null;
  private readonly changed: () => void;
  readonly memory: RequestMemory;
  private readonly stores: E2eStores;

  constructor(dataDir: string, askKey: (() => Promise<string>) | null, changed: () => void) {
    this.dataDir = dataDir;
    this.askKey = askKey;
    this.changed = changed;
    this.stores = {
      peers: new KnownDevices(join(dataDir, 'e2e-peers.json')),
      seen: new E2eReplayStore(join(dataDir, 'e2e-seen.json')),
      sends: new UnsettledSends(),
      unopened: new Map(),
    };
    this.memory = new RequestMemory(this.stores);
  }

  /** Throws while it can be neither read nor made. */
  readId(): string {
    this.id ??= readDeviceId(this.dataDir);
    return this.id;
  }

  /** Null when it cannot be had now. */
  get knownId(): string | null {
    try {
      return this.readId();
    } catch {
      return null;
    }
  }

  get isKeyMissing(): boolean {
    return this.keys === null && this.keyWhy !== loadingText;
  }

  load(): void {
    // Whoever waits for the keys waits for that one answer.
    if (this.keyWhy === loadingText) return;
    const { knownId, askKey } = this;
    this.keys = null;
    if (!knownId || !askKey) {
      this.keyWhy = askKey ? 'signed out of oru-dispatch' : 'no key store';
      return;
    }
    this.keyWhy = loadingText;
    this.loaded = askKey()
      .then(record => ({ keys: E2eDeviceKeys.parse(knownId, record), why: '' }))
      .catch((error: unknown) => ({ keys: null, why: messageOf(error) }))
      .then(({ keys, why }) => {
        this.keys = keys;
        this.keyWhy = why;
        this.changed();
      });
  }

  /** A call of a dispatch tool: what it sends is sealed, what it brings is opened. Wait for `loaded` first. */
  sealed(
    call: McpCall,
    tool: string,
    input: PlainRecord,
    more: Pick<E2eParts, 'forModel' | 'unopened'> = {},
  ) {
    const { keys, keyWhy, stores } = this;
    return e2eFilter({ keys, keyWhy, stores, ...more }, call, tool, input);
  }

  /** What other computers show of this one; empty without keys. */
  get code(): string {
    return this.keys ? deviceCode(this.keys.public) : '';
  }

  /** The user has said yes to the device that has this code. */
  trust(device: string, code: string): void {
    if (!this.stores.peers.trust(device, code)) throw new Error(goneText);
    const { unopened } = this.stores;
    for (const [id, why] of unopened) if (why === unopenedText) unopened.delete(id);
  }

  /** Programs on this computer need no yes. */
  meet(sessions: readonly PlainRecord[]): void {
    this.stores.peers.meet(sessions.filter(({ device_id }) => device_id !== this.knownId));
  }
}

const loadingText = 'the key is loading';
const goneText = '그 장치를 지금은 확인할 수 없습니다. 창을 다시 열어 장치 코드를 보세요';
