/*
 * Fetches the models a provider offers, page by page, and explains in the user's terms why that
 * failed. Address and headers are checked before the first request. Path, key headers, query and
 * the reader of the answer come from the entry of the protocol, so the loop itself is the same for
 * all protocols. Failed connections, error statuses and answers that are no list become a
 * `ProbeError`, whose `unauthorized` flag tells a refused key from the rest.
 */
import { parseRecord } from '../../../shared/loose-json.ts';
import type { ModelProtocol } from '../../../shared/messages/fields.ts';
import type { ProbedModel } from '../../../shared/messages/views.ts';
import { barringStatuses, isWebPage, untrustedText, webPageText } from '../errors.ts';
import { classifyModelError } from '../failures.ts';
import { isName } from '../protocols/model-lists.ts';
import { protocols } from '../protocols/protocols.ts';
import { isHttpAddress, withoutEndSlash } from './model-row.ts';

/** Why an address gave no list of models. */
class ProbeError extends Error {
  override readonly name = 'ProbeError';
  /** The server wants another key. */
  readonly unauthorized: boolean;

  constructor(message: string, unauthorized = false) {
    super(message);
    this.unauthorized = unauthorized;
  }
}

/**
 * Bounds a server that keeps announcing more. What lies beyond the last page is left out without
 * an error.
 */
const mostPages = 20;

/** Asks a provider for its models; `fetchImpl` must not carry the key to another server on a redirect. */
export async function probeModelList(
  protocol: ModelProtocol,
  address: string,
  key: string | null,
  fetchImpl: typeof fetch,
  timeLimit = 30_000,
): Promise<ProbedModel[]> {
  const base = withoutEndSlash(address);
  if (!isHttpAddress(base)) {
    throw new ProbeError(
      'base_url은 http:// 또는 https://로 시작해야 합니다 (base_url must start with http:// or https://)',
    );
  }
  if (!URL.canParse(base)) throw new ProbeError(`base_url이 주소가 아닙니다 (bad base_url: ${base})`);
  const { path, keyHeaders, models, query = {} } = protocols[protocol].list;
  const url = new URL(base + path);
  for (const [name, value] of Object.entries(query)) url.searchParams.set(name, value);

  const headers = { accept: 'application/json', ...keyHeaders(key) };
  // Left to `fetch`, an unsendable key would reject like a broken connection, and `failed` would
  // blame the address.
  if (!canBeSent(headers)) throw new ProbeError(unsendableKeyText);
  // Every branch throws, so after `.catch(failed)` the code goes on only with a real response or
  // text.
  const failed = (error: Error) => {
    const { name, message, cause } = error;
    if (name === 'TimeoutError') throw new ProbeError(`${url.host} 서버가 제때 답하지 않았습니다`);
    const why = cause instanceof Error ? cause.message : message;
    if (classifyModelError(error) === 'certificate') {
      throw new ProbeError(`${untrustedText} (${url.host}: ${why})`);
    }
    throw new ProbeError(
      `${url.host} 서버에 연결하지 못했습니다. 주소가 맞는지, 서버가 켜져 있는지 확인하세요 (${why})`,
    );
  };
  // One signal serves all pages and the reading of their bodies, so the limit is for the whole
  // probe and not for each request.
  const signal = AbortSignal.timeout(timeLimit);
  const found: ProbedModel[] = [];
  for (let page = 1; ; page += 1) {
    const response = await fetchImpl(url, { headers, signal }).catch(failed);
    const { ok, status } = response;
    if (!ok) {
      // Its text may never end, and is not wanted.
      response.body?.cancel().catch(() => {});
      // This has to come before the check for 401 and 403, or a filter's HTML page with status 403
      // would be reported as a wrong key.
      if (isWebPage(response) && barringStatuses.includes(status)) {
        throw new ProbeError(`${webPageText} (${url.host} answered HTTP ${status})`);
      }
      const unauthorized = status === 401 || status === 403;
      const why = unauthorized
        ? '서버가 키를 받지 않았습니다. 키를 확인하세요'
        : '서버가 모델 목록을 주지 않았습니다. 주소를 확인하세요';
      throw new ProbeError(`${url.host} ${why} (${url.host} answered HTTP ${status})`, unauthorized);
    }
    // The connection can still break or time out while the body is read, so this step needs the
    // same handler as the request.
    const list = parseRecord(await response.text().catch(failed));
    if (!list) {
      throw new ProbeError(
        `${url.host} 서버가 보낸 것은 모델 목록이 아닙니다. 주소를 확인하세요 (${url.host}: not a model list)`,
      );
    }
    found.push(...models(list));
    // Without a usable `last_id` the next request would fetch the same page again, so the list
    // ends there even if more is announced.
    if (list.has_more !== true || !isName(list.last_id) || page === mostPages) return found;
    // `set` replaces the mark of the page before, so only one `after_id` is sent.
    url.searchParams.set('after_id', list.last_id);
  }
}

export const unsendableKeyText = '키에 한글처럼 보낼 수 없는 글자가 있습니다. 키만 다시 복사해 넣으세요';

export function canBeSent(headers: { [name: string]: string }): boolean {
  try {
    // The constructor throws for characters a header cannot hold, Korean letters among them. The
    // object itself is not used.
    new Headers(headers);
    return true;
  } catch {
    return false;
  }
}
