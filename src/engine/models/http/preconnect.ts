import { lacksConnection } from '../failures.ts';
import { protocolOf } from '../protocols/protocols.ts';
import type { ModelInfo } from '../types.ts';
import { modelFetch } from './transport.ts';

const restMs = 90_000;
const limitMs = 10_000;
const reachMs = 8_000;
/** Said in front of a server that is not there, or still begins. */
const notThereYet = [502, 503, 504];

/** Lets one warm-up for each server through in a while. */
export class PreconnectGate {
  private readonly last = new Map<string, number>();

  passes(origin: string, now: number): boolean {
    const last = this.last.get(origin);
    if (last !== undefined && now - last < restMs) return false;
    this.last.set(origin, now);
    return true;
  }
}

/** The server a model lies on; null for one that is reached in another way. */
function preconnectOrigin(model: ModelInfo): string | null {
  if (model.cli || model.wrapper) return null;
  const address = model.baseUrl.trim() || protocolOf(model).usualAddress || '';
  const url = URL.canParse(address) ? new URL(address) : null;
  return url && /^https?:$/.test(url.protocol) && url.host !== '' ? `${url.protocol}//${url.host}/` : null;
}

/** Whether the server of a model answers, whatever it says. What runs on this computer is always there. */
export async function reaches(
  model: ModelInfo,
  userAgent: string,
  fetchImpl: typeof fetch = modelFetch,
): Promise<boolean> {
  const origin = preconnectOrigin(model);
  if (!origin) return true;
  try {
    const signal = AbortSignal.timeout(reachMs);
    const headers = { 'user-agent': userAgent };
    const response = await fetchImpl(origin, { method: 'HEAD', headers, signal });
    response.body?.cancel().catch(() => {});
    return !notThereYet.includes(response.status) && (await canHaveKey(model));
  } catch {
    return false;
  }
}

/** False while the server that has its key is out of reach. */
const canHaveKey = async ({ getKey }: ModelInfo) => !(await getKey?.().then(() => false, lacksConnection));

/** Opens the connection while the user still types, so that the first answer comes sooner. */
export async function preconnect(
  model: ModelInfo,
  gate: PreconnectGate,
  userAgent: string,
  fetchImpl: typeof fetch = modelFetch,
): Promise<void> {
  const origin = preconnectOrigin(model);
  if (!origin || !gate.passes(origin, performance.now())) return;
  try {
    const signal = AbortSignal.timeout(limitMs);
    const headers = { 'user-agent': userAgent };
    const response = await fetchImpl(origin, { method: 'HEAD', headers, signal });
    await response.body?.cancel();
  } catch {
    // The call itself will tell what is wrong.
  }
}
