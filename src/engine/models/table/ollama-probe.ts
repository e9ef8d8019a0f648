/*
 * Asks an Ollama server about one model: how large its context window is and whether it takes
 * images, and can have the server load it. The requests share one helper that turns a refusal, a
 * timeout, an error status or an unreadable answer into null, so callers see "unknown" instead of
 * an exception. The window is taken from the running model first, then from its parameters, and
 * from the model's own length only for cloud models.
 */
import { isRecord, type PlainRecord } from '../../../shared/checks.ts';
import { parseRecord } from '../../../shared/loose-json.ts';
import { bearer, isCount, recordsOf } from '../protocols/model-lists.ts';
import type { WindowSource } from '../types.ts';
import { withoutEndSlash } from './model-row.ts';

export type DetectedWindow = { size: number; source: WindowSource };

/**
 * Both limits are in milliseconds: ten seconds for a question, five minutes for loading a model.
 */
const timeLimit = 10_000;
const loadLimit = 300_000;

/** The context size that an Ollama server gives a model, or null. Never fails. */
export async function probeOllamaContext(
  address: string,
  model: string,
  key: string | null,
  fetchImpl: typeof fetch,
): Promise<DetectedWindow | null> {
  const loaded = await ask(fetchImpl, address, '/api/ps', key);
  const wanted = normalizeOllamaName(model);
  // Both sides are normalized, so the model `M` matches a running `m:latest`.
  const isWanted = (name: unknown) => typeof name === 'string' && normalizeOllamaName(name) === wanted;
  const running = recordsOf(loaded?.models).find(
    entry => (isWanted(entry.name) || isWanted(entry.model)) && isCount(entry.context_length),
  );
  if (running) return { size: Math.trunc(Number(running.context_length)), source: 'ollamaLoaded' };

  // A failed first request does not end the search, since it looks the same as a model that is not
  // running.
  const details = await ask(fetchImpl, address, '/api/show', key, { model });
  if (!details) return null;
  const set = sizeInModelfile(details.parameters);
  if (set !== null) return { size: set, source: 'ollamaModelfile' };
  // A local model's own length says what it could do, not what the server has memory for.
  const length = /[:-]cloud$/i.test(model) ? cloudLength(details.model_info) : null;
  return length === null ? null : { size: length, source: 'ollamaCloud' };
}

/** Has the server load a model with the window that it gives it by itself. Never fails. */
export async function loadOllamaModel(
  address: string,
  model: string,
  key: string | null,
  fetchImpl: typeof fetch,
  signal: AbortSignal,
): Promise<void> {
  // Whichever comes first ends the request, the caller's signal or the limit. Passing this signal
  // replaces the ten seconds that `ask` would otherwise apply.
  const limit = AbortSignal.any([signal, AbortSignal.timeout(loadLimit)]);
  // The result is dropped, so the caller cannot tell from this promise whether the model was
  // loaded.
  await ask(fetchImpl, address, '/api/generate', key, { model, stream: false }, limit);
}

/** Whether the model takes images; null when the server does not say. Never fails. */
export async function probeOllamaVision(
  address: string,
  model: string,
  key: string | null,
  fetchImpl: typeof fetch,
): Promise<boolean | null> {
  const details = await ask(fetchImpl, address, '/api/show', key, { model });
  // A missing list gives null and not false, which keeps "not told" apart from "no images".
  return Array.isArray(details?.capabilities) ? details.capabilities.includes('vision') : null;
}

function normalizeOllamaName(name: string): string {
  // Lowering the case first lets `:LATEST` go too. Other tags stay, because they name different
  // models.
  return name.toLowerCase().replace(/:latest$/, '');
}

async function ask(
  fetchImpl: typeof fetch,
  address: string,
  path: string,
  key: string | null,
  body?: PlainRecord,
  signal = AbortSignal.timeout(timeLimit),
): Promise<PlainRecord | null> {
  // A body makes the request a POST; without one it is a GET.
  const request = body
    ? {
        method: 'POST',
        headers: { 'content-type': 'application/json', ...bearer(key) },
        body: JSON.stringify(body),
      }
    : { headers: bearer(key) };
  try {
    const response = await fetchImpl(withoutEndSlash(address) + path, {
      ...request,
      signal,
    });
    if (response.ok) return parseRecord(await response.text());
    // The unread body is cancelled to free the connection. Nobody awaits that, so its rejection is
    // swallowed here to keep it from being unhandled.
    response.body?.cancel().catch(() => {});
    return null;
  } catch {
    return null;
  }
}

function sizeInModelfile(parameters: unknown): number | null {
  if (typeof parameters !== 'string') return null;
  for (const line of parameters.split('\n')) {
    const [name, value = ''] = line.trim().split(/\s+/);
    // A line like `num_ctx   12` gives 12. With `num_ctx 0` the search goes on to the later lines.
    if (name === 'num_ctx' && /^\d+$/.test(value) && Number(value) > 0) return Number(value);
  }
  return null;
}

function cloudLength(info: unknown): number | null {
  if (!isRecord(info)) return null;
  // Sorting makes the choice independent of the order the server sends: with `b.context_length` 8
  // and `a.context_length` 9 the result is 9.
  const name = Object.keys(info)
    .sort()
    .find(key => key.endsWith('.context_length') && isCount(info[key]));
  return name === undefined ? null : Math.trunc(Number(info[name]));
}
