/*
 * Drives a TestEngine through page requests and checks the settings and hooks views that come
 * back. Each test writes its settings files to disk first, for the user, the folder or the
 * administrator, and then asks, so loading, merging and viewing are tested together.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { TestEngine } from '../../../testing/engine.ts';
import type { PageRequest } from '../../shared/messages/page-requests.ts';

let base: string;
let managedFile: string;
let engine: TestEngine;
// The engine is given the path of the managed file before that file exists; a test that needs a
// policy writes it afterwards.
beforeEach(async () => {
  base = mkdtempSync(join(tmpdir(), 'oru-views-'));
  managedFile = join(base, 'managed.json');
  engine = await TestEngine.start({ managedFile });
});
afterEach(async () => {
  // The engine is closed before its managed file's directory is removed from under it.
  await engine.close();
  rmSync(base, { recursive: true, force: true });
});

/**
 * A string is written as it stands, which lets a test store text that is no valid settings object;
 * anything else is written as JSON.
 */
function write(file: string, settings: object | string) {
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, typeof settings === 'string' ? settings : JSON.stringify(settings));
}
const localFile = () => join(engine.folder, '.oru', 'config.local.json');

/**
 * A settings.set request is answered with a settings.view, so one call shows both whether saving
 * worked and what holds afterwards.
 */
function set(key: string[], value: unknown) {
  const request: PageRequest<'settings.set'> = { type: 'settings.set', cwd: engine.folder, key, value };
  return engine.ask(request, 'settings.view');
}

test('a setting is written for the user, and the view tells which file decides', async () => {
  // The local file says plan while acceptEdits is saved for the user. In the folder the row must
  // therefore still show plan from the local layer.
  write(localFile(), { permissionMode: 'plan' });
  engine.agree();
  write(managedFile, { bypassPermissionsAccepted: true });
  const answer = await set(['permissionMode'], 'acceptEdits');
  expect(answer).toMatchObject({
    error: null,
    view: {
      files: [
        { layer: 'user', exists: true },
        { layer: 'project', exists: false },
        { layer: 'local', exists: true },
        { layer: 'managed', exists: true },
      ],
    },
  });
  const rows = answer.view.rows as unknown[];
  expect(rows).toContainEqual({ key: ['permissionMode'], value: 'plan', layer: 'local' });
  // Only the user can have said that.
  expect(rows).toContainEqual({ key: ['bypassPermissionsAccepted'], layer: null });
  // With no folder the local file plays no part, so the value just saved for the user comes
  // through.
  const everywhere = await engine.ask({ type: 'settings.get', cwd: null }, 'settings.view');
  expect(everywhere.view.rows).toContainEqual({
    key: ['permissionMode'],
    value: 'acceptEdits',
    layer: 'user',
  });
});

// The first text is not JSON at all; the second is valid JSON, but an array instead of an object.
// Saving has to fail for both and still bring a view.
test.each(['{ broken', '["broken"]'])('who has %s, or a strange folder, has an answer', async text => {
  write(join(engine.dataDir, 'settings.json'), text);
  const { view, error } = await set(['permissionMode'], 'plan');
  expect(error).toMatch(/^설정을 저장하지 못했습니다: /);
  // As a new session has it.
  expect(view.rows).toContainEqual({ key: ['permissionMode'], value: 'default', layer: null });
  // The page shows the broken file itself; the layered read's own problem stays.
  expect(await engine.ask({ type: 'models.list' }, 'models.rows')).toMatchObject({
    settingsUnreadable: 'data\\settings.json',
    errors: [expect.stringContaining('JSON 객체가 아니라')],
  });

  // A single folder name of 4,000 characters is longer than common file systems allow, yet the
  // view must come without an error.
  const cwd = `/${'x'.repeat(4_000)}`;
  expect(await engine.ask({ type: 'settings.get', cwd }, 'settings.view')).toMatchObject({ error: null });
});

test.each([
  [{}, ['managed', 'user']],
  [{ allowManagedHooksOnly: true }, ['managed']],
])('with %j from the administrator, the hooks are %j', async (policy, commands) => {
  // The user's command is written to both the user file and the local file, yet the first case
  // expects it once, after the managed one. With allowManagedHooksOnly set, only the managed
  // command remains.
  const hooks = (...names: string[]) => ({ hooks: { Stop: names.map(command => ({ command })) } });
  write(managedFile, { ...hooks('managed'), ...policy });
  write(join(engine.dataDir, 'settings.json'), hooks('user'));
  write(localFile(), hooks('user'));
  engine.agree();
  const { view } = await engine.ask({ type: 'hooks.get', cwd: engine.folder }, 'hooks.view');
  expect(view).toEqual({
    folder: engine.folder,
    events: [{ event: 'Stop', hooks: commands.map(command => ({ matcher: '', command })) }],
    error: null,
    problems: [],
    managedOnly: commands.length === 1,
    shell: '/bin/bash',
  });
});
