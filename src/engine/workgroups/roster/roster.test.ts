/*
 * Tests the roster where its waits can be interrupted: a session may close, end, be compacted or
 * be refused halfway through a command. Each test builds a roster over sessions and groups held in
 * memory, while folders and member records lie in a temporary directory. A hook stored under the
 * name of a wait changes the state at that moment; then the test compares open sessions, group
 * members, stored records and spoken lines. Two programs within one test share the directory, so
 * the second finds the records of the first, as after a restart.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { Workgroup } from '../../../shared/dispatch/workgroups.ts';
import { MemberStore } from '../member-store.ts';
import { WorkgroupRoster } from '../roster.ts';
import type { MemberStart, RosterDeps } from './deps.ts';

let base: string;
// Every test gets its own directory, so member records cannot leak from one test into the next.
// The plans refer to the two folders by name, as in `tester=web`.
beforeEach(() => {
  base = mkdtempSync(join(tmpdir(), 'oru-roster-'));
  for (const name of ['api', 'web']) {
    mkdirSync(join(base, name, '.oru'), { recursive: true });
    writeFileSync(join(base, name, '.oru', 'workflow.json'), '{}');
  }
});
afterEach(() => rmSync(base, { recursive: true }));

/** The sessions of one program, and a service that sees them as soon as they are open. */
function program() {
  // The orchestrator is open from the start but has no entry in `names`. That is what keeps it out
  // of `active`, which lists named sessions only.
  const open = new Set(['lead']);
  const names = new Map<string, string>();
  const groups: { id: string; members: string[] }[] = [];
  const said: string[] = [];
  const leading: string[] = [];
  const made: string[] = [];
  const state = {
    alive: true,
    /** What a member's start gives, by role. */
    refusals: {} as { [role: string]: MemberStart },
    /** What happens the first time the roster waits for something. */
    during: {} as { [wait: string]: () => void },
    hidden: new Set<string>(),
    /** Why a new project cannot be made, by name. */
    unmade: {} as { [name: string]: string },
  };
  // A hook fires once, at the next wait of its name. It is removed before it runs, so one that
  // throws makes a single call fail and the retry after it succeeds.
  const wait = async (what: string) => {
    const happens = state.during[what];
    delete state.during[what];
    // Gives control back to the caller first. Without this the hook would run inside the roster's
    // own call, before the roster is really waiting.
    await Promise.resolve();
    happens?.();
  };
  const view = ({ id, members }: (typeof groups)[number]): Workgroup => ({
    id,
    myAlias: 'lead',
    members: members.map(sessionId => ({
      clientKind: 'x',
      sessionId,
      alias: names.get(sessionId) ?? sessionId,
      self: sessionId === 'lead',
      persona: '',
    })),
  });
  // Counts successful starts over all roles, so starting tester and then planner gives `tester1`
  // and `planner2`. A refused start uses up no number.
  let count = 0;
  const deps: RosterDeps = {
    store: new MemberStore(base),
    say: (_id, text) => said.push(text),
    persona: () => 'orchestrator',
    cwd: () => base,
    obstacle: () => null,
    unagreed: () => [],
    trust: () => true,
    models: () => [],
    makeMember: async ({ role, name }, kept) => {
      await wait(`start ${role}`);
      // Read after the wait, so a hook at `start planner` can still refuse that very start.
      const refusal = state.refusals[role];
      if (refusal) return refusal;
      count += 1;
      // A member that is brought back keeps its stored id; only a new one gets an id from role and
      // count.
      const sessionId = kept ?? `${role}${count}`;
      open.add(sessionId);
      names.set(sessionId, name);
      return { sessionId };
    },
    giveUp: async () => false,
    endMember: id => open.delete(id),
    makesProjects: () => true,
    makeProject: async (_folder, { name }) => {
      // Noted before the outcome is known: `made` holds attempts, including one that is then
      // refused.
      made.push(name);
      await wait(`make ${name}`);
      return state.unmade[name] ?? null;
    },
    isOpen: id => open.has(id),
    active: async () => {
      await wait('look');
      // Computed after the wait, so a change made by a `look` hook already shows in this answer.
      // Hiding goes by the part of the name before the first hyphen.
      const seen = [...open].filter(id => names.has(id) && !state.hidden.has(names.get(id)!.split('-')[0]!));
      const row = (sessionId: string) => ({ clientKind: 'x', sessionId, agent: names.get(sessionId)! });
      return seen.map(row) as Awaited<ReturnType<RosterDeps['active']>>;
    },
    makeGroup: async (id, members) => {
      await wait('group');
      // The id follows from how many groups exist: beside one older group the new one is `g2`,
      // whatever the older one is called.
      groups.push({ id: `g${groups.length + 1}`, members: [id, ...members.map(each => each.sessionId)] });
      return 'group';
    },
    groups: async () => {
      await wait('list');
      return groups.map(view);
    },
    addGroup: async (_id, group, members) => {
      groups.find(({ id }) => id === group)!.members.push(...members.map(each => each.sessionId));
      return 'group';
    },
    removeMember: async (_id, group, alias) => {
      const found = groups.find(({ id }) => id === group)!;
      // Compares names, so a session without one, such as the orchestrator or a leftover `gone`,
      // stays in the group.
      found.members = found.members.filter(id => names.get(id) !== alias);
    },
    leaveGroup: async (id, group) => {
      const found = groups.find(each => each.id === group)!;
      // Takes out the caller alone. A group that everybody has left remains in the list with no
      // members, which is how the tests recognise it.
      found.members = found.members.filter(member => member !== id);
    },
    alive: () => state.alive,
    onOrchestrator: id => leading.push(id),
    registerWaitMs: 20,
    pollMs: 1,
  };
  const roster = new WorkgroupRoster(deps);
  /** What compaction does to the sessions. */
  const rotate = (from: string, to: string) => {
    // The sessions, the name and the groups are all switched to the new id before the roster hears
    // of it, so whatever it looks up in response finds the new session.
    open.delete(from);
    const name = names.get(from);
    if (name) names.set(to, name);
    for (const group of groups) group.members = group.members.map(id => (id === from ? to : id));
    open.add(to);
    return roster.rotated(from, to);
  };
  // Unlike a bare `open.delete`, this also tells the roster. Tests use the bare form for a session
  // that goes away without the roster being told.
  const close = (id: string) => {
    open.delete(id);
    roster.stop(id);
  };
  const quit = () => {
    state.alive = false;
    roster.stopAll();
  };
  return { roster, state, open, groups, said, leading, made, rotate, close, quit };
}
type Program = ReturnType<typeof program>;

