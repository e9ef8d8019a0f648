/*
 * Checks slash commands from typed text to the action they ask for, and the helpers around them:
 * refusal during a run, help, completion, the menu window, and the choice of models and sessions.
 * Most cases go through the real parser before the mapping, so a change in either can break them.
 */
import { expect, test } from 'vitest';
import { mapSlashCommand, matchSessionIds, pickModelId, refusedWhileRunning } from './actions.ts';
import { completeSlashCommand, menuWindow, parseSlashCommand, slashCommandNames } from './commands.ts';
import { slashCommandTexts as texts } from './texts.ts';

/**
 * Null from the parser, meaning text for the model, is passed on without asking for an action.
 */
const actionOf = (text: string) => {
  const command = parseSlashCommand(text);
  return command && mapSlashCommand(command);
};
const notice = (text: string) => ({ kind: 'notice', text });

// Unknown words keep their typed case, and "/constructor" must not be found through the object's
// prototype. Words after "/clear" or "/exit" stop the command, since the text may be an ordinary
// sentence, while "/help" ignores them. Subcommands of /goal match in any case, but "/dispatch
// LIST" is refused. "--back" must be a whole word: "--backup" just opens the window.
test.each([
  ['  /HELP me  ', { kind: 'help' }],
  ['/helpMe now', { kind: 'unknown', word: '/helpMe' }],
  ['/constructor', { kind: 'unknown', word: '/constructor' }],
  ['/', { kind: 'unknown', word: '/' }],
  ['/usr/bin/env node', null],
  ['/**\n * @param id', null],
  ['what does /help do?', null],

  ['/clear ', { kind: 'clear' }],
  ['/clear 버튼이 안 눌려요', notice(texts.notAlone)],
  ['/LOGOUT 버튼이 안 눌려요', notice(texts.notAlone)],
  ['/exit 버튼이 안 눌려요', notice(texts.notAlone)],
  ['/quit 버튼이 안 눌려요', notice(texts.notAlone)],
  ['/compact keep the API notes', { kind: 'compact', directive: 'keep the API notes' }],
  ['/compact\nfirst\nsecond', { kind: 'compact', directive: 'first\nsecond' }],

  ['/goal', { kind: 'goalWindow' }],
  ['/goal SET  fix the build', { kind: 'goalSet', objective: 'fix the build' }],
  ['/goal set', notice(texts.goalSetUsage)],
  ['/goal Pause', { kind: 'goalPause' }],
  ['/goal fix the build', notice(texts.goalUsage)],

  ['/dispatch list', { kind: 'dispatchSessions' }],
  ['/dispatch LIST', notice(texts.dispatchUsage)],
  ['/dispatch list all', notice(texts.dispatchUsage)],
  ['/dispatch name', { kind: 'dispatchName', name: null }],
  ['/dispatch name -', { kind: 'dispatchName', name: '' }],
  ['/dispatch name build desk', { kind: 'dispatchName', name: 'build desk' }],

  ['/workgroup create', { kind: 'workgroup', sub: 'window' }],
  [
    '/workgroup CREATE --back  reviewer=C:\\repo',
    { kind: 'workgroupBack', sub: 'create', args: 'reviewer=C:\\repo' },
  ],
  ['/workgroup create --back', { kind: 'workgroupBack', sub: 'create', args: '' }],
  ['/workgroup create --backup', { kind: 'workgroup', sub: 'window' }],
  ['/workgroup add 2 tester=.', { kind: 'workgroupBack', sub: 'add', args: '2 tester=.' }],
  ['/workgroup end now', { kind: 'workgroupBack', sub: 'end', args: '' }],
  ['/workgroup loop 5m', { kind: 'workgroupLoop', args: '5m' }],
  ['/workgroup tick', { kind: 'workgroupBack', sub: 'tick', args: '' }],
  ['/workgroup tick twice', notice(texts.workgroupUsage)],

  ['/update CHECK', { kind: 'update' }],
  ['/update now', notice(texts.updateUsage)],
  ['/remote Pair', { kind: 'remote', pair: true }],
  ['/remote', { kind: 'remote', pair: false }],
  ['/remote on', notice(texts.remoteUsage)],
  ['/persona list', { kind: 'persona', name: null }],
  ['/persona off', { kind: 'persona', name: 'off' }],
  ['/vim', notice('/vim: 터미널 UI 전용 명령이라 앱에는 없습니다')],
])('%j asks for %j', (text, action) => {
  expect(actionOf(text)).toEqual(action);
});

// Setting a goal has to wait for the end of the run, but pausing one must work during it, as the
// refusal text itself points to "/goal pause".
test.each([
  ['/clear', '/clear: 실행이 끝난 뒤에 쓸 수 있습니다'],
  [
    '/goal set x',
    '/goal: 실행이 끝난 뒤에 바꿀 수 있습니다 (중단 버튼으로 실행 멈춤, /goal pause로 목표 멈춤)',
  ],
  ['/goal pause', null],
  ['/model', null],
])('during a run %s is refused with %j', (text, refusal) => {
  const refused = refusedWhileRunning(actionOf(text)!);
  expect(refused ? texts.whileRunning(parseSlashCommand(text)) : null).toBe(refusal);
});

test('the help lists every command between its two hints', () => {
  const lines = texts.unknown('/x').split('\n');
  expect(lines.slice(0, 4)).toEqual([
    '알 수 없는 명령: /x',
    '',
    '명령 (입력창 맨 앞에 / 와 이름):',
    '/help — 명령 목록',
  ]);
  // Lines that do not have the form of a command entry give an empty array, which flatMap drops,
  // so the heading and the hints do not count as names.
  const named = lines.flatMap(line => /^\/(\w+) — ./.exec(line)?.[1] ?? []);
  expect(named).toEqual(slashCommandNames);
});

// Offers keep the order of the command table, not that of the alphabet. A blank after the word
// ends completion.
test.each([
  ['/Re', ['restart', 'remote', 'resume', 'recap']],
  ['/re ', []],
  ['re', []],
])('typing %j offers %j', (text, names) => {
  expect(completeSlashCommand(text)).toEqual(names);
});

// With ten rows in view, row 9 still fits the first window; row 10 moves it by one to [1, 11]. The
// last window stops at the end of the list.
test.each([
  [3, 2, [0, 3]],
  [35, 9, [0, 10]],
  [35, 10, [1, 11]],
  [35, 34, [25, 35]],
])('a menu of %i rows with row %i selected shows %j', (count, selected, rows) => {
  expect(menuWindow(count, selected)).toEqual(rows);
});

// An exact match wins over one that differs in case. Without it, a match in another case must be
// the only one, and a mere beginning is not enough.
test.each([
  ['Small', ['small', 'Small'], 'Small'],
  ['SMALL', ['small', 'large'], 'small'],
  ['SMALL', ['small', 'Small'], null],
  ['sma', ['small'], null],
])('/model %s among %j picks %j', (id, available, picked) => {
  expect(pickModelId(id, available)).toBe(picked);
});

// A complete id matches alone, even when a longer id begins with it.
test.each([
  ['ab', ['ab', 'abc'], ['ab']],
  ['a', ['ab', 'abc', 'b'], ['ab', 'abc']],
])('/resume %s among %j matches %j', (prefix, ids, matches) => {
  expect(matchSessionIds(prefix, ids)).toEqual(matches);
});
