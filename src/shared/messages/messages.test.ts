/*
 * Pins down which messages the validators take, in both directions between host and engine. Each
 * kind looked at has one small sample that passes, and the tests change that sample a field at a
 * time or merge a few changes into it. The samples must stay in three runs, page requests, then
 * host records, then engine messages, because the first test cuts the list at the first key of the
 * second and third runs. They must also leave out optional fields, since the second test expects a
 * failure for each field it takes away.
 */
import { expect, test } from 'vitest';
import { isValidEngineMessage } from './engine-outputs.ts';
import { isValidHostMessage } from './host-records.ts';
import { isValidRequest } from './page-requests.ts';

/**
 * The smallest image that passes: four base64 characters, the shortest length that is neither zero
 * nor off a multiple of 4, and sides of 1, the least allowed. Cases below spread it and spoil one
 * property, so a refusal can be put down to that property.
 */
const image = { mediaType: 'image/png', data: 'AAA=', width: 1, height: 1 };
/**
 * The code has to be an integer; a case below swaps in 0.5 and expects a refusal.
 */
const outcome = { kind: 'exited', code: 0 };
/**
 * `vision` is left out because it may be absent. The `host.account` cases spread this model and
 * vary `contextWindow` around its lower bound, which 0 misses and 0.5 clears.
 */
const accountModel = {
  id: 'm',
  baseUrl: 'https://m.example',
  protocol: 'openai',
  endpoint: '',
  contextWindow: null,
};
/**
 * Repeated to fill member lists on both sides of the upper limit: 15 pass and 16 do not.
 */
const peer = { clientKind: 'c', sessionId: 's' };
/**
 * `plan` and `approved` must differ, so changing either one alone turns this into a request that
 * is refused. The `path` of a group may be empty but not missing, which the last `workflow.create`
 * case checks.
 */
const project = {
  name: 'n',
  subdir: false,
  choice: { kind: 'group', path: '' },
  goal: '',
  plan: true,
  approved: false,
};
/**
 * Both nulls count as given. A case below sets `vision` to undefined instead and expects a
 * refusal, so null and missing stay two different things.
 */
const found = { id: 'm', contextWindow: null, vision: null };
/**
 * `found` is null here, which passes; the cases replace it with undefined, which does not, and
 * with a filled record, which does.
 */
const toAdd = { op: 'add', preset: '', baseUrl: '', key: null, id: 'm', found: null };
/**
 * All limits are null, so that a case can fill in one at a time. A `contextWindow` of
 * 1,000,000,000 is one above the largest count that passes, and a price of 999,999.5 is still
 * below its bound of a million.
 */
const toReplace = {
  op: 'replace',
  id: 'm',
  contextWindow: null,
  autoCompactTokens: null,
  vision: null,
  pricing: null,
};
/**
 * Carries its own `call`, which replaces the `inbox` of the sample when the two are merged. `kind`
 * is left out because it is optional; a case adds it.
 */
const bugReport = { call: 'bugReport', product: 'WINDOWS', title: '', body: '', images: [] };
/**
 * Incomplete on its own: `results` is added where the report is used, so that one case can put in
 * a good result and another a result with an empty finding.
 */
const report = {
  status: 'passed',
  project: '',
  folder: '',
  next: '',
  created: true,
  firstIssue: 1,
  preview: [],
};
/**
 * Holds one complete finding, so the nested check has something to look at; an empty list would
 * leave the rule for findings untried.
 */
const result = { validator: 'v', status: 'not_run', findings: [{ code: 'c', message: 'm' }] };

/**
 * Serves twice: as an entry of `queued`, and spread into `run.queue`, where `now` needs its three
 * fields. Its empty text is fine for `now`, but `add` asks for filled text.
 */
const waiting = { id: 'm', text: '', unasked: null };