/**
 * A missing file and an empty list both read as `[]`, so the tests do not tell them apart.
 */
const stored = (id = 'lead') => {
  try {
    const rows = JSON.parse(readFileSync(join(base, 'workgroup', `members-${id}.json`), 'utf8'));
    return (rows as { sessionId: string }[]).map(({ sessionId }) => sessionId);
  } catch {
    return [];
  }
};
const both = '--yes tester=web planner=api';
const ended = { open: [], groups: [], stored: [] };
/**
 * `open` is compared sorted, hence planner first; the group keeps the order in which its members
 * were put in.
 */
const whole = { open: ['planner2', 'tester1'], groups: [['lead', 'tester1', 'planner2']] };

// Each row names an event, the wait at which it happens, and what must be left. `start planner`
// comes when the tester already runs, `look` when both have started but no group exists. A close
// at `look` keeps the records for a later revival, whereas `/workgroup end` clears them. After a
// compaction of the orchestrator `stored` is empty because it reads the file of the old id.
test.each<[string, string, (program: Program) => unknown, object]>([
  ['nothing', 'look', () => {}, { ...whole, stored: ['tester1', 'planner2'] }],
  ['"/workgroup end"', 'start planner', ({ roster }) => roster.end('lead'), ended],
  ['a close', 'start planner', ({ close }) => close('lead'), ended],
  [
    'a close, and the session is open again',
    'start tester',
    ({ close, open }) => [close('lead'), open.add('lead')],
    { ...ended, open: [] },
  ],
  ['a quit', 'start planner', ({ quit }) => quit(), ended],
  ['"/workgroup end"', 'look', ({ roster }) => roster.end('lead'), ended],
  ['a close', 'look', ({ close }) => close('lead'), { ...ended, stored: ['tester1', 'planner2'] }],
  [
    'a compaction of the orchestrator',
    'start planner',
    ({ rotate }) => rotate('lead', 'lead2'),
    { open: ['planner2', 'tester1'], groups: [['lead2', 'tester1', 'planner2']], stored: [] },
  ],
  [
    'a compaction of the orchestrator',
    'look',
    ({ rotate }) => rotate('lead', 'lead2'),
    { open: ['planner2', 'tester1'], groups: [['lead2', 'tester1', 'planner2']], stored: [] },
  ],
  [
    'a compaction of a member',
    'look',
    ({ rotate }) => rotate('tester1', 'other'),
    { open: ['other', 'planner2'], groups: [['lead', 'other', 'planner2']], stored: ['other', 'planner2'] },
  ],
  [
    'a failure of the second member',
    'start planner',
    ({ state }) => (state.refusals.planner = { error: 'no model' }),
    ended,
  ],
  [
    'somebody else in the second folder',
    'start planner',
    ({ state }) => (state.refusals.planner = { error: 'busy', folderBusy: true }),
    { open: ['tester1'], groups: [['lead', 'tester1']], stored: ['tester1'] },
  ],
])('a group begins whole or not at all: %s at "%s"', async (_what, moment, happens, expected) => {
  const here = program();
  here.state.during[moment] = () => happens(here);
  await here.roster.createOrStart('lead', both);
  // Drops `lead` and `lead2` alike, so a reopened or compacted orchestrator does not count as a
  // member.
  const members = [...here.open].filter(id => !id.startsWith('lead')).sort();
  const groups = here.groups.map(group => group.members);
  expect({ open: members, groups, stored: stored() }).toEqual(expected);
  // The plan is used up, whatever came of it.
  await here.roster.confirm('lead');
  expect(here.said.at(-1)).toContain('확인할 계획이 없습니다');
});

