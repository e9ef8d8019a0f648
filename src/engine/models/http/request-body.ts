import { breather } from '../../../node/breather.ts';
import { isRecord, type PlainRecord } from '../../../shared/checks.ts';

const sliceLength = 65_536;

/**
 * A request's body as JSON. It is written in slices, between which everyone else has their turn: a conversation with
 * many images is a hundred megabytes.
 */
export async function requestBytes(body: PlainRecord): Promise<Buffer> {
  const breathe = breather();
  const slices: Buffer[] = [];
  let text = '';
  for (const piece of jsonPieces(body)) {
    text += piece;
    if (text.length < sliceLength) continue;
    slices.push(Buffer.from(text));
    text = '';
    await breathe();
  }
  slices.push(Buffer.from(text));

  const bytes = Buffer.allocUnsafe(slices.reduce((sum, slice) => sum + slice.length, 0));
  let at = 0;
  for (const slice of slices) {
    at += slice.copy(bytes, at);
    await breathe();
  }
  return bytes;
}

function* jsonPieces(value: unknown): Generator<string> {
  if (typeof value === 'string') yield* textPieces(value);
  else if (Array.isArray(value)) {
    yield '[';
    for (const [index, item] of value.entries()) {
      if (index > 0) yield ',';
      yield* jsonPieces(item ?? null);
    }
    yield ']';
  } else if (isRecord(value)) {
    let before = '{';
    for (const [key, member] of Object.entries(value)) {
      if (member === undefined) continue;
      yield `${before}${jsonText(key)}:`;
      yield* jsonPieces(member);
      before = ',';
    }
    yield before === '{' ? '{}' : '}';
  } else yield JSON.stringify(value);
}

function* textPieces(text: string): Generator<string> {
  if (text.length <= sliceLength) {
    yield jsonText(text);
    return;
  }
  yield '"';
  for (let start = 0; start < text.length; ) {
    const last = start + sliceLength - 1;
    // The two halves of an emoji stay together.
    const end = (text.codePointAt(last) ?? 0) > 0xffff ? last + 2 : last + 1;
    yield jsonText(text.slice(start, end)).slice(1, -1);
    start = end;
  }
  yield '"';
}

/** Servers refuse half an emoji, which any cut text may end with, and the conversation would keep it. */
const jsonText = (text: string) => JSON.stringify(text.replace(/\p{Cs}/gu, '\ufffd'));