/** One message of each kind looked at here, with nothing in it that may be absent. */
const samples = {
  'run.start': { runId: 'r', sessionId: null, cwd: '/w', prompt: 'p' },
  'run.queue': { runId: 'r', op: 'take' },
  'shell.run': { sessionId: 's', command: 'ls' },
  'history.add': { text: ' ' },
  'image.attach': { requestId: 'q', sessionId: null, cwd: '', path: 'a.png' },
  'session.create': { cwd: '/w', model: null, mode: null },
  'session.update': { sessionId: 's' },
  'persona.set': { sessionId: 's', name: null },
  'model.preconnect': { model: 'm' },
  'model.reach': { model: null },
  'model.warm': { sessionId: 's', model: null, mode: 'plan' },
  'remote.notice': { sessionId: 's', text: 't' },
  'task.cancel': { sessionId: 's', taskId: '0123abcd' },
  'loops.report': { sessionIds: [] },
  'loops.reopen': { sessionIds: [] },
  'settings.get': { cwd: null },
  'settings.set': { cwd: null, key: ['maxTurns'], value: null },
  'webSearch.setKey': { cwd: null, provider: 'brave', key: null },
  'permissions.edit': { sessionId: null, op: 'add', list: 'deny', rule: 'Read', scope: 'user' },
  'modelsTab.edit': { selected: null, edit: toAdd },
  'wrapper.refresh': { name: 'codex', selected: null },
  'dispatch.call': { requestId: 'q', call: 'inbox' },
  'workflow.create': { requestId: 'q', cwd: '/w', request: project },

  'host.hello': {
    protocol: 67,
    dataDir: '',
    home: '',
    appVersion: '',
    devModels: false,
    agentTerminal: true,
  },
  'host.account': {
    models: [accountModel],
    defaultModel: null,
    signedIn: false,
    server: null,
    serverName: null,
    apiUrl: null,
  },
  'host.installBase': { base: '' },
  'command.result': { id: 'c', raw: '', outcome, sandboxWarning: null },
  'image.reply': { id: 'i', image, error: null },

  'command.start': { id: 'c', sessionId: '', command: 'ls', cwd: '/w', timeoutMs: 600_000, sandbox: false },
  'token.request': { id: 't' },
  'secret.request': { id: 's', op: 'get', name: 'provider-x', value: null },
  'claude.login': { command: "& 'C:\\a b\\claude.exe' auth login" },
  'run.event': { runId: 'r', event: { kind: 'text' } },
  'session.continued': { from: 'a', to: null, cause: 'clear', error: null },
  'mode.recommendation': { sessionId: 's', current: 'plan', error: null, suggestion: null },
  'permissions.counts': { sessionId: null, session: null, all: null },
  'workflow.report': { requestId: 'q', error: null, report: { ...report, results: [result] } },
} satisfies { [type: string]: object };

/**
 * `satisfies` keeps the literal keys of the samples, so a case that names a kind without a sample
 * is a type error.
 */
type Kind = keyof typeof samples;
/**
 * Takes a message that passes in either direction. The tests that use it ask only whether the
 * fields are right; the test of the samples is the one that tells the directions apart.
 */
const accepts = (message: unknown) => isValidHostMessage(message) || isValidEngineMessage(message);

test('the samples pass, each in its own direction only', () => {
  // `Object.entries` keeps the order in which these string keys were written, so the lists
  // compared below come out in the order of the samples.
  const kinds = Object.entries(samples).map(([type, fields]) => ({ type, ...fields }));
  const firstOf = (check: (message: unknown) => boolean) => kinds.filter(check).map(message => message.type);
  const all = Object.keys(samples);
  // The two cuts. A sample put before `host.hello` is expected to be a page request, one from
  // there up to `command.start` a host record, and one after that an engine message.
  const [host, engine] = [all.indexOf('host.hello'), all.indexOf('command.start')];
  expect(firstOf(isValidRequest)).toEqual(all.slice(0, host));
  // Starts from 0 and not from `host`, because the host forwards page requests and its check has
  // to take those as well as its own records.
  expect(firstOf(isValidHostMessage)).toEqual(all.slice(0, engine));
  expect(firstOf(isValidEngineMessage)).toEqual(all.slice(engine));
});

// Tries each field of each sample with undefined, and with null where the sample has another
// value. For `history.add` that makes two refusals, for `settings.get` only one, as its `cwd` is
// null already. An optional field put into a sample would fail here, since the message still
// passes without it.
test('every field of a sample must be there, and may be null only where it is', () => {
  for (const [type, fields] of Object.entries(samples)) {
    for (const [key, value] of Object.entries(fields)) {
      expect(accepts({ type, ...fields, [key]: undefined }), `${type} without ${key}`).toBe(false);
      if (value !== null)
        expect(accepts({ type, ...fields, [key]: null }), `${type}, ${key} null`).toBe(false);
    }
  }
});