const withNew = '--yes --personal tester=web planner=new:one developer-backend-go=new:two';

// With an end during the first project, that project is still finished and reported as `1/2`. The
// check before the second then stops the loop, so `two` is never attempted and no summary follows.
test.each<[string, (program: Program) => unknown, string[], RegExp]>([
  ['nothing', () => {}, ['one', 'two'], /백그라운드 담당 3명/],
  [
    'a refusal',
    ({ state }) => (state.unmade.two = 'taken'),
    ['one', 'two'],
    /developer-backend-go의 ~\/two 만들기 실패: taken\n.*시작하지 않았습니다 · 이미 만든 것\(지우지 않음\): ~\/one$/,
  ],
  ['"/workgroup end"', ({ roster }) => roster.end('lead'), ['one'], /~\/one을\(를\) 만들었습니다 \(1\/2\)$/],
])(
  'new projects come before all members: %s while the first is made',
  async (what, happens, made, expected) => {
    const here = program();
    here.state.during['make one'] = () => happens(here);
    await here.roster.createOrStart('lead', withNew);
    expect(here.made).toEqual(made);
    expect(here.said.at(-1)).toMatch(expected);
    // Four are the orchestrator and three members; one is the orchestrator alone, since a refusal
    // or an end lets no member start.
    expect(here.open.size).toBe(what === 'nothing' ? 4 : 1);
  },
);

test('a group whose members were awaited when the program ended is made when they are back', async () => {
  const before = program();
  // The program dies after both members were written down and before they were bound, which leaves
  // records without a group.
  before.state.during.look = () => {
    before.state.alive = false;
  };
  await before.roster.createOrStart('lead', both);
  expect([before.groups, stored()]).toEqual([[], ['tester1', 'planner2']]);
  const after = program();
  // Others are left of members that have ended.
  const old = ['g1', 'g2'].map(id => ({ id, members: ['lead', `gone from ${id}`] }));
  // Neither old group holds a stored member, so there is none to add to and a third has to be
  // made.
  after.groups.push(...old);
  expect(await after.roster.revive('lead')).toBe(2);
  const made = { id: 'g3', members: ['lead', 'tester1', 'planner2'] };
  // Polled because `revive` returns its count without waiting for the group to be made.
  await expect.poll(() => after.groups).toEqual([...old, made]);
  expect(after.leading).toContain('lead');
  // Whoever is in the group already is not put there again.
  expect(await after.roster.revive('lead')).toBe(0);
  await after.roster.rejoin('lead');
  expect(after.groups).toHaveLength(3);
});

