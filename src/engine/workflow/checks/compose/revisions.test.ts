import { expect, it } from 'vitest';
import { parseStrictJson } from '../json/parse.ts';
import type { JsonObject } from '../json/value.ts';
import { contractCanonicalJson, contractDigest } from './digest.ts';
import { checkCreateState, checkRevision, checkWrittenContract, semanticRevision } from './revisions.ts';

const contract = (revision: string, predecessor: string | null, changes: object = {}) => {
  const contract_metadata = { semantic_revision: revision, predecessor_revision: predecessor };
  const workflow = { state: 'draft', owner: 'agent::AB12' };
  return parseStrictJson(
    JSON.stringify({ title: 'a', workflow, contract_metadata, ...changes }),
  ) as JsonObject;
};

const bump = 'same_revision_content_mutation_requires_semantic_revision_bump';

it.each<[string, JsonObject, JsonObject | null, string[]]>([
  ['a first revision', contract('r1', null), null, []],
  ['a later revision without a first', contract('r2', 'r1'), null, ['stale_contract']],
  ['the next revision', contract('r2', 'r1', { title: 'b' }), contract('r1', null), []],
  [
    'another state only',
    contract('r1', null, { workflow: { owner: 'agent::AB12', blocked_reason: 'x', state: 'triage' } }),
    contract('r1', null),
    [],
  ],
  ['another title', contract('r1', null, { title: 'b' }), contract('r1', null), [bump]],
  ['another owner', contract('r1', null, { workflow: {} }), contract('r1', null), [bump]],
  ['a revision left out', contract('r3', 'r2'), contract('r1', null), ['stale_contract']],
])('judges %s', (_, next, current, codes) => {
  expect(checkRevision(next, current, semanticRevision(current))).toEqual(codes);
});

it('begins with a draft', () => {
  expect(checkCreateState(contract('r1', null))).toMatchObject({ status: 'passed', transaction: 'create' });
  expect(checkCreateState(contract('r1', null, { workflow: { state: 'ready' } }))).toMatchObject({
    status: 'failed',
    violations: ['create_requires_initial_draft_state'],
  });
});

it('writes a document in one way', () => {
  const json =
    '{"\u{1f600}":-0,"\uff5e":[1.50,1E2,-1e999,12345678901234567890],"a":"\\u0001\\b\\"\\\\\\/\u007f가","":{}}';
  const canonical =
    '{"":{},"a":"\\u0001\\b\\"\\\\/\u007f가","\uff5e":[1.5,100.0,-Infinity,12345678901234567890],"\u{1f600}":0}';
  expect(contractCanonicalJson(parseStrictJson(json))).toBe(canonical);
});

it('knows what it wrote', () => {
  const read = (json: string) => parseStrictJson(json) as JsonObject;
  const written = read('{"a":1.0,"b":2}');
  const check = (json: string) => checkWrittenContract(written, read(json), contractDigest(written));
  expect(check('{"b":2,"a":1.0}')).toEqual([]);
  expect(check('{"a":1,"b":2}')).toEqual(['post_write_candidate_digest_mismatch']);
  expect(check('{"a":2,"b":2}')).toEqual([
    'post_write_candidate_digest_mismatch',
    'post_write_contract_semantic_identity_mismatch',
  ]);
});
