import { messageOf } from '../../../../shared/errors.ts';
import { parseStrictJson } from '../json/parse.ts';
import { isPySpace, pyTypeName } from '../json/python.ts';
import { JsonObject, type JsonValue } from '../json/value.ts';

export const contractStartMarker = '<!-- agent-workflow-contract:v1:start';
export const contractEndMarker = 'agent-workflow-contract:v1:end -->';

/** No contract could be taken from a text. */
export class ContractError extends Error {
  override readonly name = 'ContractError';
  readonly code: string;
  readonly detail: string;
  /** Set when the text was read as an Issue body, so that the fault lies in its marker block. */
  readonly fromMarker: boolean;

  constructor(code: string, detail = '', fromMarker = false) {
    super(detail ? `${code}: ${detail}` : code);
    this.code = code;
    this.detail = detail;
    this.fromMarker = fromMarker;
  }
}

type BlockEnd = {
  /** Of the last "}" of the JSON text. */
  brace: number;
  after: number;
};

/** Every end marker that stands after a "}" and white space. */
function* blockEnds(text: string): Generator<BlockEnd> {
  let marker = text.indexOf(contractEndMarker);
  while (marker >= 0) {
    const after = marker + contractEndMarker.length;
    let brace = marker - 1;
    while (isPySpace(text.charCodeAt(brace))) brace--;
    if (text[brace] === '}') yield { brace, after };
    marker = text.indexOf(contractEndMarker, after);
  }
}

/**
 * The JSON texts of all contract blocks. Anybody can write an Issue body, so the time must not grow faster than
 * the text, however many markers it holds: both kinds are walked through once, side by side.
 */
const contractBlocks = (text: string): string[] => {
  const blocks: string[] = [];
  const ends = blockEnds(text);
  let end = ends.next();
  let marker = text.indexOf(contractStartMarker);
  while (marker >= 0 && !end.done) {
    let next = marker + contractStartMarker.length;
    while (isPySpace(text.charCodeAt(next))) next++;
    if (text[next] === '{') {
      while (!end.done && end.value.brace < next) end = ends.next();
      if (end.done) break;
      blocks.push(text.slice(next, end.value.brace + 1));
      next = end.value.after;
    }
    marker = text.indexOf(contractStartMarker, next);
  }
  return blocks;
};

/** The contract of an Issue body; fails with a `ContractError`. */
export const contractFromBody = (body: string): JsonObject => {
  const [block, ...others] = contractBlocks(body);
  if (block === undefined) throw new ContractError('missing_issue_contract_marker');
  if (others.length > 0) {
    throw new ContractError('duplicate_contract_marker', `${others.length + 1} marker blocks`);
  }
  let value: JsonValue;
  try {
    value = parseStrictJson(block);
  } catch (error) {
    throw new ContractError('malformed_json', messageOf(error));
  }
  if (value instanceof JsonObject) return value;
  throw new ContractError('issue_contract_must_be_object', pyTypeName(value));
};

export type ContractDocument = {
  value: JsonValue;
  fromMarker: boolean;
};

/** Reads a contract that is given either as JSON or within an Issue body; fails with a `ContractError`. */
export const readContractDocument = (bytes: Uint8Array): ContractDocument => {
  try {
    return { value: parseStrictJson(bytes), fromMarker: false };
  } catch (error) {
    const text = new TextDecoder('utf-8', { ignoreBOM: true }).decode(bytes);
    if (!text.includes(contractStartMarker)) throw new ContractError('malformed_json', messageOf(error));
    return { value: contractFromMarkers(text), fromMarker: true };
  }
};

const contractFromMarkers = (text: string): JsonObject => {
  try {
    return contractFromBody(text);
  } catch (error) {
    if (!(error instanceof ContractError)) throw error;
    throw new ContractError(error.code, error.detail, true);
  }
};
