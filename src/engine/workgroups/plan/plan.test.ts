/*
 * Follows a create line from its options through the member specs to the finished plan text,
 * against real folders in a temporary directory. beforeAll builds that tree once and the tests
 * share it. In the tables a string stands for part of the expected error, and any other value
 * describes a successful result.
 */
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { draftPlan } from './draft.ts';
import { parseMemberSpecs } from './members.ts';
import { parseWorkgroupOptions } from './options.ts';
import { listWorkflowProjects, workflowProjectsText } from './projects.ts';

const folder = mkdtempSync(join(tmpdir(), 'oru-plan-'));
/**
 * Makes the missing parent folders too, so a path alone is enough to lay out a project.
 */
const put = (path: string, text = '{}') => {
  mkdirSync(dirname(join(folder, path)), { recursive: true });
  writeFileSync(join(folder, path), text);
};
beforeAll(() => {
  // Each name is a case of its own. "$&" would stand for the match if it were used as a
  // replacement string, "my app" needs quotation marks, and "a/b/deep" lies one level too deep for
  // the list. ".hidden" and "node_modules" are passed over, and "api/inner" lies within another
  // project.
  for (const name of [
    'api',
    'group/web',
    '.hidden/x',
    'node_modules/y',
    'api/inner',
    'a/b/deep',
    '$&',
    'my app',
  ]) {
    put(`${name}/.oru/workflow.json`);
  }
  // A folder without .oru/workflow.json, for members that are skipped.
  mkdirSync(join(folder, 'plain'));
  // Has a .git but no workflow file, which brings up the hint about a project that was left half
  // made.
  mkdirSync(join(folder, 'left/.git'), { recursive: true });
  // The type matters only on Windows, where a junction needs no special right.
  symlinkSync(join(folder, 'api'), join(folder, 'link'), 'junction');
  // Leads back to the orchestrator's own folder, which only a comparison of real paths can notice.
  symlinkSync(folder, join(folder, 'itself'), 'junction');
});
afterAll(() => rmSync(folder, { recursive: true }));

/**
 * The outcome with no option given; rows spread it and change just the fields they are about.
 */
const place = { host: '', group: '', newGroup: '', agent: '', personal: false, newGroupMade: false };

test.each<[string, object | string]>([
  ['a=b --yes=no  c=d', { yes: true, rest: 'a=b c=d' }],
  ['--group /a/b/ x=y', { place: { ...place, group: 'a/b' }, rest: 'x=y' }],
  ['--host=a=b --session-agent=CD01', { place: { ...place, host: 'a=b', agent: 'CD01' } }],
  ['--host --yes x=y', { place: { ...place, host: '--yes' }, yes: false, rest: 'x=y' }],
  ['--group= --new-group one --new-group two', { place: { ...place, newGroup: 'two' } }],
  ['x=y --host', '--host에는 값이 필요합니다'],
  ['--nope=1', '모르는 옵션 --nope=1 (--yes,'],
  ['--constructor', '모르는 옵션'],
  ['--sh=x --nope', '--sh는 앱에 없습니다'],
  ['--group a/b --personal', '하나만 줍니다'],
  ['--new-group a//b', 'GitLab 그룹 경로가 아닙니다: "a//b"'],
  ['--session-agent cd01', '네 글자입니다(예: CD01): "cd01"'],
])('options: %s', (text, expected) => {
  // Errors must match as a whole object, so no plan may come with them. Successes are matched in
  // part, so a row can leave out what it does not test.
  const parsed = parseWorkgroupOptions(text);
  if (typeof expected === 'string') expect(parsed).toEqual({ error: expect.stringContaining(expected) });
  else expect(parsed).toMatchObject(expected);
});

const specs = (text: string, ignoresCase = false, options: string | null = null) => {
  // Parsed anew at each call, since placing a project may set newGroupMade on the options. Null
  // stands for nobody being able to make projects, while an empty text stands for no options
  // given.
  const parsed = options === null ? null : parseWorkgroupOptions(options);
  return parseMemberSpecs(text, {
    folder,
    suffix: '3fa0',
    ignoresCase,
    models: ['m', 'a@b'],
    place: parsed && 'place' in parsed ? parsed.place : null,
  });
};

// An empty model leaves a blank at the end of a row, as in "tester-3fa0 api ". The model list
// holds "a@b", yet api@a@b is refused for "b".
test.each<[string, string[] | string]>([
  ['tester=./api tester=group/web@m', ['tester-3fa0 api ', 'tester-3fa0-2 group/web m']],
  ['tester=plain developer-backend-go=api/', ['developer-backend-go-3fa0 api ']],
  ['tester=plain', '시작할 담당이 없습니다 — tester: '],
  ['', '워크그룹: /workgroup create --back <담당>=<폴더>'],
  ['tester=api api=api', '"api" 페르소나는 없습니다 (unknown persona "api" (one of: '],
  ['Tester=api', '"Tester" 페르소나는 없습니다'],
  ['tester', '"tester": <담당>=<폴더> 꼴이어야'],
  ['tester=@m', '"tester=@m": <담당>=<폴더>@<모델> 꼴이어야'],
  ['tester=api@', '"tester=api@": <담당>=<폴더>@<모델> 꼴이어야'],
  // The last "@" divides.
  ['tester=api@a@b', 'tester: 모델 표에 "b"이(가) 없습니다'],
  ['tester=./api/..', '오케스트레이터의 폴더는 담당의 폴더가 될 수 없습니다'],
  ['tester=api planner=./group/../api', '이미 다른 담당의 폴더입니다'],
  ['tester=api planner=link', '이미 다른 담당의 폴더입니다'],
  ['tester=itself', '오케스트레이터의 폴더는 담당의 폴더가 될 수 없습니다'],
  ['tester="my app"@m "planner=./api"', ['tester-3fa0 my app m', 'planner-3fa0 api ']],
])('members: %s', (text, expected) => {
  const parsed = specs(text);
  if (typeof expected === 'string') expect(parsed).toEqual({ error: expect.stringContaining(expected) });
  else {
    const rows = 'members' in parsed ? parsed.members : [];
    // Cuts off the temporary folder with its separator and turns backslashes round, so the rows
    // read the same on Windows.
    const within = (dir: string) => dir.slice(folder.length + 1).replaceAll('\\', '/');
    expect(rows.map(({ name, dir, model }) => `${name} ${within(dir)} ${model}`)).toEqual(expected);
  }
});

