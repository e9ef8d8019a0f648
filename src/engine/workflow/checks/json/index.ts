export { codePointLength, compareCodePoints } from '../../../../shared/text/code-points.ts';
export {
  equalityKey,
  hasStrictDuplicates,
  jsonContains,
  jsonEqual,
  jsonEqualStrict,
  strictEqualityKey,
} from './equality.ts';
export { parseStrictJson, StrictJsonError, StrictJsonParser } from './parse.ts';
export {
  isPySpace,
  pyFloatRepr,
  pyRepr,
  pyStrip,
  pyStrRepr,
  pyText,
  pyTypeName,
} from './python.ts';
export { goJsonQuote, goQuoteChar } from './quote.ts';
export { isJsonScalar, JsonNumber, JsonObject, type JsonValue } from './value.ts';
