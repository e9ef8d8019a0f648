import { contractDigest } from '../../checks/compose/digest.ts';
import { type BootstrapInputs, checkSeals } from '../../checks/gate/seals.ts';
import { parseStrictJson } from '../../checks/json/parse.ts';
import type { CheckFinding } from '../../checks/results.ts';

/** The two files that seal a project, as they are written. */
export type SealTexts = {
  projectId: string;
  binding: string;
  lock: string;
  bindingDigest: string;
  lockDigest: string;
};

const projectIdForm = /^[a-z0-9][a-z0-9._-]*$/;

export const isProjectId = (text: string): boolean => projectIdForm.test(text);

/** The project_id that a GitLab project has unless somebody chooses another. */
export const projectIdFromPath = (path: string): { id: string; valid: boolean } => {
  const id = path.slice(path.lastIndexOf('/') + 1).toLowerCase();
  return { id, valid: isProjectId(id) };
};

/** The seal of a project, checked as the gate will check it. */
export const buildSeal = (
  inputs: BootstrapInputs | null,
  projectId: string,
): { seal: SealTexts; findings: [] } | { seal: null; findings: CheckFinding[] } => {
  const refused = (code: string, message: string) => ({ seal: null, findings: [{ code, message }] });
  if (!inputs) return refused('inputs_unavailable', 'bootstrap 입력(distribution manifest)이 없다');
  if (!isProjectId(projectId)) {
    const id = JSON.stringify(projectId);
    return refused(
      'project_id_invalid',
      `project_id ${id}가 schema pattern ${projectIdForm.source}에 맞지 않는다`,
    );
  }
  const binding = bindingText(inputs, projectId);
  const bindingDigest = digestOf(binding);
  const lockDigest = digestOf(lockText(inputs, projectId, bindingDigest, null));
  const lock = lockText(inputs, projectId, bindingDigest, lockDigest);
  const findings = checkSeals(inputs, Buffer.from(binding), Buffer.from(lock));
  if (findings.length > 0) return { seal: null, findings };
  return { seal: { projectId, binding, lock, bindingDigest, lockDigest }, findings: [] };
};

const digestOf = (text: string) => contractDigest(parseStrictJson(Buffer.from(text)));

// Written by hand, because the layout is fixed to the byte. All values are of forms that need no escapes.

const bindingText = ({ distributionDigest, consumers }: BootstrapInputs, projectId: string) => `{
  "binding_type": "project-binding",
  "project_id": "${projectId}",
  "sources": [
    {
      "scope_class": "project",
      "source_id": "workflow",
      "selector": {"kind": "manifest-digest", "value": "${distributionDigest}"}
    }
  ],
  "consumers": [${consumers.map(consumer => `"${consumer}"`).join(', ')}]
}
`;

/** Without its own digest it is the document that the digest is of. */
const lockText = (
  { releaseVersion, sourceRevision, distributionDigest }: BootstrapInputs,
  projectId: string,
  bindingDigest: string,
  lockDigest: string | null,
) => `{
  "lock_type": "resolved-project-lock",
  "project_id": "${projectId}",
  "binding_digest": "${bindingDigest}",
  "resolver": {"id": "bootstrap", "version": "1.0.0"},
  "sources": [
    {
      "scope_class": "project",
      "source_id": "workflow",
      "release_version": "${releaseVersion}",
      "source_revision": "${sourceRevision}",
      "manifest_digest": "${distributionDigest}"
    }
  ],
  "resources": []${lockDigest === null ? '' : `,\n  "lock_digest": "${lockDigest}"`}
}
`;
