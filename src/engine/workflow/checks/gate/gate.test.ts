/*
 * Tests the way from a distribution manifest through the checks of two seals to the state of a
 * whole folder. The fixtures build on each other: a small manifest and two small schemas make a
 * pack, the pack makes the inputs, and a binding and a lock with matching digests are checked
 * against those. Each case then changes one thing and expects the message or codes that follow
 * from it. The gate tests work on real files in a temporary folder, because links and folders in
 * place of seals are part of what is tested.
 */
import { mkdir, mkdtemp, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import { parseStrictJson } from '../json/parse.ts';
import type { JsonObject } from '../json/value.ts';
import { type BootstrapGateReport, bootstrapGate } from './gate.ts';
import { bootstrapInputs } from './inputs.ts';
import { bindingPath, checkSeals, lockPath, sealDigest } from './seals.ts';
import { bootstrapGateResult, bootstrapGateText, gateStateTexts } from './texts.ts';

const hex = (digit: string, length: number) => digit.repeat(length);
const distributionDigest = `sha256:${hex('d', 64)}`;
/**
 * The surfaces stand out of order on purpose of the first test, which expects them sorted.
 */
const manifest = {
  distribution_digest: distributionDigest,
  release_version: '1.0.0',
  source_revision: hex('a', 40),
  enabled_consumer_surfaces: ['oru', 'cli'],
  project_binding: {
    bootstrap_entry: 'BOOTSTRAP.md',
    dc6_schema: 'binding.schema.json',
    dc7_schema: 'lock.schema.json',
  },
  outputs: [{ target: 'BOOTSTRAP.md' }],
};

/**
 * Each schema has just one rule that a case can break: a required key for the binding, an item
 * type for the lock.
 */
const schemas = new Map([
  ['binding.schema.json', { type: 'object', required: ['project_id'] }],
  [
    'lock.schema.json',
    { type: 'object', properties: { resources: { type: 'array', items: { type: 'string' } } } },
  ],
]);

/**
 * A string goes in as it stands, so a case can pass text that is no JSON; whatever else comes is
 * serialized first.
 */
const bytes = (value: unknown) => Buffer.from(typeof value === 'string' ? value : JSON.stringify(value));
/**
 * Changes replace whole top-level fields of the manifest, while the pinned digest stays. Changing
 * distribution_digest alone therefore makes the manifest and the pack disagree.
 */
const packWith = (changes: object = {}, pinned = distributionDigest) => ({
  manifest: bytes({ ...manifest, ...changes }),
  distributionDigest: pinned,
  // Throws for an unknown path, which lets a case see how a failing read is reported together with
  // the schema's name.
  original(path: string) {
    const schema = schemas.get(path);
    if (!schema) throw new Error(`workflow pack: no original of ${path}`);
    return bytes(schema);
  },
});
const inputs = () => bootstrapInputs(packWith());

/**
 * The detour through text is needed because sealDigest takes the parser's own object type, not a
 * plain object.
 */
const digestOf = (seal: object, leftOut = '') =>
  sealDigest(parseStrictJson(JSON.stringify(seal)) as JsonObject, leftOut);

const binding = { project_id: 'demo', sources: [] };
const firstSource = {
  manifest_digest: distributionDigest,
  source_revision: manifest.source_revision,
  release_version: '1.0.0',
};
/** A lock whose own digest is right whatever it says. */
const lockWith = (changes: object = {}) => {
  // The changes come last and so win over the defaults. The digest is then taken over the changed
  // lock before lock_digest is added, so a case with another project_id gives project_id_mismatch
  // alone and no lock_digest_mismatch beside it.
  const lock = { project_id: 'demo', binding_digest: digestOf(binding), sources: [firstSource], ...changes };
  return { ...lock, lock_digest: digestOf(lock) };
};

describe('the distribution manifest', () => {
  it('gives what seals are checked against', () => {
    expect(inputs()).toMatchObject({ releaseVersion: '1.0.0', consumers: ['cli', 'oru'] });
  });

  // A changed project_binding replaces the whole object. The START.md case has no schema keys
  // left, yet it gets the message about the entry, because the entry is checked before the schemas
  // are read.
  it.each<[object, string]>([
    [{ distribution_digest: '' }, 'distribution manifest: distribution_digest is missing'],
    [{ release_version: '1.0' }, 'distribution manifest: release_version "1.0" is not of its form'],
    [
      { enabled_consumer_surfaces: [] },
      'distribution manifest: enabled_consumer_surfaces is missing or empty',
    ],
    [{ enabled_consumer_surfaces: ['Web'] }, "distribution manifest: consumer 'Web' is not of its form"],
    [{ project_binding: null }, 'distribution manifest: project_binding is missing'],
    [
      { project_binding: { bootstrap_entry: 'START.md' } },
      'distribution manifest: bootstrap_entry "START.md", this procedure is BOOTSTRAP.md',
    ],
    [{ outputs: [{ target: 'x' }] }, 'distribution manifest: BOOTSTRAP.md is not one of its outputs'],
    [
      { project_binding: { ...manifest.project_binding, dc7_schema: 'gone.json' } },
      'schema gone.json: workflow pack: no original of gone.json',
    ],
    [
      { distribution_digest: `sha256:${hex('e', 64)}` },
      '팩의 distribution manifest가 팩이 고정한 원본과 다르다',
    ],
  ])('refuses %j', (changes, message) => {
    // Given an Error object, toThrow compares the whole message, where a string would match any
    // part of it.
    expect(() => bootstrapInputs(packWith(changes))).toThrow(new Error(message));
  });
});

describe('seals', () => {
  const check = (ours: unknown, theirs: unknown) => checkSeals(inputs(), bytes(ours), bytes(theirs));

  // The changed lock gets its extra key after its digest was taken, which is why only that digest
  // fails. The last case puts 1.0 in as text, since JSON.stringify would write it as 1.
  it.each<[string, unknown, unknown, string[]]>([
    ['that fit', binding, lockWith(), []],
    ['that are no JSON', '{', 'x', ['not_json', 'not_json']],
    ['that break their schemas', {}, lockWith({ resources: 1 }), ['schema:required', 'schema:type']],
    ['with another binding', { ...binding, sources: [1] }, lockWith(), ['binding_digest_mismatch']],
    ['with a changed lock', binding, { ...lockWith(), more: 1 }, ['lock_digest_mismatch']],
    [
      'of another distribution',
      binding,
      lockWith({ sources: [{}] }),
      ['manifest_digest_mismatch', 'source_revision_mismatch', 'release_version_mismatch'],
    ],
    ['of another project', binding, lockWith({ project_id: 'other' }), ['project_id_mismatch']],
    [
      'with a number that has more than one form',
      binding,
      JSON.stringify(lockWith()).replace('{', '{"n":1.0,'),
      ['not_json'],
    ],
  ])('%s', (_, ours, theirs, codes) => {
    // toEqual also fixes the order of the codes: those of the binding come before those of the
    // lock.
    expect(check(ours, theirs).map(({ code }) => code)).toEqual(codes);
  });

  it('say when they have more faults than are shown', () => {
    // All 150 items are numbers where the schema wants strings. Of these faults 100 are shown, and
    // one closing entry says that there are more, which makes 101.
    const found = check(binding, lockWith({ resources: Array(150).fill(0) }));
    expect(found).toHaveLength(101);
    expect(found.at(-1)).toMatchObject({ code: 'more_schema_findings', path: lockPath });
  });

  it('say both names when they are of two projects', () => {
    const [finding] = check(binding, lockWith({ project_id: 'b' }));
    expect(finding?.message).toBe('project_id가 다르다(project.yaml demo, lock.yaml b)');
  });
});

describe('the gate', () => {
  let folder: string;
  // Every test gets a folder of its own, so no seal of one test can change the state another one
  // sees.
  beforeEach(async () => {
    folder = await mkdtemp(join(tmpdir(), 'oru-gate-'));
  });
  afterEach(() => rm(folder, { recursive: true, force: true }));

  const put = async (path: string, value: unknown) => {
    await mkdir(dirname(join(folder, path)), { recursive: true });
    await writeFile(join(folder, path), bytes(value));
  };
  const facts = ({ state, findings }: BootstrapGateReport) => [state, ...findings.map(({ code }) => code)];
  // The gate catches what this throws and reports inputs_unavailable. An unexpected call thus
  // shows as that extra code in the findings, not as an error of the test.
  const unasked = () => {
    throw new Error('the inputs are not needed');
  };

  // The steps depend on their order: each adds to or overwrites what the earlier ones left in the
  // folder.
  it('follows a project from its start to its seals', async () => {
    expect(facts(await bootstrapGate(folder, unasked))).toEqual(['bootstrap-required']);
    await put('PROJECT-INITIALIZATION.md', '# Start');
    expect(facts(await bootstrapGate(folder, unasked))).toEqual(['uninitialized-target']);

    await put(bindingPath, binding);
    const partial = await bootstrapGate(folder, unasked);
    expect(partial).toMatchObject({ state: 'partial', binding: true, lock: false, project_id: 'demo' });
    expect(partial.findings).toMatchObject([{ code: 'missing', path: lockPath }]);
    expect(bootstrapGateText(partial)).toBe(
      `Bootstrap Gate(AGENTS.md §3.1): partial\n  ${gateStateTexts.partial}\n` +
        `    - ${lockPath} missing — 하나만 있다(partial bootstrap은 bootstrap-complete가 아니다)\n`,
    );
    expect(bootstrapGateResult(partial)).toMatchObject({
      status: 'blocked',
      findings: [{ code: 'state_partial' }, { code: 'missing' }],
    });

    await put(lockPath, lockWith());
    const complete = await bootstrapGate(folder, inputs);
    expect(bootstrapGateText(complete)).toContain('bootstrap-complete — project_id demo\n');
    expect(bootstrapGateResult(complete, 'seal')).toEqual({
      validator: 'seal',
      status: 'passed',
      findings: [],
    });

    // Both seals can be read by now, so the inputs are asked for at last, and their failure makes
    // even a fitting pair invalid.
    expect(facts(await bootstrapGate(folder, unasked))).toEqual(['invalid', 'inputs_unavailable']);
    await put(lockPath, lockWith({ project_id: 'other' }));
    expect(facts(await bootstrapGate(folder, inputs))).toEqual(['invalid', 'project_id_mismatch']);
  });

  it('takes no link for a seal, nor a folder', async () => {
    const elsewhere = join(folder, 'elsewhere');
    await mkdir(elsewhere);
    // The link type matters on Windows only, where a junction needs no special rights; other
    // platforms ignore it.
    await symlink(elsewhere, join(folder, '.agent-workflow'), 'junction');
    // One link in place of the parent folder spoils both seals, hence the code twice, although the
    // folder behind it is empty.
    expect(facts(await bootstrapGate(folder, unasked))).toEqual(['invalid', 'unreadable', 'unreadable']);

    await rm(join(folder, '.agent-workflow'));
    // With a file as parent, looking up a seal below it would find nothing. The parent is checked
    // first, so the state is invalid and not bootstrap-required.
    await put('.agent-workflow', 'a file');
    expect(facts(await bootstrapGate(folder, unasked))).toEqual(['invalid', 'unreadable', 'unreadable']);

    await rm(join(folder, '.agent-workflow'));
    await put(bindingPath, binding);
    // Not recursive: it relies on the parent folder that writing the binding has just made.
    await mkdir(join(folder, lockPath));
    const report = await bootstrapGate(folder, unasked);
    expect(report.findings).toMatchObject([{ code: 'unreadable', path: lockPath }]);
  });
});
