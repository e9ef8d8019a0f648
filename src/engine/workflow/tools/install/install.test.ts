/*
 * Tests installing a workflow pack into a project, from the plan to the files on disk. Most tests
 * make a temporary project and either plan against it through `contextOf`, whose git answers are
 * stubs, or call one path or write function directly. Plans are written and built again to show
 * that a second run finds nothing to do or leaves differing files alone.
 */
import { existsSync, mkdirSync, readdirSync, statSync, symlinkSync, writeFileSync } from 'node:fs';
import { describe, expect, it } from 'vitest';
import { testProject } from '../../../../../testing/project.ts';
import type { WorkflowProjectRecord } from '../../checks/gate/record.ts';
import { fillLabelPolicy } from './pack-files.ts';
import { checkRepoPath } from './paths.ts';
import { buildInstallPlan } from './plan.ts';
import { planPackFile } from './plan-pack-file.ts';
import { workflowRecordBytes } from './record-bytes.ts';
import type { InstallContext } from './types.ts';
import { exclusiveCreate, replaceIfUnchanged, writePlanFiles } from './write.ts';

const bytes = (text: string) => Buffer.from(text);
const textOf = (data: Uint8Array | undefined) => data && Buffer.from(data).toString();
const digest = `sha256:${'a'.repeat(64)}`;
const source = {
  name: 't3',
  version: '1.0.0+oru.1',
  pack_digest: digest,
  corrections_digest: digest,
  distribution_digest: digest,
  source_revision: 'b'.repeat(40),
};
/**
 * A fresh install by default: one region file, one whole file, and a git that neither tracks nor
 * ignores anything. Tests replace single fields through `changes`.
 */
const contextOf = (dir: string, changes: Partial<InstallContext> = {}): InstallContext => ({
  dir,
  files: [
    { path: 'AGENTS.md', content: bytes('rules\n'), region: true },
    { path: 'development/guide.md', content: bytes('guide\n'), region: false },
  ],
  pack: source,
  conn: { project: 'team/shop', user: 'kim' },
  agentId: 'KI01',
  now: new Date('2026-01-02T03:04:05.678Z'),
  git: { tracked: async () => false, ignored: async () => false },
  noCopy: false,
  ...changes,
});

const start = '<!-- oru-workflow:start t3 -->\n';
const end = '<!-- oru-workflow:end t3 -->\n';

