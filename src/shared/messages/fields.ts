import {
  type Check,
  type Checked,
  filledText,
  isRecord,
  matching,
  number,
  oneOf,
  orAbsent,
  orNull,
  record,
  text,
  variants,
  wholeNumber,
} from '../checks.ts';

/** The number that host and engine must share before a word of anything else is read. */
export const protocolVersion = 67;

export const idPattern = /^[A-Za-z0-9_-]{1,64}$/;
export const maxTextChars = 1_000_000;
export const maxQueued = 100;
export const maxRunImages = 20;
export const maxAttachments = 64;
export const maxAttachmentChars = 1_100_000;
export const maxShellCommandChars = 30_000;
export const maxCommandRaw = 4_194_304;
export const outputTailLimit = 8_192;
/** 5 MiB in base64. */
export const maxImageBase64 = 6_990_508;
/** Of all images of a message, and of a request to a model. */
export const maxImageBase64Together = 24 * 2 ** 20;
/** 50 MiB in base64. */
export const maxPrepImageBase64 = 69_905_068;
export const maxRemoteText = 262_144;

export const permissionModes = ['default', 'acceptEdits', 'plan', 'auto', 'bypassPermissions'] as const;
export type PermissionMode = (typeof permissionModes)[number];

export const approvalAnswers = ['once', 'session', 'always-project', 'always-user', 'deny'] as const;
export type ApprovalAnswer = (typeof approvalAnswers)[number];

export const modelProtocols = ['openai', 'anthropic', 'ollama'] as const;
export type ModelProtocol = (typeof modelProtocols)[number];

export const webSearchProviders = ['brave', 'tavily', 'relay'] as const;
export type WebSearchProvider = (typeof webSearchProviders)[number];

export const imageErrorCodes = [
  'notFound',
  'unreadable',
  'tooBig',
  'notImage',
  'broken',
  'stillTooBig',
  'noScaler',
  'tooManyPixels',
  'bugStillTooBig',
] as const;
export type ImageErrorCode = (typeof imageErrorCodes)[number];
export const isImageErrorCode = oneOf(...imageErrorCodes);

export const imageFormats = ['png', 'jpeg', 'gif', 'webp'] as const;
export type ImageFormat = (typeof imageFormats)[number];
export type ImageMediaType = `image/${ImageFormat}`;
export const isImageMediaType: Check<ImageMediaType> = oneOf(
  ...imageFormats.map(format => `image/${format}` as const),
);

export const id = matching(idPattern);
export const permissionMode = oneOf(...permissionModes);
export const modelProtocol = oneOf(...modelProtocols);

export const folder = text(1, 4_095);
export const isFolderOrNull = orNull(folder);
export const isSelectedRowId = orNull(text(0, 255));
export const isAddressText = text(0, 2_047);
export const isKeyText = filledText(8_191);
export const isTokenCountOrNull = orNull(wholeNumber(1, 999_999_999));

const price = (value: unknown): value is number => number(value) && value >= 0 && value < 1_000_000;
export const isPricing = orNull(record({ in: price, out: price }));

/** Where a prompt comes from that nobody typed here: a loop or a phone of the user's, or somebody else. */
export const unaskedPrompt = oneOf('loop', 'phone', 'other');
export type Unasked = Checked<typeof unaskedPrompt>;

/** A prompt on its way into a conversation: the record that holds it there has the id as its `uuid`. */
export const waitingPrompt = record({
  id,
  text: text(0, maxTextChars),
  /** Null for one that was typed here. */
  unasked: orNull(unaskedPrompt),
});
export type WaitingPrompt = Checked<typeof waitingPrompt>;

const base64 = matching(/^[A-Za-z0-9+/]*={0,2}$/, maxImageBase64);
const imageSide = wholeNumber(1, 100_000);

/** One image of a prompt as it crosses between the programs. The data is not decoded here. */
export const isAttachedImage = record({
  mediaType: isImageMediaType,
  data: (value: unknown): value is string => base64(value) && value.length > 0 && value.length % 4 === 0,
  width: imageSide,
  height: imageSide,
  /** Which file it is, in words for the model. */
  source: orAbsent(text(1, 5_000)),
});
export type AttachedImage = Checked<typeof isAttachedImage>;

const whole = (value: unknown): value is number => Number.isInteger(value);

/** How an agent command ended. */
export const isValidCommandOutcome = variants('kind', {
  exited: record({ code: whole }),
  timedOut: record({}),
  cancelled: record({}),
  failedToStart: record({ message: text(0, 4_095) }),
});
export type CommandOutcome = Checked<typeof isValidCommandOutcome>;

export type Message = { type: string };

/** Checks a record by the table row that its `type` names; null when there is no such row. */
export function checkByType(table: { [type: string]: Check<unknown> }, value: unknown): boolean | null {
  if (!isRecord(value) || typeof value.type !== 'string') return false;
  if (!Object.hasOwn(table, value.type)) return null;
  return table[value.type]!(value);
}
