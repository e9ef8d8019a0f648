/*
 * Tests the seals from building to landing on disk, with real files in test projects. Two seals
 * made from the same pack inputs, `shop` and `store`, are shared by the cases and stand for the
 * state before and after a replacement. The writing cases check both the error and what is left in
 * the folder, since a refused or failed write must leave earlier content alone. The last two cases
 * cover the list of changes and the forms of project names, without writing anything.
 */
import { existsSync, readdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { beforeAll, describe, expect, it } from 'vitest';
import { testProject } from '../../../../../testing/project.ts';
import { openedPack, packSources } from '../../../../../testing/workflow-packs.ts';
import { bootstrapGate } from '../../checks/gate/gate.ts';
import { bootstrapInputs } from '../../checks/gate/inputs.ts';
import { type BootstrapInputs, bindingPath, lockPath } from '../../checks/gate/seals.ts';
import type { CompiledSchema } from '../../checks/schema/index.ts';
import { makePackRecord } from '../../pack/seal.ts';
import { buildSeal, projectIdFromPath, type SealTexts } from './build.ts';
import { previousLockDigest, sealChanges } from './changes.ts';
import { readSealFiles, writeSeal } from './write.ts';

let inputs: BootstrapInputs;
let shop: SealTexts;
let store: SealTexts;
// Only the project name differs between the two seals, so any other difference seen in a case
// comes from the digests that depend on it.
beforeAll(() => {
  inputs = bootstrapInputs(openedPack(makePackRecord(packSources())));
  shop = buildSeal(inputs, 'shop').seal!;
  store = buildSeal(inputs, 'store').seal!;
});

describe('the seals', () => {
  it('make a project complete, also with the line ends of git for Windows', async () => {
    const { cwd, path, read } = testProject();
    writeSeal(cwd, shop, inputs);
    const complete = { state: 'bootstrap-complete', project_id: 'shop' };
    expect(await bootstrapGate(cwd, () => inputs)).toMatchObject(complete);
    expect(readdirSync(path('.agent-workflow')).sort()).toEqual(['lock.yaml', 'project.yaml']);
    // The digests are taken from parsed JSON, where a line end between tokens has no meaning, so
    // the rewritten files still have to match.
    for (const file of [bindingPath, lockPath]) {
      writeFileSync(path(file), read(file).replaceAll('\n', '\r\n'));
    }
    expect(await bootstrapGate(cwd, () => inputs)).toMatchObject(complete);
  });

  it('are replaced together, or not at all', () => {
    const { cwd, path, read } = testProject();
    writeSeal(cwd, shop, inputs);
    const { binding, lock } = readSealFiles(cwd);
    // The binding is the one on disk, but the lock is not: one stale file is enough to refuse
    // both.
    expect(() => writeSeal(cwd, store, inputs, binding, Buffer.from('{}'), true)).toThrow(
      `${lockPath}: 확인 뒤 파일이 바뀌었다`,
    );
    // A null for a file that exists means that it appeared after the decision to replace, which
    // has a message of its own.
    expect(() => writeSeal(cwd, store, inputs, binding, null, true)).toThrow('생기거나 없어졌다');
    // This lock names `shop` and the digest of its binding, so it contradicts the binding of
    // `store`. The check runs on temporaries, before either seal is touched.
    const spoilt = { ...store, lock: shop.lock };
    expect(() => writeSeal(cwd, spoilt, inputs, binding, lock, true)).toThrow('cross-check 실패');
    expect([read(bindingPath), read(lockPath)]).toEqual([shop.binding, shop.lock]);

    writeSeal(cwd, store, inputs, binding, lock, true);
    expect([read(bindingPath), read(lockPath)]).toEqual([store.binding, store.lock]);
    // With one seal gone and null given for it, a replacement is still allowed: the binding is
    // renamed over and the lock is newly created.
    rmSync(path(lockPath));
    writeSeal(cwd, shop, inputs, Buffer.from(store.binding), null, true);
    expect([read(bindingPath), read(lockPath)]).toEqual([shop.binding, shop.lock]);
  });

  it('are put back when somebody else writes one meanwhile', () => {
    const { cwd, path, read } = testProject({ [bindingPath]: shop.binding });
    // Writes a foreign lock in the middle of the checks, after the look at what exists and before
    // anything is put in place. No earlier refusal can catch it.
    const validate: CompiledSchema['validate'] = value => {
      writeFileSync(path(lockPath), 'theirs');
      return inputs.lockSchema.validate(value);
    };
    const lockSchema = { validate } as CompiledSchema;
    const replace = () =>
      writeSeal(cwd, store, { ...inputs, lockSchema }, Buffer.from(shop.binding), null, true);
    expect(replace).toThrow(`${lockPath}: 이미 있다`);
    // The binding had already been replaced and comes back; the foreign lock stays, because only
    // files that this call placed are undone.
    expect([read(bindingPath), read(lockPath)]).toEqual([shop.binding, 'theirs']);
    expect(readdirSync(path('.agent-workflow')).sort()).toEqual(['lock.yaml', 'project.yaml']);
  });

  it('leave a folder as it was when they may not land there', () => {
    // A single existing seal blocks a first write of both, and no binding or temporary may appear
    // beside it.
    const { cwd, path } = testProject({ [lockPath]: 'mine', 'elsewhere/file': '' });
    expect(() => writeSeal(cwd, shop, inputs)).toThrow(`${lockPath}: 이미 있다`);
    expect(readdirSync(path('.agent-workflow'))).toEqual(['lock.yaml']);

    // Now the folder is missing, so the write makes it for its temporaries and has to remove it
    // again after the failed check.
    rmSync(path('.agent-workflow'), { recursive: true });
    expect(() => writeSeal(cwd, { ...shop, lock: store.lock }, inputs)).toThrow('cross-check 실패');
    expect(existsSync(path('.agent-workflow'))).toBe(false);

    // The `junction` type matters on Windows alone, where it needs no special right as a symbolic
    // link can; other platforms ignore it.
    symlinkSync(path('elsewhere'), path('.agent-workflow'), 'junction');
    expect(() => writeSeal(cwd, shop, inputs)).toThrow('심볼릭 링크');
    expect(readdirSync(path('elsewhere'))).toEqual(['file']);
  });
});

it('says field by field what a replacement changes, and repeats nothing strange', () => {
  const changes = (binding: string | null, lock: string | null) =>
    sealChanges(
      binding === null ? null : Buffer.from(binding),
      lock === null ? null : Buffer.from(lock),
      store,
    );
  // Version, revision, manifest digest and consumers are equal in both seals and therefore not
  // listed.
  expect(changes(shop.binding, shop.lock)).toEqual([
    { field: 'project.yaml project_id', before: 'shop', after: 'store' },
    { field: 'lock.yaml project_id', before: 'shop', after: 'store' },
    { field: 'lock.yaml binding_digest', before: shop.bindingDigest, after: store.bindingDigest },
    { field: 'lock.yaml lock_digest', before: shop.lockDigest, after: store.lockDigest },
  ]);
  // All nine fields are listed: three of a binding that is absent and six of a lock that is there
  // but does not parse.
  expect(changes(null, 'no JSON').map(({ before }) => before)).toEqual([
    ...Array(3).fill('(없음)'),
    ...Array(6).fill('(읽지 못함)'),
  ]);
  // The space in `a shop` fits no known form, so the value is withheld, while an empty list is a
  // known form and is shown. The lock is already that of `store` and adds nothing.
  const strange = shop.binding.replace('"shop"', '"a shop"').replace(/"consumers.*\]/, '"consumers": []');
  expect(changes(strange, store.lock)).toEqual([
    { field: 'project.yaml project_id', before: '(형식 밖 값)', after: 'store' },
    { field: 'project.yaml consumers', before: '[]', after: '[cli, desktop]' },
  ]);
  expect(previousLockDigest(Buffer.from(shop.lock))).toBe(shop.lockDigest);
  // In upper case the key itself becomes `LOCK_DIGEST`, so no digest is found under the name
  // looked for.
  expect(previousLockDigest(Buffer.from(shop.lock.toUpperCase()))).toBe('');
});

it('takes only well-formed names of projects', () => {
  // The last part of the path counts, in lower case; the group `Team` is dropped.
  expect(projectIdFromPath('Team/My.Shop')).toEqual({ id: 'my.shop', valid: true });
  expect(projectIdFromPath('team/_shop').valid).toBe(false);
  // An upper case letter, a leading dot and an empty text each fail at the first character of the
  // pattern.
  for (const id of ['Shop', '.shop', '']) {
    expect(buildSeal(inputs, id).findings).toMatchObject([{ code: 'project_id_invalid' }]);
  }
});