describe('a plan', () => {
  // The second column is the expected action or, for broken marks, the error code. 'abc' lacks a
  // final line end and so gets two before the region; 'abc\r\n' gets one, and the added text takes
  // on CR LF. Marks that are indented, doubled, reversed or of another pack are refused.
  it.each([
    ['', 'append', `${start}rules\n${end}`],
    ['abc', 'append', `abc\n\n${start}rules\n${end}`],
    ['abc\r\n', 'append', `abc\r\n\r\n${start}rules\n${end}`.replace(/\r?\n/g, '\r\n')],
    [`mine\n${start}rules\n${end}mine`, 'same', undefined],
    [`${start}rules\n${end}`.replaceAll('\n', '\r\n'), 'same', undefined],
    [`${start}edited\n${end}`, 'skip', undefined],
    [`  ${start}rules\n${end}`, 'agents_region_malformed', undefined],
    [`${start}${start}${end}`, 'agents_region_malformed', undefined],
    [`${end}${start}`, 'agents_region_malformed', undefined],
    ['<!-- oru-workflow:start t4 -->\n', 'agents_region_malformed', undefined],
  ])('of a region in %j is %s', (text, outcome, after) => {
    const { cwd } = testProject({ 'AGENTS.md': text });
    const file = { path: 'AGENTS.md', content: bytes('rules\n'), region: true };
    try {
      const item = planPackFile('t3', cwd, file);
      expect([item.action, textOf(item.after)]).toEqual([outcome, after]);
    } catch (error) {
      // A failed expectation from the try block lands here as well. It does not carry the expected
      // code, so the row still fails.
      expect(error).toMatchObject({ code: outcome });
    }
  });

  it('writes what it shows, and finds nothing to do afterwards', async () => {
    // The ignore file has no final line end and the settings start with a byte order mark, so both
    // edge cases run through a full install.
    const { cwd, path, read } = testProject({
      '.gitignore': 'dist',
      '.oru/config.local.json': '\ufeff{"workflow": {"x": 1}, "theme": "dark"}',
    });
    const { plan } = await buildInstallPlan(contextOf(cwd));
    const written = [
      'AGENTS.md',
      'development/guide.md',
      '.oru/config.local.json',
      '.gitignore',
      '.oru/workflow.json',
    ];
    // The order is that of the plan's items, with the project record last.
    expect(writePlanFiles(plan!)).toEqual({ written, error: null });
    expect(read('.gitignore')).toBe('dist\n/.oru/config.local.json\n');
    expect(JSON.parse(read('.oru/config.local.json'))).toEqual({
      workflow: { x: 1, agent_id: 'KI01' },
      theme: 'dark',
    });
    // The time is 03:04:05.678 in the context; the record drops the milliseconds.
    expect(read('.oru/workflow.json')).toContain('"added": "2026-01-02T03:04:05Z"');

    // CR LF in the record must not count as a change.
    writeFileSync(path('.oru/workflow.json'), read('.oru/workflow.json').replaceAll('\n', '\r\n'));
    const git = { tracked: async () => false, ignored: async () => true };
    const again = await buildInstallPlan(contextOf(cwd, { git }));
    // Four items instead of five: git now reports the settings as ignored, so no item for
    // .gitignore is planned.
    expect(again.plan?.items.map(({ action }) => action)).toEqual(['same', 'same', 'same', 'same']);
  });

  it('keeps what it has recorded of a file that it leaves alone: an upgrade goes by it', async () => {
    const { cwd } = testProject();
    const first = (await buildInstallPlan(contextOf(cwd))).plan!;
    writePlanFiles(first);
    // Every pack file gets new content, so the installed ones differ and are skipped.
    const files = contextOf(cwd).files.map(file => ({ ...file, content: bytes('new\n') }));
    const { plan } = await buildInstallPlan(contextOf(cwd, { files }));
    for (const [path, entry] of first.record.files) {
      // The entry keeps the digest from the first install, not one of the new content, and is
      // marked as skipped.
      expect(plan!.record.files.get(path)).toEqual({ ...entry, skipped: true });
    }
  });

  it('tells all that stands against it at once', async () => {
    const { cwd, path } = testProject({ '.oru/config.local.json': '{"workflow": {"agent_id": "OLD1"}}' });
    const record: WorkflowProjectRecord = {
      format: 'oru-workflow-project/1',
      pack: { ...source, version: '1.0.0+oru.0' },
      gitlab: { project: 'team/other' },
      files: new Map(),
      agents: new Map([['KI01', { gitlab_user: 'lee', added: '2026-01-01T00:00:00Z' }]]),
      rebootstraps: [],
      initialization: null,
    };
    // Sets up the first three findings: an older pack version, another GitLab project, and KI01
    // held by lee while kim is installing.
    writeFileSync(path('.oru/workflow.json'), workflowRecordBytes(record));
    // A folder where the pack has a file.
    mkdirSync(path('development/guide.md'), { recursive: true });
    // Only this question fails. The one about tracking still answers, so the settings are read and
    // their other agent ID is found too.
    const ignored = () => Promise.reject(new Error('no git'));
    const context = contextOf(cwd, { git: { tracked: async () => false, ignored } });
    const { plan, findings } = await buildInstallPlan(context);
    expect(plan).toBeNull();
    expect(findings.map(({ code }) => code)).toEqual([
      'pack_differs',
      'gitlab_project_differs',
      'agent_id_taken',
      'not_a_regular_file',
      'local_agent_id_differs',
      'git_failed',
    ]);
  });

  it('brings nothing back that the template had brought', async () => {
    const { cwd } = testProject();
    const { plan } = await buildInstallPlan(contextOf(cwd, { noCopy: true }));
    // AGENTS.md is missing, yet with noCopy it is skipped rather than created; the record still
    // lists it.
    expect(plan?.items[0]).toMatchObject({ path: 'AGENTS.md', action: 'skip', before: null });
    expect(plan?.record.files.get('AGENTS.md')).toMatchObject({ region: true, skipped: true });
  });
});