// The middle column is the options text. In the first row only the first project is marked as
// making the new group.
test.each<[string, string | null, string[] | string]>([
  ['tester=new:one planner=new:two@m', '--new-group team/new', ['team/new/one (새 그룹)', 'team/new/two']],
  ['tester=new:~/one planner=new:g2/sub/two', '--group g', ['~/one', 'g2/sub/two']],
  ['tester=new:one planner=./api', '--personal --session-agent CD01', ['~/one']],
  ['tester=new:one', '', 'tester: new:one에는 위치가 필요합니다 — '],
  ['tester=new:-x/one', '', 'tester: GitLab 그룹 경로가 아닙니다: "-x"'],
  ['tester=new:~/../one', '', 'tester: 프로젝트 이름이 아닙니다(영문·숫자·. _ -): "../one"'],
  ['tester=new:~/api', '', '가 이미 있습니다 — 그 폴더를 주거나(tester=./api)'],
  ['tester=new:~/left', '', ' · 만들다 멈춘 프로젝트면 그 폴더에서 /workflow doctor가'],
  ['tester=new:~/one planner=new:g/one', '', '이미 다른 담당의 폴더입니다'],
  ['tester=new:~/one', null, 'tester: 새 프로젝트는 워크플로우 팩이 있는 빌드에서만 만듭니다'],
])('new projects for members: %s with %s', (text, options, expected) => {
  const parsed = specs(text, false, options);
  if (typeof expected === 'string') expect(parsed).toEqual({ error: expect.stringContaining(expected) });
  else {
    const news = 'news' in parsed ? parsed.news : [];
    expect(news.map(({ where }) => where)).toEqual(expected);
    // Without --session-agent the id is random, so only its form can be tested.
    const agent = options?.includes('CD01') ? /^CD01$/ : /^[A-Z0-9]{4}$/;
    for (const project of news) expect(project.agent).toMatch(agent);
  }
});

test('folders are the same in other letters where the system takes them so', () => {
  // With case ignored this is the orchestrator's own folder; otherwise the folder check is
  // expected to turn it down.
  const inCapitals = `tester=${folder.toUpperCase()}`;
  expect(specs(inCapitals, true)).toEqual({ error: expect.stringContaining('오케스트레이터의 폴더는') });
  expect(specs(inCapitals)).toEqual({ error: expect.stringContaining('폴더가 아닙니다') });
});

test('only projects near the folder are offered, and none within another', () => {
  // "web" is found on the second level under "group". "api/inner" and "a/b/deep" are missing, the
  // one for lying within a project, the other for its depth.
  expect(listWorkflowProjects(folder)).toEqual(['$&', 'api', join('group', 'web'), 'my app']);
  expect(workflowProjectsText(folder)).toContain(' · "my app"\n');
});

test('the plan says what each folder brings along, and asks only when somebody is to answer', () => {
  // The hooks are what the plan must report as brought along by this folder.
  put('$&/.oru/config.json', '{"hooks":{}}');
  const draft = (yes: boolean) => {
    const plan = draftPlan('tester=./$& planner=plain', {
      folder,
      persona: 'orchestrator',
      models: [],
      place: null,
      yes,
      // Stands in for the record of agreements: only the "$&" folder has something left to agree
      // to.
      unagreed: dir => (dir.endsWith('$&') ? [{ id: '1', label: 'hook Stop: run' }] : []),
    });
    return 'text' in plan ? plan.text.split('\n') : [];
  };
  const asked = draft(false);
  // "tester" is padded to 12 columns and followed by one blank, hence seven blanks before the
  // folder.
  expect(asked[1]).toBe('  tester       $&  (모델 기본)');
  // Fixes the order: what the folders bring along, then the new agreements, both before the
  // closing lines, and the skipped members last.
  expect(asked.slice(-6)).toEqual([
    expect.stringMatching(/^ {2}신뢰하면 .* — tester: hooks /),
    '  새로 동의하는 설정:',
    '    tester: hook Stop: run',
    '  이 세션이 끝나거나 /workgroup end를 하면 담당도 끝납니다.',
    '  /workgroup confirm으로 시작 · /workgroup cancel로 버립니다',
    expect.stringMatching(/^ {2}⚠ 뺀 담당 .*: planner: .*워크플로우 프로젝트가 아닙니다/),
  ]);
  // With yes only the line that asks for confirmation goes. The settings to agree to are still
  // shown.
  expect(draft(true)).toEqual(asked.filter(line => !line.includes('/workgroup confirm')));
});
