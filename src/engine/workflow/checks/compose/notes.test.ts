import { describe, expect, it } from 'vitest';
import { GlabError } from '../../gitlab/errors.ts';
import type { IssueNote, IssueRecord } from '../../gitlab/records.ts';
import { noteCommand, writeCheckedNote } from './notes.ts';
import { type IssueClient, readIssueForAgent, renderIssueForAgent } from './read-issue.ts';

const issue: IssueRecord = {
  iid: 7,
  title: '제목',
  body: 'text',
  state: 'opened',
  labels: ['bug', 'agent::AB12'],
  updatedAt: 't2',
};
const note = (id: number, body: string, changes: Partial<IssueNote> = {}): IssueNote => ({
  id,
  body,
  system: false,
  author: 'kim',
  createdAt: 't1',
  updatedAt: 't1',
  ...changes,
});

/** An Issue that keeps its notes as GitLab does: without blanks around them, here with other line ends. */
const gitLab = (changes: Partial<IssueClient> = {}, notes: IssueNote[] = []): IssueClient => ({
  read: async () => issue,
  notes: async () => notes,
  note: async (_, body) => notes.push(note(notes.length + 1, body.trim().replaceAll('\n', '\r\n'))),
  ...changes,
});
const fail = (error: Error) => async () => {
  throw error;
};
const unreachable = new GlabError('gitlab_unreachable', '연결할 수 없다');
const secret = new Error('fetch https://kim:hunter2@gitlab.test/x');

describe('a note', () => {
  it.each<[string, string, IssueClient, boolean, string[]]>([
    ['is written and read back', ' a\nb\n', gitLab(), true, ['note_written']],
    ['is not empty', ' \n', gitLab(), false, ['empty_note']],
    [
      'holds no audit marker',
      'x agent-workflow-lifecycle-audit:v1:end --> y',
      gitLab(),
      false,
      ['note_contains_audit_marker'],
    ],
    ['holds no command', 'done\n/close', gitLab(), false, ['note_contains_quick_action']],
    ['needs its Issue', 'a', gitLab({ read: fail(unreachable) }), false, ['gitlab_unreachable']],
    ['may be lost', 'a', gitLab({ note: fail(unreachable) }), true, ['write_outcome_unknown']],
    ['is looked for', 'a', gitLab({ note: async () => 9 }), true, ['note_readback_missing']],
    ['is compared', 'a', gitLab({ note: async () => 1 }, [note(1, 'b')]), true, ['note_readback_mismatch']],
    ['may not be readable', 'a', gitLab({ notes: fail(secret) }), true, ['glab_failed']],
  ])('%s', async (_, text, client, wrote, codes) => {
    const report = await noteCommand(client, 7, text);
    expect(report).toMatchObject({ mode: 'note', issue: 7, wrote });
    expect(report.results.flatMap(({ findings }) => findings.map(({ code }) => code))).toEqual(codes);
    expect(report.status === 'passed').toBe(codes[0] === 'note_written');
    expect(JSON.stringify(report)).not.toContain('hunter2');
  });

  it('tells whether a write was tried', async () => {
    expect(await writeCheckedNote(gitLab(), 7, '')).toMatchObject({ tried: false });
    expect(await writeCheckedNote(gitLab(), 7, 'a')).toMatchObject({
      tried: true,
      result: { status: 'passed' },
    });
  });
});

describe('an Issue for the model', () => {
  it('is one JSON text', async () => {
    const notes = [
      note(1, 'changed the label', { system: true }),
      note(2, 'first'),
      note(3, 'second', { updatedAt: 't3' }),
    ];
    expect(renderIssueForAgent(await readIssueForAgent(gitLab({}, notes), 7, true))).toBe(`{
  "iid": 7,
  "title": "제목",
  "state": "opened",
  "labels": [
    "bug",
    "agent::AB12"
  ],
  "updated_at": "t2",
  "contract_error": "missing_issue_contract_marker",
  "body": "text",
  "notes": [
    {
      "id": 2,
      "author": "kim",
      "created_at": "t1",
      "body": "first"
    },
    {
      "id": 3,
      "author": "kim",
      "created_at": "t1",
      "edited": true,
      "body": "second"
    }
  ]
}
`);
  });

  it('says what its contract says', async () => {
    const body =
      '<!-- agent-workflow-contract:v1:start\n{"workflow":{"state":"draft"}}\nagent-workflow-contract:v1:end -->';
    const client = gitLab({ read: async () => ({ ...issue, body, labels: [] }), notes: fail(secret) });
    const read = await readIssueForAgent(client, 7, false);
    expect(read).toMatchObject({ contractState: 'draft', contractOwner: 'None', contractError: '' });
    expect(renderIssueForAgent(read)).toContain('"labels": [],');
    await expect(readIssueForAgent(client, 7, true)).rejects.toThrow(/^#7 댓글을 읽지 못했다: (?!.*hunter2)/);
  });
});