// JavaScript puts integer-like keys of an object first, so a plain object would list "1234" before
// "0123". The Maps are filled out of order to show that the names are sorted as text, where "-"
// comes before "/".
it('lists the record in the order of its names, also where they are numbers', () => {
  const agent = { gitlab_user: 'kim', added: 'today' };
  const file = { digest };
  const text = textOf(
    workflowRecordBytes({
      format: 'oru-workflow-project/1',
      pack: source,
      gitlab: { project: 'team/shop' },
      files: new Map([
        ['a/b', file],
        ['a-b', file],
      ]),
      agents: new Map([
        ['1234', agent],
        ['KI01', agent],
        ['0123', agent],
      ]),
      rebootstraps: [],
      initialization: null,
    }),
  )!;
  const keys = ['"a-b"', '"a/b"', '"0123"', '"1234"', '"KI01"'];
  // Sorting the keys by their position in the text must leave the list as it is.
  expect([...keys].sort((a, b) => text.indexOf(a) - text.indexOf(b))).toEqual(keys);
  expect(text).not.toContain('rebootstraps');
});

describe('a path', () => {
  // The first eight are refused by their spelling alone; the last three depend on what is on disk.
  it.each([
    ['', 'bad_path'],
    ['/a', 'bad_path'],
    ['a//b', 'bad_path'],
    ['a/./b', 'bad_path'],
    ['a/', 'bad_path'],
    ['../a', 'bad_path'],
    ['..', 'bad_path'],
    ['a\\b', 'bad_path'],
    ['link/new', 'symlink_in_path'],
    ['folder', 'not_a_regular_file'],
    ['folder/file/new', 'not_a_directory'],
  ])('%j is refused: %s', (path, code) => {
    const { cwd, path: full } = testProject({ 'folder/file': '' });
    // The type matters on Windows only, where a junction needs no special rights.
    symlinkSync(full('folder'), full('link'), 'junction');
    expect(() => checkRepoPath(cwd, path)).toThrow(expect.objectContaining({ code }));
  });
});

describe('a file', () => {
  it('lands whole with its permissions, and never over another', () => {
    const { cwd, path, read } = testProject();
    exclusiveCreate(path('a/new'), bytes('all'), 0o600);
    expect(read('a/new')).toBe('all');
    // Windows does not keep these permission bits.
    if (process.platform !== 'win32') expect(statSync(path('a/new')).mode & 0o777).toBe(0o600);
    expect(() => exclusiveCreate(path('a/new'), bytes('other'), 0o644)).toThrow('미리보기 뒤 파일이 생겼다');
    // The refused write must leave neither changed content nor a temporary file behind.
    expect([read('a/new'), readdirSync(`${cwd}/a`)]).toEqual(['all', ['new']]);
  });

  it('is replaced only while it is what the plan read', () => {
    const { cwd, path, read } = testProject({ file: 'mine' });
    // `whole` is the content the plan saw, where null means that there was no file.
    const replace = (name: string, whole: string | null) =>
      replaceIfUnchanged(path(name), whole === null ? null : bytes(whole), bytes('new'), 0);
    expect(() => replace('file', 'planned')).toThrow('미리보기 뒤 파일이 바뀌었다');
    // The plan saw no file, but one is there now: that counts as changed too.
    expect(() => replace('file', null)).toThrow('미리보기 뒤 파일이 바뀌었다');
    // A file deleted since the plan is not brought back.
    expect(() => replace('deleted', 'planned')).toThrow('ENOENT');
    expect([read('file'), existsSync(path('deleted'))]).toEqual(['mine', false]);
    replace('file', 'mine');
    replace('absent', null);
    expect([read('file'), read('absent'), readdirSync(cwd).sort()]).toEqual([
      'new',
      'new',
      ['absent', 'file'],
    ]);
  });
});

it('names the project in the label policy, at its one place', () => {
  const line = '  "project_id": "<project-id>",\n';
  // In a replacement string `$&` would insert the matched text; here it must arrive literally.
  expect(textOf(fillLabelPolicy(bytes(`{\n${line}}`), 'shop$&'))).toBe('{\n  "project_id": "shop$&",\n}');
  expect(() => fillLabelPolicy(bytes(line + line), 'shop')).toThrow('occurs 2 times');
  // A quote would end the JSON string early, so the ID is refused, not escaped.
  expect(() => fillLabelPolicy(bytes(line), 'a"b')).toThrow('project_id "a\\"b"');
});
