/*
 * Holds the storing rules to their edges, and the settings list to those rules. The first table
 * gives for a key the values just inside and just outside its range; the last test walks the rows
 * themselves, so a row whose key or choices the schema does not know fails here.
 */
import { expect, test } from 'vitest';
import { type SettingsRow, settingsRows, shareChoices } from './rows.ts';
import { isValidSetting } from './schema.ts';

const name = (length: number) => 'a'.repeat(length);

// Keys with nothing accepted refuse even null, because null removes only a key that the schema
// lists. 'constructor' is there since a plain lookup would find the one that objects inherit.
test.each<[key: string, accepted: unknown[], refused: unknown[]]>([
  ['permissionMode', ['auto', 'plan', null], ['bypassPermissions', 'Plan', undefined]],
  ['autoCompact.threshold', [0.05, 1], [0, 1.01, Number.NaN, '0.5']],
  ['autoCompact.tokens', [1_000, 100_000_000], [0, 999, 1_000.5, 100_000_001]],
  ['maxTurns', [1, 100_000_000], [0, 1.5, 100_000_001]],
  ['model', [' ', name(255)], ['', name(256)]],
  ['goal.verifierModel', [name(255)], [' ', name(256)]],
  ['goal.tokenBudget', [0, 1_000, 10_000_000_000], [-1, 999, 10_000_000_001]],
  ['thinking.effort', ['high', null], ['', 'highest']],
  ['session_remote', [true, null], ['true', 1]],
  ['web_search.tool', [['searx.ng-2_b'], Array(20).fill('a')], [[], Array(21).fill('a'), ['-a'], [name(65)]]],
  [
    'web_search.base_url',
    ['https://search.example/a?b', 'HTTP://localhost:8080'],
    ['ftp://search.example', 'https:///search.example', 'https://a b', `https://${name(2_040)}`],
  ],
  ['web_search.api_key', [], ['secret', null]],
  ['telemetry.langfuse', [], [{}, null]],
  ['telemetry.langfuse.host', ['localhost', null], [' ', name(2_048)]],
  ['telemetry.langfuse.public_key_env', ['_KEY', name(128)], ['1KEY', name(129)]],
  ['telemetry.langfuse.max_output_chars', [0], [-1]],
  ['permissions.allow', [], [['Bash'], null]],
  ['constructor', [], [null]],
])('%s', (key, accepted, refused) => {
  const valid = (value: unknown) => isValidSetting(key.split('.'), value);
  // Filtering instead of asserting one by one makes a failure print the values that were judged
  // wrongly.
  expect(accepted.filter(value => !valid(value))).toEqual([]);
  expect(refused.filter(valid)).toEqual([]);
});

// Joined unchecked, [null, 'model'] would give '.model' and [1] would give '1'; a bare string has
// no parts at all.
test.each(['model', [1], [null, 'model']])('%j is no key path', path => {
  expect(isValidSetting(path as string[], 'large')).toBe(false);
});

function offers(row: SettingsRow): unknown[] {
  if (row.kind === 'choice') return row.choices.map(choice => choice.value || null);
  if (row.kind === 'share') return shareChoices.map(share => share / 100);
  // The other kinds take free input, so only removal by null can be tried for them.
  return row.kind === 'bool' ? [true, false] : [null];
}

test('whatever the settings list offers may be stored', () => {
  for (const row of settingsRows) {
    expect(offers(row).filter(value => !isValidSetting(row.key, value))).toEqual([]);
  }
});
