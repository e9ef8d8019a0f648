/*
 * Walks one account through device login, a fault told from outside, a restart and a token
 * renewal, speaking to the service over HTTP as an application would. The services share one
 * folder, which is what carries ports and grants from the first to the second.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { type AccountService, clientId, startAccountService } from './server.ts';

/**
 * With URLSearchParams as body, fetch sets the form content type by itself.
 */
const form = (fields: { [name: string]: string }) => ({ method: 'POST', body: new URLSearchParams(fields) });

test('what it has issued holds after a restart, and beside another copy it takes another port', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'account-service-'));
  const running: AccountService[] = [];
  const start = async () => {
    // An interval of 0 lets the test poll again at once without being told to slow down.
    const service = await startAccountService({ models: 'http://127.0.0.1:1', folder, interval: 0 });
    running.push(service);
    return service;
  };
  onTestFinished(async () => {
    // Services have to be closed before the folder they write to is removed.
    await Promise.all(running.map(service => service.close()));
    rmSync(folder, { recursive: true });
  });
  const ask = async (service: AccountService, fields: { [name: string]: string }) =>
    (await fetch(`${service.address('personal')}/token`, form({ client_id: clientId, ...fields }))).json();

  const first = await start();
  const device = await fetch(`${first.address('personal')}/device`, form({ client_id: clientId }));
  const { device_code, user_code, verification_uri } = await device.json();
  const poll = { grant_type: 'urn:ietf:params:oauth:grant-type:device_code', device_code };
  expect(await ask(first, poll)).toEqual({ error: 'authorization_pending' });
  const faults = JSON.stringify([{ status: 503, body: { error: 'told_so' } }]);
  await fetch(`${first.url}/next/token`, { method: 'POST', body: faults });
  // The fault takes the place of one answer only, so the login is still there to be approved.
  expect(await ask(first, poll)).toEqual({ error: 'told_so' });
  await fetch(verification_uri, form({ user_code, decision: 'approve' }));
  const { refresh_token } = await ask(first, poll);
  // Frees the port, which the second start is to take again.
  await first.close();

  const second = await start();
  expect(second.url).toBe(first.url);
  const renewal = { grant_type: 'refresh_token', refresh_token };
  const { access_token } = await ask(second, renewal);
  const traces = async (token: string) => {
    const sent = { method: 'POST', headers: { authorization: `Bearer ${token}` }, body: '{}' };
    return (await fetch(`${second.address('personal')}/api/cli/otel/v1/traces`, sent)).status;
  };
  expect([await traces(access_token), await traces('other')]).toEqual([200, 401]);
  // The renewal above replaced this refresh token, so using it twice fails.
  expect(await ask(second, renewal)).toEqual({ error: 'invalid_grant' });
  // The second service still runs and holds the kept port.
  expect((await start()).url).not.toBe(first.url);
});
