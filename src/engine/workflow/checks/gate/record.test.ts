/*
 * Checks which stored project records are accepted and with which message others are refused. One
 * valid record serves as the base, and each refusing case replaces some of its top-level fields.
 * The messages are compared whole, so they also show which of several checks comes first.
 */
import { describe, expect, it } from 'vitest';
import { agentRegistration, isGitLabProjectPath, parseProjectRecord } from './record.ts';

const digest = `sha256:${'0'.repeat(64)}`;
const pack = {
  name: 't3',
  version: '1.0.0+oru.1',
  pack_digest: digest,
  corrections_digest: digest,
  distribution_digest: digest,
  source_revision: '',
};
const rebootstraps = [{ at: 't', reason: 'r', project_id: 'p', lock_digest: digest }];
const initialization = {
  record: {},
  issue: 3,
  approved_by: 'kim',
  approved_at: 't',
  approval: 'terminal',
  project_id: 'p',
  project_id_from: '--project-id',
};
const stored = {
  format: 'oru-workflow-project/1',
  pack,
  gitlab: { project: 'group/name' },
  files: { 'a/b.md': { digest }, 'AGENTS.md': { digest, region: true } },
  agents: { AB12: { gitlab_user: 'kim', added: 't' } },
  rebootstraps,
  initialization,
};
/**
 * Fields are replaced whole, not merged, which is why cases that change one nested value spread
 * the rest back in.
 */
const parse = (changes: object = {}) => parseProjectRecord(JSON.stringify({ ...stored, ...changes }));

describe('the project record', () => {
  it('is read, with its history as it stands', () => {
    const record = parse();
    expect(record).toMatchObject({ pack, gitlab: { project: 'group/name' }, rebootstraps, initialization });
    expect(record.files.get('AGENTS.md')).toEqual({ digest, region: true });
    expect(agentRegistration(record, 'AB12', 'kim')).toBeNull();
    // User names are compared exactly, so a different case of one letter makes another user.
    expect(agentRegistration(record, 'AB12', 'Kim')).toBe('other_user');
    expect(agentRegistration(record, 'CD34', 'kim')).toBe('not_registered');
  });

  // Where both the format and a pack key are wrong, the unknown key is reported, as keys are
  // checked first. The rebootstraps case keeps a good entry at index 0, so the blank reason is
  // reported at index 1. The last case fails because an upgrade must not carry issue 3.
  it.each<[object, string]>([
    [{ more: 1 }, 'json: unknown field "more"'],
    [{ format: 'x', pack: { ...pack, extra: 1 } }, 'json: unknown field "extra"'],
    [{ format: 'x' }, 'format "x", "oru-workflow-project/1"여야 한다'],
    [{ pack: null }, 'pack.name·pack.version이 없다'],
    [{ pack: { ...pack, corrections_digest: 'x' } }, 'pack digest "x"의 형식이 틀렸다'],
    [{ gitlab: { project: 'name' } }, 'gitlab.project가 GitLab 프로젝트 경로(그룹/이름)가 아니다'],
    [{ files: { '../x': { digest } } }, 'files의 경로 "../x"가 저장소 안 상대 경로가 아니다'],
    [{ files: { 'docs\\a.md': { digest } } }, 'files의 경로 "docs\\\\a.md"가 저장소 안 상대 경로가 아니다'],
    [{ files: { a: 1 } }, 'files["a"].digest의 형식이 틀렸다'],
    [{ agents: { ab12: {} } }, 'agents의 ID "ab12"가 대문자·숫자 네 글자가 아니다'],
    [{ agents: { AB12: {} } }, 'agents["AB12"].gitlab_user가 GitLab 사용자 이름이 아니다'],
    [
      { rebootstraps: [...rebootstraps, { ...rebootstraps[0], reason: ' ' }] },
      'rebootstraps[1]에 at·reason·project_id·lock_digest가 없거나 형식이 틀렸다',
    ],
    [{ initialization: { ...initialization, from: 'x' } }, 'initialization.from "x"'],
    [
      { initialization: { ...initialization, from: 'upgrade' } },
      'initialization에 issue·approved_by·approved_at·approval·project_id·project_id_from이 없거나 형식이 틀렸다',
    ],
  ])('refuses %j', (changes, reason) => {
    expect(() => parse(changes)).toThrow(new Error(`.oru/workflow.json: ${reason}`));
  });

  it('names a project by its path', () => {
    // The last path ends in a line break, which the name pattern must not overlook.
    const paths = ['group/name', 'a/b/c', 'name', 'group/../name', 'group//name', 'g/n\n'];
    expect(paths.filter(isGitLabProjectPath)).toEqual(['group/name', 'a/b/c']);
  });
});
