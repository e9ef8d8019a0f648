/*
 * Checks what the settings parsers make of good and bad values, mostly from tables of cases.
 * `parseEngineSettings` does not throw on these: a bad value gives way to its default, and a
 * broken `hooks` or `lsp` block leaves its message in an error field. The hooks and language
 * server parsers, called directly, throw that kind of message themselves.
 */
import { expect, test } from 'vitest';
import type { Settings } from '../../node/settings/guarded-settings.ts';
import { parseHooksConfig } from '../hooks/config.ts';
import { parseLspSettings } from '../lsp/settings.ts';
import type { EngineSettings } from './engine-settings.ts';
import { engineSettingsDefaults, parseEngineSettings } from './parse-settings.ts';

test.each<[unknown, { [name in keyof EngineSettings]?: unknown }]>([
  [[], {}],
  [{ model: 5, maxTurns: 0, permissions: 'x', thinking: [], goal: 1, ui: null, auto_permission: 'x' }, {}],
  [{ permissionMode: 'bypassPermissions' }, {}],
  [{ permissionMode: ' Plan_Mode' }, { permissionMode: 'plan' }],
  [{ permissionMode: 'edits mode' }, { permissionMode: 'acceptEdits' }],
  [{ autoCompact: { threshold: 1.5, tokens: 0 } }, {}],
  [
    { autoCompact: { enabled: false, threshold: 1, tokens: 9 } },
    { autoCompact: { enabled: false, threshold: 1, tokens: 9 } },
  ],
  [
    { auto_permission: { model: ' m ' }, maxTurns: 3 },
    { classifierModel: 'm', maxTurns: 3 },
  ],
  [{ thinking: { effort: 'most' } }, {}],
  [{ thinking: { enabled: false, effort: 'high' } }, { reasoning: { off: true, effort: 'high' } }],
  [
    { permissions: { allow: ['Read', 1], disableBypassPermissionsMode: 'disable' } },
    { permissions: { allow: ['Read'], ask: [], deny: [] }, bypassDisabled: true },
  ],
  [{ permissions: { disableBypassPermissionsMode: 'true' } }, {}],
  [
    { permissions: { allow: 'Read', ask: '없음', deny: 'Read(.env)' } },
    { permissions: { allow: [], ask: [], deny: ['Read(.env)'] } },
  ],
  [
    { ui: { awaySummary: false, promptSuggestion: 0 }, auto_memory: { enabled: false } },
    { awaySummary: false, autoMemory: false },
  ],
  [
    { goal: { tokenBudget: -1, turnBudget: 2.5, verifierModel: '', checkpointTimeoutSeconds: 901 } },
    { goal: { ...engineSettingsDefaults().goal, tokenBudget: -1, turnBudget: 2 } },
  ],
  [
    { hooks: { Stop: [{ command: 'x', matcher: '(' }], PreCompact: [] } },
    { hooks: { Stop: [{ command: 'x', matcher: '(' }] } },
  ],
  [{ hooks: 5 }, { hooksError: 'hooks: "hooks" must be an object keyed by event name' }],
  [
    { lsp: 5, web_search: 5 },
    { lsp: 5, lspError: 'lsp: "lsp" must be an object keyed by language id', webSearch: 5 },
  ],
])('settings %j', (value, changed) => {
  // The spread is shallow: a row that changes part of `goal` has to give the whole object, which
  // is why that one spreads the default goal first.
  expect(parseEngineSettings(value as Settings)).toEqual({ ...engineSettingsDefaults(), ...changed });
});

// The first row has two faults, and the unknown event is the one reported. The matcher `(` fails
// here under `PreToolUse`, though the table above accepts it under `Stop`.
test.each([
  [{ Stop: 1, Go: [] }, 'hooks: unknown event "Go" (want one of PreToolUse, '],
  [{ Stop: {} }, 'hooks: hooks.Stop must be a list of hook objects'],
  [{ Stop: [{ command: 'x' }, 1] }, 'hooks: hooks.Stop[1] must be an object'],
  [{ Stop: [{ command: '' }] }, /^hooks: hooks\.Stop\[0\] has no command$/],
  [{ Stop: [{ hooks: [] }] }, 'write each hook as {"matcher": "PowerShell", "command": "..."}'],
  [{ PreToolUse: [{ command: 'x', matcher: '(' }] }, 'hooks: hooks.PreToolUse[0] matcher: Invalid regular'],
])('hooks %j fail', (value, problem) => {
  // A string needs to be only part of the message; the anchored pattern fixes all of it.
  expect(() => parseHooksConfig(value)).toThrow(problem);
});

// A list names the languages left, a string the error. Without settings the six presets hold;
// `null` or `enabled: false` takes one out, so the third row keeps four. `zig` has no preset and
// must bring its own extensions and command.
test.each<[unknown, string[] | string]>([
  [undefined, ['go', 'typescript', 'python', 'rust', 'cpp', 'java']],
  [false, []],
  [{ go: null, rust: { enabled: false }, cpp: {} }, ['typescript', 'python', 'cpp', 'java']],
  [{ zig: { command: 'zls' } }, 'lsp: lsp.zig: "extensions" is required (no built-in preset'],
  [{ zig: { extensions: ['zig'] } }, 'lsp: lsp.zig: "command" is required'],
  [{ '': {} }, 'lsp: empty language id'],
  [{ go: 1 }, 'lsp: lsp.go must be an object'],
  [{ go: { args: 'x' } }, 'lsp: lsp.go.args: must be a list of strings'],
  [{ go: { env: [] } }, 'lsp: lsp.go.env: must be an object of string values'],
  [{ go: { env: { A: 1 } } }, 'lsp: lsp.go.env: env.A must be a string'],
  [{ go: { startupTimeoutMs: 0 } }, 'lsp: lsp.go.startupTimeoutMs must be positive'],
])('language servers %j', (value, expected) => {
  // A `Map` keeps the order of insertion, so the order of the languages is checked too.
  if (typeof expected === 'string') expect(() => parseLspSettings(value)).toThrow(expected);
  else expect([...parseLspSettings(value).keys()]).toEqual(expected);
});

test('a language server of the user', () => {
  const settings = {
    zig: { command: 'zls', extensions: ['ZIG', '.zon'], env: { A: 'b' } },
    go: { args: ['-v'] },
  };
  const servers = parseLspSettings(settings);
  // `ZIG` gains its dot and lower case, `.zon` stays as it is, and what was not given is filled
  // in.
  expect(servers.get('zig')).toEqual({
    language: 'zig',
    command: 'zls',
    args: [],
    env: { A: 'b' },
    extensions: ['.zig', '.zon'],
    startupTimeoutMs: 10_000,
  });
  // Only `args` was set; command and extensions still come from the preset.
  expect(servers.get('go')).toMatchObject({ command: 'gopls', args: ['-v'], extensions: ['.go'] });
});
