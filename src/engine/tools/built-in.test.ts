/*
 * Checks the built-in tools as a set: which are offered and in what order, which argument names a
 * file, and how calls are summarised. It also covers helpers that the tools build on, for
 * durations, polling intervals and finding attached images.
 */
import { expect, test } from 'vitest';
import { calledPath } from '../../shared/tool-acts.ts';
import { withoutSpare } from '../models/refusals/fewer-images.ts';
import type { ContentBlock, ModelMessage } from '../models/types.ts';
import { builtInTools, offeredToolSchemas } from './built-in.ts';
import { attachedImageAt } from './files/images.ts';
import { durationText, roundElapsed } from './shell/durations.ts';
import { untilInterval } from './shell/until.ts';

const tools = builtInTools();

test('offers every tool that no rule hides, in order', () => {
  // The callback tells which tools are hidden, so Edit is missing from the result.
  const offered = offeredToolSchemas(tools, name => name === 'Edit');
  expect(offered.map(schema => schema.name)).toEqual([
    'Read',
    'Write',
    'PowerShell',
    'Glob',
    'Grep',
    'WebFetch',
  ]);
  for (const schema of offered) expect(Object.keys(schema)).toEqual(['name', 'description', 'parameters']);
  // Subagents have no other tools of ours.
  expect(JSON.stringify(offered)).not.toContain('WebSearch');
  expect(tools.filter(tool => tool.parallelSafe).map(tool => tool.name)).toEqual([
    'Read',
    'Glob',
    'Grep',
    'WebFetch',
  ]);
});

test('the argument that names a file is the one that permissions look at', () => {
  // Tries each parameter whose name ends in "path". A tool that gains one unknown to calledPath
  // would fail here.
  const places = tools.flatMap(({ name, parameters }) =>
    Object.keys(parameters.properties as object)
      .filter(argument => argument.endsWith('path'))
      .map(argument => [name, calledPath(name, { [argument]: 'a' })]),
  );
  expect(places).toEqual(['Read', 'Write', 'Edit', 'Glob', 'Grep'].map(name => [name, 'a']));
});

// Long commands lose their end, long paths their beginning, so that the file name stays visible:
// one ellipsis, 114 characters and the 5 of "\a.ts" make 120.
test.each([
  ['Read', { file_path: 'a\n b' }, 'a b'],
  ['Glob', { pattern: '*.ts', path: 'src' }, '*.ts in src'],
  ['Grep', { pattern: 'x', path: '' }, 'x'],
  ['PowerShell', { command: 'x'.repeat(300) }, `${'x'.repeat(119)}…`],
  ['Read', { file_path: `D:\\${'x'.repeat(200)}\\a.ts` }, `…${'x'.repeat(114)}\\a.ts`],
  ['Edit', { file_path: { odd: true } }, ''],
])('a row names the call: %s %o', (name, input, summary) => {
  expect(tools.find(tool => tool.name === name)!.summary(input)).toBe(summary);
});

// Zero minutes are kept between hours and seconds: 7,205,001 ms is two hours and 5.001 s.
test.each([
  [-5, '0s'],
  [999.4, '999ms'],
  [1_500, '1.5s'],
  [90_000, '1m30s'],
  [7_205_001, '2h0m5.001s'],
])('%d ms read %s', (ms, text) => {
  expect(durationText(ms)).toBe(text);
});

test('waiting times are rounded', () => {
  // Below one second the value is rounded to whole milliseconds, from there on to whole seconds.
  expect([999.4, 1_499, 1_500].map(roundElapsed)).toEqual([999, 1_000, 2_000]);
  // Missing, zero and negative intervals become 10; others are cut to whole numbers and held
  // between 1 and 300.
  expect([null, 0, -3, 0.5, 2.7, 1_000].map(untilInterval)).toEqual([10, 10, 10, 1, 2, 300]);
});

const image = (data: string): ContentBlock => ({ type: 'image', media_type: 'image/png', data });
const user = (...content: ContentBlock[]): ModelMessage => ({ role: 'user', content });

test('finds an attached image in the latest prompt that has so many', () => {
  const conversation = [
    user(image('a1'), image('a2'), image('a3')),
    user(image('b1'), { type: 'text', text: '' }, image('b2')),
    user({ type: 'tool_result', tool_use_id: 'x', content: '' }, image('shown')),
    user({ type: 'text', text: 'no image' }),
  ];
  // Counting starts at 1. The image beside a tool result is passed over, so 1 and 2 find the "b"
  // images; 3 is more than that message holds and goes back to "a3".
  expect([0, 1, 2, 3, 4].map(n => attachedImageAt(conversation, n)?.data)).toEqual([
    undefined,
    'b1',
    'b2',
    'a3',
    undefined,
  ]);
  // Of those that a compaction has left out none is mixed up with another.
  const left = withoutSpare([user(image('c1'), image('c2'))], { mostImages: 1 });
  // With room for one image c1 is dropped, yet c2 keeps number 2. Number 1 finds nothing and does
  // not fall back to b1.
  expect([1, 2, 3].map(n => attachedImageAt([...conversation, ...left], n)?.data)).toEqual([
    undefined,
    'c2',
    'a3',
  ]);
  expect(attachedImageAt(conversation, 1)).toEqual({
    mediaType: 'image/png',
    data: 'b1',
    width: 0,
    height: 0,
  });
});
