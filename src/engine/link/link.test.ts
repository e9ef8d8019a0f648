/*
 * Plays the host for the command proxy and the service requests: it collects what they send and
 * hands back results by id, out of order. The command test goes through start, abort and result,
 * and shows that an abort alone settles nothing already started. The service tests cover replies
 * of each kind and a request that runs out of time.
 */
import { expect, test, vi } from 'vitest';
import { type EngineOutput, isValidEngineMessage } from '../../shared/messages/engine-outputs.ts';
import { ServiceRequests } from './service-requests.ts';
import { TerminalCommandProxy } from './terminal-proxy.ts';

const cwd = '/projects';
const order = { command: 'ls', cwd, timeoutMs: 1_000, sessionId: 's1', sandbox: true, userShell: true };

test('a command runs in the host until its result comes, whatever else happens', async () => {
  const sent: EngineOutput[] = [];
  const proxy = new TerminalCommandProxy(output => sent.push(output));
  const stop = new AbortController();
  const { signal } = stop;
  // The longest command that is still sent; one more character, as in `tooLong`, fails before
  // anything goes to the host.
  const longest = 'x'.repeat(30_000);
  const first = proxy.run({ ...order, signal, command: longest });
  // What is left of a time limit may be nothing.
  const second = proxy.run({ ...order, signal, timeoutMs: 0 });
  const tooLong = await proxy.run({ ...order, signal, command: `${longest}x` });
  expect(tooLong.outcome.kind).toBe('failedToStart');
  stop.abort();
  // The signal is aborted already, so this run returns at once and uses up no id: the list below
  // has no cmd3.
  expect((await proxy.run({ ...order, signal })).outcome).toEqual({ kind: 'cancelled' });
  expect(sent.every(isValidEngineMessage)).toBe(true);
  expect(sent[0]).toMatchObject({ ...order, command: longest });
  expect(sent.map(output => [output.type, (output as { id: string }).id])).toEqual([
    ['command.start', 'cmd1'],
    ['command.start', 'cmd2'],
    ['command.stop', 'cmd1'],
    ['command.stop', 'cmd2'],
  ]);
  // Any warning text makes `sandboxed` false, although the order asked for a sandbox. The result
  // of cmd1 has none, so there it stays true.
  proxy.result('cmd2', '', { kind: 'cancelled' }, 'no job');
  expect(await second).toMatchObject({ sandboxed: false, sandboxWarning: 'no job' });
  proxy.result('cmd1', '\x1b[2mdone\x1b[0m\r\n', { kind: 'exited', code: 0 });
  expect(await first).toMatchObject({ output: 'done\n', sandboxed: true });
});

test('each answer of the host reaches the request that waits for it', async () => {
  const sent: string[] = [];
  const requests = new ServiceRequests(output => sent.push((output as { id: string }).id));
  const { services } = requests;
  // Each call posts its request before its first await, so all five ids are there when `sent` is
  // checked.
  const settled = Promise.allSettled([
    services.secrets.get('websearch-brave'),
    services.requestKey('https://models.example', null),
    services.trashSession('s1'),
    services.prepareImage(new Uint8Array(3), false),
    services.requestToken(),
  ]);
  expect(sent).toEqual(['sec1', 'key2', 'trash3', 'img4', 'key5']);
  requests.answer({ type: 'key.reply', id: 'key5', key: 'token', error: null });
  requests.answer({ type: 'image.reply', id: 'img4', image: null, error: null });
  // An empty error is a failure here, while in the secret reply below it counts as none.
  requests.answer({ type: 'trash.reply', id: 'trash3', error: '' });
  requests.answer({ type: 'key.reply', id: 'key2', key: '', error: null });
  requests.answer({ type: 'secret.reply', id: 'sec1', value: 'value', error: '' });
  const outcomes = (await settled).map(end => (end.status === 'fulfilled' ? end.value : end.reason));
  expect(outcomes).toEqual([
    'value',
    new Error('no key'),
    new Error(''),
    expect.objectContaining({ problem: 'broken' }),
    'token',
  ]);
});

test('a request that nobody answers fails after its time', async () => {
  vi.useFakeTimers();
  const requests = new ServiceRequests(() => {});
  // The expectation is attached before the clock moves, so the rejection finds a handler.
  const waiting = expect(requests.services.secrets.get('websearch-brave')).rejects.toThrow(
    'no answer from Credential Manager',
  );
  await vi.advanceTimersByTimeAsync(30_000);
  await waiting;
  // Its entry went with the timeout, so this must pass without a throw.
  requests.answer({ type: 'secret.reply', id: 'sec1', value: 'late', error: null });
  vi.useRealTimers();
});
