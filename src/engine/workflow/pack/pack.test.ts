/*
 * Checks the pack from sealing to reading: what the shipped pack holds, how damaged records and
 * bad corrections are refused, which known issues are found, and how canonical JSON and paths are
 * ordered. One record and its opened pack are built at the top and shared by the tests that only
 * read them. Tests that spoil something copy the record or call packSources again, so their
 * changes must stay out of the shared pair. Refusals are compared by message through problemOf.
 */
import { describe, expect, test } from 'vitest';
import { nextPackRecord, openedPack, packSources, replaceText } from '../../../../testing/workflow-packs.ts';
import { packCanonicalJson, sha256Digest } from './digest.ts';
import { readPackEntries } from './envelope.ts';
import type { WorkflowPackRecord } from './load.ts';
import type { WorkflowPack } from './pack.ts';
import { comparePaths } from './paths.ts';
import { makePackRecord, type PackSources, sealedRecord } from './seal.ts';

const record = makePackRecord(packSources());
const pack = openedPack(record);

const core = '.agent-workflow/standards/core/standard.md';
const registry = '.agent-workflow/registry/standards.yaml';

/**
 * Returns the message instead of throwing. A run that succeeds yields "none", which matches no
 * expected message, so a missing refusal fails the test and shows up plainly.
 */
function problemOf(run: () => unknown): string {
  try {
    run();
    return 'none';
  } catch (error) {
    return (error as Error).message;
  }
}

test('the shipped pack has no known issues, and keeps what was corrected apart from what was there', () => {
  expect(pack.knownIssues()).toEqual([]);
  expect(pack.version).toBe('1.0.0+oru.3');
  const text = (data: Uint8Array) => Buffer.from(data).toString('utf8');
  // The same path is read twice: content gives the corrected header, original the one from before
  // the correction.
  expect(text(pack.content(core))).toContain('**Version:** `1.2.0`');
  expect(text(pack.original(core))).toContain('**Version:** `1.0.0`');
  expect(pack.catalog().find(({ id }) => id === 'core')).toMatchObject({
    ...{ versionCorrected: true, originalVersion: '1.0.0', version: '1.2.0', corrected: true },
  });
  // The pack has this file but no original for it, so asking for one must throw rather than return
  // the corrected bytes.
  expect(problemOf(() => pack.original('.agent-workflow/rules/issue-authoring-rules.json'))).toContain(
    'workflow pack: no original of',
  );
});

test('the next pack differs in three files that projects receive', () => {
  const next = openedPack(nextPackRecord());
  const digests = (of: WorkflowPack) =>
    new Map(of.list().map(({ path }) => [path, sha256Digest(of.content(path))]));
  const [before, after] = [digests(pack), digests(next)];
  // Takes the paths of both packs, so a file that exists in just one of them counts as different:
  // its digest on the other side is undefined.
  const paths = [...new Set([...before.keys(), ...after.keys()])].sort(comparePaths);
  expect(next.version).toBe('1.0.0+oru.4');
  expect(paths.filter(path => before.get(path) !== after.get(path))).toEqual([
    '.gitlab/merge_request_templates/default.md',
    'development/decisions.md',
    'development/guide.md',
  ]);
});

test('one changed byte is noticed, wherever it lies', () => {
  const blob = Buffer.from(record.blob, 'base64');
  // Tries the first bytes one by one, then moves in steps of 61, and goes one by one again once it
  // is within the last 19 bytes. This covers both ends closely without opening the pack for each
  // byte between them.
  for (let at = 0; at < blob.length; at += at < 60 || at > blob.length - 20 ? 1 : 61) {
    const changed = Buffer.from(blob);
    // Flipping the lowest bit changes the byte whatever its value was, and the fresh copy keeps it
    // to one changed byte per round.
    changed[at]! ^= 1;
    const problem = problemOf(() => openedPack({ ...record, blob: changed.toString('base64') }));
    // Anchored at "pack:", so the change has to be caught while the envelope is opened; the later
    // digest checks begin with "workflow pack:" and would not match.
    expect(problem, `byte ${at}`).toMatch(/^pack: (?:blob does not start with|decrypt)/);
  }
});

