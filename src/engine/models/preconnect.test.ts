/*
 * Checks which origin is connected to ahead of a call, and that a second try soon after opens
 * nothing.
 */
import { expect, test, vi } from 'vitest';
import { PreconnectGate, preconnect } from './preconnect.ts';
import type { ModelInfo } from './types.ts';

test.each([
  [{ baseUrl: ' https://a.com:8443/v1 ', protocol: 'openai' }, 'https://a.com:8443/'],
  [{ baseUrl: '', protocol: 'anthropic' }, 'https://api.anthropic.com/'],
  [{ baseUrl: '', protocol: 'openai' }, null],
  [{ baseUrl: 'file:///etc', protocol: 'openai' }, null],
  [{ baseUrl: 'https://a.com', protocol: 'openai', cli: 'x' }, null],
])('%j opens %s, once in a while', async (model, origin) => {
  // Each connection fails, so the test also shows that `preconnect` does not reject and that a
  // failed try still holds the gate.
  const fetchImpl = vi.fn(async () => {
    throw new Error('refused');
  });
  const gate = new PreconnectGate();
  for (let typed = 0; typed < 2; typed += 1)
    await preconnect(model as unknown as ModelInfo, gate, 'oru/1', fetchImpl);
  expect(fetchImpl.mock.calls.map(([address]: unknown[]) => address)).toEqual(origin ? [origin] : []);
  // Ninety seconds on, the gate opens again.
  if (origin) expect(gate.passes(origin, performance.now() + 90_000)).toBe(true);
});
