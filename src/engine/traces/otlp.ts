/**
 * Encodes trace spans as OTLP request bodies in JSON. Each span is converted on its own and
 * measured, then gathered into batches limited by count and by bytes. The batches come from a
 * generator, so a body is built only when the caller asks for the next one.
 */
export type AttributeValue = string | number | boolean | string[];
export type Attributes = { [name: string]: AttributeValue };

export type TraceSpan = {
  traceId: string;
  spanId: string;
  parentSpanId?: string;
  name: string;
  /** Milliseconds since the epoch. */
  start: number;
  end: number;
  attributes: Attributes;
  isError: boolean;
};

const mostSpans = 200;
const mostBytes = 900_000;

function otlpValue(value: AttributeValue): object {
  if (typeof value === 'boolean') return { boolValue: value };
  if (Array.isArray(value)) return { arrayValue: { values: value.map(each => ({ stringValue: each })) } };
  if (typeof value === 'string') return { stringValue: value };
  // Integers travel as strings, as JSON has no exact 64-bit numbers: 3 gives intValue "3", 0.5
  // gives doubleValue 0.5.
  return Number.isInteger(value) ? { intValue: String(value) } : { doubleValue: value };
}

/** As text: nanoseconds since the epoch are more than a number can hold. */
const nanoseconds = (milliseconds: number) =>
  `${Math.max(0, Math.round(milliseconds))}000000`.replace(/^0+(?=\d)/, '');

function otlpSpan(span: TraceSpan): object {
  // Sorted, so that equal attributes give the same body in whatever order they were set.
  const names = Object.keys(span.attributes).sort();
  return {
    traceId: span.traceId,
    spanId: span.spanId,
    name: span.name,
    kind: 1,
    startTimeUnixNano: nanoseconds(span.start),
    endTimeUnixNano: nanoseconds(span.end),
    attributes: names.map(key => ({ key, value: otlpValue(span.attributes[key]!) })),
    status: { code: span.isError ? 2 : 1 },
    ...(span.parentSpanId ? { parentSpanId: span.parentSpanId } : {}),
  };
}

/** The request bodies that carry the spans, none larger than a collector takes unless one span alone is. */
export function* otlpBatches(spans: TraceSpan[], service: string, version: string): Generator<string> {
  const attributes = [
    { key: 'service.name', value: { stringValue: service } },
    { key: 'service.version', value: { stringValue: version } },
  ];
  const scope = { name: service, version };
  const body = (batch: object[]) =>
    JSON.stringify({ resourceSpans: [{ resource: { attributes }, scopeSpans: [{ scope, spans: batch }] }] });
  let batch: object[] = [];
  let size = 0;
  for (const span of spans) {
    const encoded = otlpSpan(span);
    // Counted in bytes, not characters, as text outside ASCII takes more than one byte each. The
    // envelope and the commas between spans are not counted.
    const bytes = Buffer.byteLength(JSON.stringify(encoded));
    // A batch is sent off before the span that would overfill it is added. 500 small spans give
    // 200, 200 and 100. The check for an empty batch lets one oversized span travel alone and
    // prevents a body without spans.
    if (batch.length > 0 && (batch.length >= mostSpans || size + bytes > mostBytes)) {
      yield body(batch);
      batch = [];
      size = 0;
    }
    batch.push(encoded);
    size += bytes;
  }
  // Sends what is left over; without any spans there is no body at all.
  if (batch.length > 0) yield body(batch);
}
