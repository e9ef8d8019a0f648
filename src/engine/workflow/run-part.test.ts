/*
 * Starts a whole engine on a chosen pack file and checks that the offered tools, the status text
 * and the refusals agree. Each case fills a temporary folder, with the shared `packPlace.file`
 * pointing into it, before the engine starts. The status text then serves as the reference:
 * without a usable pack, the errors of a command and of the form for new projects have to be found
 * in it.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, expect, test } from 'vitest';
import { TestEngine } from '../../../testing/engine.ts';
import { nextPackRecord, packSources, writePackFile } from '../../../testing/workflow-packs.ts';
import { workflowPrompt } from '../../shared/workflow/prompt.ts';
import { packPlace } from './pack/load.ts';
import { makePackRecord } from './pack/seal.ts';

const shippedPlace = packPlace.file;
let engine: TestEngine;
let folder: string;
// `packPlace` is one object shared by the cases, so its path is put back first, before a step that
// could fail. The engine closes before its pack folder is removed.
afterEach(async () => {
  packPlace.file = shippedPlace;
  await engine.close();
  rmSync(folder, { recursive: true });
});

/**
 * Only the digest in `meta` is changed, so the record can still be read and it is the comparison
 * of digests that fails.
 */
const damaged = () => {
  const record = makePackRecord(packSources());
  return { ...record, meta: { ...record.meta, pack_digest: 'sha256:0' } };
};

test.each<[string, (folder: string) => void, boolean, string]>([
  ['no pack', () => {}, false, '이 빌드에는 워크플로우 팩이 없습니다.'],
  [
    'a damaged pack',
    folder => void writePackFile(folder, damaged()),
    false,
    '상태를 읽지 못했습니다: workflow pack: digest sha256:',
  ],
  [
    'half a file',
    folder => writeFileSync(join(folder, 'workflow-pack.json'), '{"a":"c2VjcmV0'),
    false,
    '상태를 읽지 못했습니다: workflow pack: the record is damaged',
  ],
  [
    'the next pack',
    folder => void writePackFile(folder, nextPackRecord()),
    true,
    '팩: t3 1.0.0+oru.4\n이 저장소: init 안 됨 (',
  ],
])('an engine with %s', async (_, prepare, offered, status) => {
  folder = mkdtempSync(join(tmpdir(), 'oru-pack-'));
  packPlace.file = join(folder, 'workflow-pack.json');
  prepare(folder);
  engine = await TestEngine.start();
  // The second reply is for the doctor command, which reaches a model only when the pack is
  // usable.
  engine.models.script([{ text: 'Done.' }, { text: 'Done.' }]);
  const session = await engine.newSession();
  await engine.run(session, 'hello').done();
  // The capture drops the prefix, so "WorkflowMR" gives "MR". The comparison below also fixes the
  // order in which the tools are offered.
  const named = JSON.stringify(engine.models.requests.at(-1)!.body).matchAll(/"name":"Workflow(\w+)"/g);
  const tools = ['Show', 'Issue', 'MR', 'Pipeline', 'Setup', 'New'];
  expect([...named].map(([, name]) => name)).toEqual(offered ? tools : []);
  const request = { type: 'workflow.status', requestId: 'w1', cwd: engine.folder, verbose: false } as const;
  const { text } = await engine.ask(request, 'workflow.statusText');
  expect(text).toContain(status);
  // Without the tools a command is answered with the same reason, and no model is asked.
  const { error, refused = false } = await engine.run(session, workflowPrompt('doctor')!).done();
  expect(refused).toBe(!offered);
  if (offered) return;
  expect(text).toContain(error);
  // So is the form for new projects, whatever it asks for.
  const place = { cwd: engine.folder, requestId: 'w2' };
  const { options } = await engine.ask(
    { type: 'workflow.options', host: '', ...place },
    'workflow.formOptions',
  );
  const choice = { kind: 'personal' } as const;
  const project = { name: 'a', subdir: true, choice, goal: '', plan: true, approved: false };
  const made = await engine.ask({ type: 'workflow.create', request: project, ...place }, 'workflow.report');
  for (const problem of [options.problem, made.error]) expect(text).toContain(problem);
});
