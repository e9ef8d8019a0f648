/*
 * Checks, with a fetch that answers by itself, that what modelAsker makes puts the user agent of
 * the application on its calls and hands on the text as it comes.
 */
import { expect, test } from 'vitest';
import { modelAsker } from './ask.ts';

test('whoever asks a model does so as this application, and hears the answer as it comes', async () => {
  const agents: (string | null)[] = [];
  const modelFetch: typeof fetch = async (_input, init) => {
    agents.push(new Headers(init?.headers).get('user-agent'));
    return new Response('{"message":{"content":"네"},"done":true}');
  };
  const ask = modelAsker({ appVersion: '1.2.3', modelFetch });
  const model = { id: 'm', baseUrl: 'http://host', protocol: 'ollama', key: null, own: true } as const;
  const shown: string[] = [];
  const request = { system: '', messages: [] };
  expect(await ask(model, request, { onText: piece => shown.push(piece) })).toMatchObject({ complete: true });
  // Without options the user agent must still be there, and nobody is told of the text.
  await ask(model, request);
  expect({ agents, shown }).toEqual({ agents: Array(2).fill('oru-windows/1.2.3'), shown: ['네'] });
});