// Each case returns only the fields it spoils, which are spread over the good record. The cases
// with sealedRecord seal their own payload, so they get past decryption and reach the checks on
// entries.
test.each<[string, (record: WorkflowPackRecord) => Partial<WorkflowPackRecord>, string]>([
  ['a short key', ({ b }) => ({ b: b.slice(1) }), 'workflow pack: the key halves are not 32 bytes each'],
  ['another version', ({ meta }) => ({ meta: { ...meta, version: '1.0.0+oru.9' } }), 'pack: decrypt: '],
  [
    'other corrections',
    ({ meta }) => ({ meta: { ...meta, corrections_digest: meta.pack_digest } }),
    'workflow pack: the corrections differ from the metadata',
  ],
  [
    'another digest',
    ({ meta }) => ({ meta: { ...meta, pack_digest: 'sha256:0' } }),
    `workflow pack: digest ${record.meta.pack_digest}, metadata says sha256:0`,
  ],
  [
    'a cut blob',
    ({ blob }) => ({ blob: Buffer.from(blob, 'base64').subarray(0, 51).toString('base64') }),
    'pack: blob is truncated',
  ],
  ['an empty payload', ({ meta }) => sealedRecord([], meta), 'workflow pack: no corrections.json'],
  [
    'a strange entry',
    ({ meta }) => sealedRecord([['x/y', Buffer.from('')]], meta),
    'workflow pack: unknown entry "x/y"',
  ],
])('a record with %s is refused', (_, change, problem) => {
  expect(problemOf(() => openedPack({ ...record, ...change(record) }))).toContain(problem);
});

test('entries that end too early, or come twice', () => {
  // One entry by hand: a four-byte length of 1, the name "a", another length of 1, the data "b",
  // ten bytes together. Cutting it to nine leaves a length that promises one byte of data with
  // none behind it.
  const entry = Buffer.from([0, 0, 0, 1, 0x61, 0, 0, 0, 1, 0x62]);
  expect(readPackEntries(entry)).toEqual(new Map([['a', Buffer.from('b')]]));
  expect(problemOf(() => readPackEntries(entry.subarray(0, 9)))).toBe('pack payload: truncated');
  expect(problemOf(() => readPackEntries(Buffer.concat([entry, entry])))).toBe(
    'pack payload: duplicate entry "a"',
  );
});

describe('corrections', () => {
  // Builds a function that makes one replacement in corrections.json, so that each case below
  // differs from a valid set in a single point.
  const change = (old: string, text: string) => (sources: PackSources) =>
    replaceText(sources.corrections, 'corrections.json', old, text);

  // The index in the messages counts from 0 while the ids count from 1, which is why
  // corrections[2] is "C-3".
  test.each<[string, (sources: PackSources) => void, string]>([
    [
      'a text that is not there so often',
      change('"count": 1', '"count": 2'),
      'old text occurs 1 times, want 2',
    ],
    [
      'a source that is missing',
      change('"source": "handover.md"', '"source": "x.md"'),
      'source x.md not found',
    ],
    [
      'a way out',
      change('"source": "handover.md"', '"source": "../x"'),
      'must be relative paths inside the pack',
    ],
    [
      'an unknown field',
      change('"count": 1', '"count": 1, "by": "me"'),
      'corrections[2] "C-3": unknown field "by"',
    ],
    ['the same id twice', change('"id": "C-2"', '"id": "C-1"'), 'corrections[1] "C-1": duplicate id'],
    [
      'another value than expected',
      change('"repo3"', '"repo4"'),
      'expect /research/symbolic_repository = "repo4"',
    ],
    [
      'a file that is there',
      change('"target": "oru/label-projection-project-policy.json"', '"target": "AGENTS.md"'),
      'the original already has this file',
    ],
    ['another pack', change('"t3"', '"t4"'), 'corrections: pack "t4", want "t3"'],
  ])('%s', (_, spoil, problem) => {
    // Taken anew for each case, because spoil changes the sources in place.
    const sources = packSources();
    spoil(sources);
    // The refusal already comes while the record is being made, so bad corrections do not get as
    // far as a stored pack.
    expect(problemOf(() => makePackRecord(sources))).toContain(problem);
  });
});

