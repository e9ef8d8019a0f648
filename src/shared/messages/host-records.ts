/*
 * Checks at run time what may arrive at the engine, and derives the static types from the same
 * table, so rule and type change together. A value's `type` picks its row among the host's own
 * records first, and only a kind with no row there is tried as a page request. The rows never
 * mention `type`: the lookup reads it, and the types add it back.
 */
import {
  boolean,
  type Checked,
  either,
  listOf,
  matching,
  number,
  oneOf,
  orAbsent,
  orNull,
  record,
  text,
  where,
} from '../checks.ts';
import {
  checkByType,
  id,
  isAttachedImage,
  isImageErrorCode,
  isValidCommandOutcome,
  maxCommandRaw,
  modelProtocol,
  outputTailLimit,
} from './fields.ts';
import { isValidRequest, type PageRequest } from './page-requests.ts';

/**
 * `contextWindow` may be a fraction, so 0.5 passes while 0 fails. `vision` has three states
 * besides a wrong one: absent, null, or a boolean. The pattern for `baseUrl` ties down only its
 * start.
 */
export const isValidAccountModel = record({
  id: text(1, 255),
  baseUrl: matching(/^https?:\/\//),
  protocol: modelProtocol,
  endpoint: text(0, 2_047),
  contextWindow: orNull((value: unknown): value is number => number(value) && value > 0),
  vision: orAbsent(orNull(boolean)),
});
export type AccountModel = Checked<typeof isValidAccountModel>;

/**
 * Null stands for no error. In the key and secret replies it is checked apart from the value, so
 * both may be null, whereas `image.reply` demands exactly one of the two.
 */
const error = orNull(text(0, 2_047));

/** What only the host says to the engine. */
export const hostRecords = {
  'host.hello': record({
    // Any number passes: the engine names the number it refuses.
    protocol: number,
    dataDir: text(),
    home: text(),
    appVersion: text(),
    devModels: boolean,
    agentTerminal: boolean,
  }),
  'host.account': record({
    models: listOf(isValidAccountModel, 1_000),
    defaultModel: orNull(text()),
    signedIn: boolean,
    server: oneOf(null, 'personal', 'organization'),
    serverName: orNull(text(0, 255)),
    apiUrl: orNull(text(0, 2_047)),
    personalDispatch: orAbsent(orNull(text(0, 2_047))),
    dispatchBugs: orAbsent(boolean),
    remoteOrgOff: orAbsent(boolean),
    modelsAway: orAbsent(boolean),
    defaultMcp: orAbsent(listOf(record({ name: text(0, 64), url: text(0, 2_047) }), 16)),
  }),
  'host.installBase': record({ base: either(oneOf(''), matching(/^https?:\/\/[^\s]+$/, 2_047)) }),
  'host.endDispatch': record({ id, quit: orAbsent(boolean) }),
  'host.shutdown': record({}),
  'command.output': record({ id, tail: text(0, outputTailLimit) }),
  'command.result': record({
    id,
    raw: text(0, maxCommandRaw),
    outcome: isValidCommandOutcome,
    sandboxWarning: orNull(text(0, 1_023)),
  }),
  'key.reply': record({ id, key: orNull(text(0, 8_191)), error }),
  'secret.reply': record({ id, value: orNull(text(0, 8_191)), error }),
  'image.reply': where(
    record({ id, image: orNull(isAttachedImage), error: orNull(isImageErrorCode) }),
    reply => (reply.image === null) !== (reply.error === null),
  ),
  'trash.reply': record({ id, error }),
};

export type HostRecordType = keyof typeof hostRecords;
/**
 * Without an argument this is the union of all host records, which narrows on `type`; with one it
 * is that record alone.
 */
export type HostRecord<K extends HostRecordType = HostRecordType> = {
  [T in K]: { type: T } & Checked<(typeof hostRecords)[T]>;
}[K];

export type EngineHello = HostRecord<'host.hello'>;
export type AccountModels = HostRecord<'host.account'>;

/** Everything that may arrive at the engine: the host's own records, and page requests it forwards. */
export type EngineRequest = HostRecord | PageRequest;

/**
 * Looks at own keys only, so an inherited name such as `toString` is no kind.
 */
export function isHostRecordType(type: string): type is HostRecordType {
  return Object.hasOwn(hostRecords, type);
}

export function isValidHostMessage(value: unknown): value is EngineRequest {
  // `??` moves on only for null, which means no such row. A `host.hello` with protocol '67' yields
  // false and stops here, while `history.list` yields null and is left to the page's table.
  return checkByType(hostRecords, value) ?? isValidRequest(value);
}
