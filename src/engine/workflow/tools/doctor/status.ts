/*
 * Gathers how far a folder has come with the workflow and gives it both as a structured view and
 * as Korean text drawn from the same values. The project record is read first; whether it was
 * found, absent or unreadable decides the state line and whether the folders below are searched,
 * while the bootstrap gate runs in all three cases. The rendering function narrows a full pack to
 * the few facts needed and returns just the text.
 */
import { messageOf } from '../../../../shared/errors.ts';
import { type BootstrapGateReport, bootstrapGate } from '../../checks/gate/gate.ts';
import { bootstrapInputs } from '../../checks/gate/inputs.ts';
import { readProjectRecord } from '../../checks/gate/record.ts';
import type { BootstrapInputs } from '../../checks/gate/seals.ts';
import { bootstrapGateText } from '../../checks/gate/texts.ts';
import type { WorkflowPack } from '../../pack/pack.ts';
import { projectsBelow } from '../folder.ts';

/** What the status says about the pack of this build. */
export type PackFacts = Pick<WorkflowPack, 'version' | 'distributionDigest' | 'packDigest'> & {
  name: string;
  inputs: () => BootstrapInputs;
};

export type WorkflowStatusView = {
  packs: { name: string; version: string; distribution_digest: string; pack_digest: string }[];
  dir: string;
  /** The folder has a record that can be read. */
  initialized: boolean;
  /** Its GitLab project, or empty. */
  project: string;
  /**
   * Empty unless reading the record failed; initialized is false in that case, too.
   */
  recordError: string;
  bootstrap: BootstrapGateReport;
  text: string;
};

/** How far a folder has come. Whatever is broken in it is told, never thrown. */
export async function workflowStatusView(
  pack: PackFacts,
  dir: string,
  verbose: boolean,
): Promise<WorkflowStatusView> {
  const { name, version, distributionDigest, packDigest } = pack;
  let recordError = '';
  // An absent record and a failed read both end as null here, so recordError is what tells them
  // apart further down.
  const record = await readProjectRecord(dir).catch(error => {
    recordError = messageOf(error);
    return null;
  });
  const bootstrap = await bootstrapGate(dir, pack.inputs);
  const project = record?.gitlab.project ?? '';
  let state = 'init 안 됨';
  if (record) state = `init됨 — ${project}`;
  else if (recordError) state = `init 기록을 읽지 못함 — ${recordError}`;
  // A record that exists but cannot be read must not be followed by a hint to other folders, so
  // the search runs only when there is no record and no error.
  const below = record || recordError ? [] : await projectsBelow(dir);
  const text = [
    `팩: ${name} ${version}`,
    ...(verbose
      ? [...sourceLine(pack), `  원본 digest: ${distributionDigest}`, `  보정본 digest: ${packDigest}`]
      : []),
    `이 저장소: ${state} (${dir})`,
    ...(below.length > 0 ? [`아래 폴더의 워크플로우 프로젝트: ${below.join(', ')}`] : []),
    bootstrapGateText(bootstrap),
  ].join('\n');
  return {
    packs: [{ name, version, distribution_digest: distributionDigest, pack_digest: packDigest }],
    dir,
    initialized: record !== null,
    project,
    recordError,
    bootstrap,
    text,
  };
}

/**
 * Drops just its own line when the inputs throw, so the verbose text still shows both digests.
 */
function sourceLine({ inputs }: PackFacts): string[] {
  try {
    const { releaseVersion, sourceRevision } = inputs();
    return [`  원본: ${releaseVersion} (커밋 ${sourceRevision})`];
  } catch {
    return [];
  }
}

export async function renderWorkflowStatus(
  pack: WorkflowPack,
  dir: string,
  verbose: boolean,
): Promise<string> {
  const { name, version, distributionDigest, packDigest } = pack;
  // The inputs stay behind a function so that bootstrapInputs runs when the view asks for them,
  // within the try of sourceLine for one, and not while these facts are put together.
  const facts = { name, version, distributionDigest, packDigest, inputs: () => bootstrapInputs(pack) };
  return (await workflowStatusView(facts, dir, verbose)).text.trimEnd();
}