test('another member goes to those that run, whatever groups are left of others', async () => {
  const { roster, groups, state } = program();
  const left = { id: 'g0', members: ['lead', 'gone'] };
  groups.push(left);
  await roster.createOrStart('lead', '--yes tester=web');
  // Two groups exist by now, but only `g2` holds a running member, so the planner is added there
  // and `g0` is left as it was.
  await roster.add('lead', '--yes planner=api');
  const made = { id: 'g2', members: ['lead', 'tester1', 'planner2'] };
  expect(groups).toEqual([left, made]);
  // Nobody who has ended is listed, and no group in which nobody else is, also when the service is away at first.
  state.during.list = () => {
    throw new Error('away');
  };
  roster.end('lead');
  // The first listing fails and is asked for again after the poll interval. Then both members are
  // removed and the orchestrator leaves `g2`; `g0` stays, as `gone` is not among those who ended.
  await expect.poll(() => groups).toEqual([left, { ...made, members: [] }]);
});

test.each([
  ['nobody', [], true],
  ['a session that the user has bound himself', ['by hand'], false],
])('after the end %s is left: the orchestrator is alone: %s', async (_who, others, isAlone) => {
  const { roster, groups, state } = program();
  await roster.createOrStart('lead', both);
  groups[0]!.members.push(...others);
  state.during.list = () => {
    throw new Error('away');
  };
  // Without any listing the answer would be false, so the row that expects true also needs the
  // retry after the failed one.
  expect(await roster.end('lead')).toBe(isAlone);
});

test('a member that is away stays written down until somebody takes it out', async () => {
  await program().roster.createOrStart('lead', both);
  const here = program();
  const { roster, state, open, groups, said } = here;
  groups.push({ id: 'g1', members: ['lead', 'tester1', 'planner2'] });
  // A refused start must not cost the planner its record: it is shown as not running and can be
  // tried again.
  state.refusals.planner = { error: 'in use' };
  expect(await roster.revive('lead')).toBe(1);
  expect(said.at(-1)).toMatch(
    /담당 1명이 자기 세션으로 다시 시작했습니다 · 시작하지 못함: planner \(in use\)$/,
  );
  const rows = () => roster.tickMembers('lead').map(({ role, running }) => `${role} ${running}`);
  expect(rows()).toEqual(['tester true', 'planner false']);
  here.rotate('tester1', 'tester9');
  expect(stored().sort()).toEqual(['planner2', 'tester9']);

  // Closed by hand, and compacted there by hand: it is still the same member.
  open.delete('tester9');
  expect(rows()).toEqual(['tester false', 'planner false']);
  // This program never started the planner, so only the stored record ties `planner2` to it. The
  // new id has to reach that record, or the next revival would ask for the old session.
  here.rotate('planner2', 'planner9');
  open.delete('planner9');
  state.refusals = {};
  expect(await roster.revive('lead')).toBe(2);
  expect([rows().sort(), stored().sort()]).toEqual([
    ['planner true', 'tester true'],
    ['planner9', 'tester9'],
  ]);

  open.delete('planner9');
  const alias = roster.tickMembers('lead').find(({ role }) => role === 'planner')!.name;
  await roster.remove('lead', alias);
  expect(said.at(-1)).toBe(
    `워크그룹: ${alias}을(를) 워크그룹에서 뺐습니다 — 이 세션이 띄운 백그라운드 담당이라 그 oru도 끝냈습니다`,
  );
  expect([rows(), stored()]).toEqual([['tester true'], ['tester9']]);
  expect(here.rotate('lead', 'lead2')).toBe('lead2');
  expect([stored(), stored('lead2')]).toEqual([[], ['tester9']]);
  roster.end('lead2');
  // `end` is not awaited here: the records are cleared and the member is ended before it first
  // gives up control.
  expect([stored('lead2'), open.has('tester9')]).toEqual([[], false]);
});

test('members that the service does not see are named, and nobody is bound without one', async () => {
  const { roster, state, groups, said } = program();
  state.hidden.add('planner');
  // The planner never shows up, so the wait runs to its limit of 20 ms and the tester is bound
  // alone.
  await roster.createOrStart('lead', both);
  expect(said.at(-1)).toMatch(
    /백그라운드 담당 1명 .*\n {2}그룹에 없는 담당: planner\(oru-dispatch에 나타나지 않았습니다\)$/,
  );
  expect(groups).toHaveLength(1);
  state.hidden.delete('planner');
  // The only group there is becomes the target, and the planner, now visible, is added to it
  // rather than to a new one.
  await roster.rejoin('lead');
  expect(groups[0]!.members).toEqual(['lead', 'tester1', 'planner2']);
});