// Each row gives a kind, the changes to its sample and the verdict. Limits are tried at the last
// value that passes and the first that fails: for image data these are 6,990,508 and 6,990,512
// characters, as anything between is no multiple of 4 and would fail for that reason instead.
// `Array(2)` has holes, which must not count as prompts. `run.queue` with `text: 5` passes because
// `take` has no rule for that field.
test.each<[Kind, { [field: string]: unknown }, boolean]>([
  ['run.start', { sessionId: '0b9c5a52-3d5e-4a6f-9d3b-6f1f2a3b4c5d' }, true],
  ['run.start', { sessionId: 'a'.repeat(65) }, false],
  ['run.start', { sessionId: 'a.b' }, false],
  ['run.start', { model: '' }, true],
  ['run.start', { model: null }, false],
  ['run.start', { prompt: 'p'.repeat(1_000_000) }, true],
  ['run.start', { prompt: 'p'.repeat(1_000_001) }, false],
  ['run.start', { prompt: ' \n' }, false],
  ['run.start', { queued: Array(100).fill(waiting) }, true],
  ['run.start', { queued: Array(101).fill(waiting) }, false],
  ['run.start', { queued: Array(2) }, false],
  ['run.start', { images: [{ ...image, data: 'A'.repeat(6_990_508) }] }, true],
  ['run.start', { images: [{ ...image, data: 'A'.repeat(6_990_512) }] }, false],
  ['run.start', { images: [{ ...image, data: '' }] }, false],
  ['run.start', { images: [{ ...image, data: 'AAAAA' }] }, false],
  ['run.start', { images: [{ ...image, data: 'AA=A' }] }, false],
  ['run.start', { images: [{ ...image, data: 'A===' }] }, false],
  ['run.start', { images: [{ ...image, mediaType: 'image/bmp' }] }, false],
  ['run.start', { images: [{ ...image, mediaType: 'png' }] }, false],
  ['run.start', { images: [{ ...image, width: 0 }] }, false],
  ['run.start', { images: [{ ...image, height: 100_001 }] }, false],
  ['run.start', { images: Array(21).fill(image) }, false],
  ['run.queue', { text: 5 }, true],
  ['run.queue', { ...waiting, op: 'now' }, true],
  ['run.queue', { op: 'now' }, false],
  ['run.queue', { ...waiting, op: 'add', text: ' ' }, false],
  ['run.queue', { op: 'drop' }, false],
  ['image.attach', { path: 'a\0.png' }, false],
  ['session.update', { model: 'm'.repeat(255) }, true],
  ['session.update', { model: 'm'.repeat(256) }, false],
  ['session.update', { mode: null }, false],
  ['model.preconnect', { model: 'm'.repeat(256) }, true],
  ['remote.notice', { text: 't'.repeat(1_023) }, true],
  ['remote.notice', { text: 't'.repeat(1_024) }, false],
  ['task.cancel', { taskId: '0123ABCD' }, false],
  ['loops.report', { sessionIds: ['a', 'b c'] }, false],
  ['settings.get', { cwd: '' }, false],
  ['settings.set', { value: 0 }, false],
  ['settings.set', { key: 'maxTurns' }, false],
  ['webSearch.setKey', { key: ' ' }, false],
  ['permissions.edit', { scope: 'grant' }, false],
  ['permissions.edit', { scope: 'grant', op: 'remove' }, true],
  ['modelsTab.edit', { edit: { ...toAdd, found: undefined } }, false],
  ['modelsTab.edit', { edit: { ...toAdd, found } }, true],
  ['modelsTab.edit', { edit: { ...toAdd, found: { ...found, vision: undefined } } }, false],
  ['modelsTab.edit', { edit: toReplace }, true],
  ['modelsTab.edit', { edit: { ...toReplace, contextWindow: 1_000_000_000 } }, false],
  ['modelsTab.edit', { edit: { ...toReplace, pricing: { in: 0, out: 999_999.5 } } }, true],
  ['modelsTab.edit', { edit: { ...toReplace, pricing: { in: 0, out: Number.NaN } } }, false],
  ['modelsTab.edit', { edit: { op: 'toString' } }, false],
  ['wrapper.refresh', { name: 'Codex' }, false],
  ['dispatch.call', bugReport, true],
  [
    'dispatch.call',
    { ...bugReport, kind: 'improvement', images: [{ mimeType: 'image/webp', data: '' }] },
    true,
  ],
  ['dispatch.call', { ...bugReport, product: 'other' }, false],
  ['dispatch.call', { ...bugReport, images: [{ mimeType: 'image/gif', data: '' }] }, false],
  ['dispatch.call', { call: 'wgCreate', members: Array(15).fill(peer) }, true],
  ['dispatch.call', { call: 'wgCreate', members: Array(16).fill(peer) }, false],
  ['dispatch.call', { call: 'wgCreate', members: [] }, false],
  ['workflow.create', { request: { ...project, approved: true } }, false],
  ['workflow.create', { request: { ...project, plan: false } }, false],
  ['workflow.create', { request: { ...project, choice: { kind: 'personal' } } }, true],
  ['workflow.create', { request: { ...project, choice: { kind: 'group' } } }, false],

  ['host.hello', { protocol: 66 }, true],
  ['host.hello', { protocol: '67' }, false],
  ['host.installBase', { base: 'https://install.example/tools' }, true],
  ['host.installBase', { base: 'https://' }, false],
  ['host.installBase', { base: 'HTTPS://install.example' }, false],
  ['host.installBase', { base: 'https://a b' }, false],
  ['host.installBase', { base: `https://${'a'.repeat(2_040)}` }, false],
  ['host.account', { models: [{ ...accountModel, contextWindow: 0.5, vision: null }] }, true],
  ['host.account', { models: [{ ...accountModel, contextWindow: 0 }] }, false],
  ['host.account', { personalDispatch: null, defaultMcp: [{ name: '', url: '' }] }, true],
  ['host.account', { dispatchBugs: null }, false],
  ['command.result', { outcome: { kind: 'exited', code: 0.5 } }, false],
  ['command.result', { outcome: { kind: 'failedToStart' } }, false],
  ['image.reply', { image: null, error: 'broken' }, true],
  ['image.reply', { image: null }, false],
  ['image.reply', { error: 'broken' }, false],

  ['command.start', { timeoutMs: 600_001 }, false],
  ['command.start', { timeoutMs: 0 }, false],
  ['token.request', { renew: true }, true],
  ['token.request', { renew: false }, false],
  ['secret.request', { value: 'key' }, false],
  ['secret.request', { op: 'set' }, true],
  ['secret.request', { op: 'set', value: '' }, false],
  ['secret.request', { name: 'provider-' }, false],
  ['secret.request', { name: 'websearch-other' }, false],
  ['claude.login', { command: "& 'C:\\Users\\O''Brien\\Claude.EXE' AUTH login" }, true],
  ['claude.login', { command: "& 'C:\\x'; calc; '\\claude.exe' auth login" }, false],
  ['claude.login', { command: "& 'C:\\x’; calc; ‘\\claude.exe' auth login" }, false],
  ['claude.login', { command: "& 'C:\\x\x03\\claude.exe' auth login" }, false],
  ['claude.login', { command: "& 'C:\\claude.exe' auth login; calc" }, false],
  ['session.continued', { warning: null }, true],
  ['session.continued', { cause: 'fork' }, false],
  ['mode.recommendation', { suggestion: { mode: 'plan', reason: '' } }, true],
  ['mode.recommendation', { suggestion: { mode: 'auto', reason: '' } }, false],
  ['permissions.counts', { all: {} }, false],
  ['workflow.report', { report: { ...report, results: [{ ...result, findings: [{}] }] } }, false],
])('%s with %o: %s', (type, changes, accepted) => {
  // The changes come last and so win. The merge is shallow: a nested object is replaced whole,
  // which is why the rows spread `image`, `project` or `toAdd` themselves.
  expect(accepts({ type, ...samples[type], ...changes })).toBe(accepted);
});

// Values that are not messages at all: not a record, no `type`, a `type` that is no string, and
// two names that every plain object inherits and that must not be taken for rows of a table.
test.each([null, [], 'run.start', {}, { type: 5 }, { type: 'toString' }, { type: '__proto__' }])(
  'no message: %j',
  value => {
    // For `toString` both table lookups give null, and the page check turns the second null into
    // false, so the result is a plain false.
    expect(isValidHostMessage(value)).toBe(false);
    expect(isValidEngineMessage(value)).toBe(false);
  },
);