test('what documents say that is not so is known', () => {
  const sources = packSources();
  const { documents, corrections } = sources;
  const template = '.agent-workflow/skills/change/SKILL.md';
  const lines = [
    'See docs/missing.md and issue@0.9.0, issue@0.9.0.',
    'Example: docs/missing.md',
    'https://example.com/docs/missing.md ../../standards/core/standard.md issue@1.1.0 <name>.md',
  ];
  corrections.set(
    'change-skill.md',
    Buffer.from(`---\nname: change-delivery\nversion: 1.0.0\n---\n${lines.join('\n')}\n`),
  );
  replaceText(
    documents,
    '.agent-workflow/schemas/project-binding.schema.json',
    '"$id": "project',
    '"$id": "https://example.com/old',
  );
  replaceText(documents, '.agent-workflow/profiles/gitlab.json', '"1.0.0"', '"0.9.0"');
  // Raises the version in the registry only; the standard's own header still says 1.0.0, and the
  // two disagree.
  replaceText(
    documents,
    registry,
    '"id": "change",\n      "version": "1.0.0"',
    '"id": "change",\n      "version": "2.0.0"',
  );
  expect(openedPack(makePackRecord(sources)).knownIssues()).toEqual([
    { kind: 'missing_ref', path: template, line: 5, ref: 'docs/missing.md', detail: '' },
    {
      kind: 'schema_id_mismatch',
      path: '.agent-workflow/schemas/project-binding.schema.json',
      line: 3,
      ref: 'https://example.com/old-binding.schema.json',
      detail: 'file project-binding.schema.json',
    },
    {
      kind: 'stale_version_ref',
      path: template,
      line: 5,
      ref: 'issue@0.9.0',
      detail: 'registered issue 1.1.0',
    },
    {
      kind: 'version_mismatch',
      path: '.agent-workflow/profiles/gitlab.json',
      line: 0,
      ref: 'gitlab',
      detail: 'file 0.9.0, registry 1.0.0',
    },
    {
      kind: 'version_mismatch',
      path: '.agent-workflow/standards/change/standard.md',
      line: 0,
      ref: 'change',
      detail: 'header 1.0.0, registry 2.0.0',
    },
  ]);
});

// U+FF5E starts with byte EF in UTF-8 and the emoji with F0, so U+FF5E comes first; in UTF-16 the
// emoji starts with D83D, which is below FF5E. The value also shows that U+007F stays as it is
// while U+0001 is escaped.
test('canonical JSON sorts by UTF-8 and takes whole numbers only', () => {
  // In UTF-16 the emoji would stand first.
  expect(packCanonicalJson({ '\u{1f600}': 1, '\uff5e': ['\u007f\n\u0001'] })).toBe(
    '{"\uff5e":["\u007f\\n\\u0001"],"\u{1f600}":1}',
  );
  expect(problemOf(() => packCanonicalJson(1.5))).toBe('canonical json: non-integer number 1.5');
  // Half a surrogate pair has no UTF-8 form, so it must be refused rather than replaced silently.
  expect(problemOf(() => packCanonicalJson('\ud800'))).toContain('lone surrogate');
  // What lies under "a" comes before "a.md", although a plain string sort would put "a.md" first,
  // since "." (2E) is below "/" (2F). Capitals come before small letters.
  expect(['a.md', 'a/b/c.md', 'a/b', 'a/B'].sort(comparePaths)).toEqual(['a/B', 'a/b', 'a/b/c.md', 'a.md']);
});
