/*
 * Tells whether a folder can be given to a member, and lists the ones that could be. Both rest on
 * the same test, a regular file .oru/workflow.json in the folder, so what is listed also passes
 * checkMemberFolder as long as the disk stays the same. Nothing is remembered between calls.
 */
import { statSync } from 'node:fs';
import { join } from 'node:path';
import { type FolderEntry, folderEntries } from '../../../node/folder-entries.ts';

export const workgroupUsageText =
  '워크그룹: /workgroup create --back <담당>=<폴더>[@<모델>] … (예: developer-backend-go=./api@모델id tester=./web) · --yes를 붙이면 계획을 보이고 확인 없이 바로 시작합니다 · <담당>=new:<이름>은 새 워크플로우 프로젝트를 먼저 만듭니다(--group <경로>·--personal·--new-group <경로>, new:<그룹>/<이름>, new:~/<이름>, --host, --session-agent) · 만든 뒤에는 /workgroup add [n] [--yes] …, /workgroup remove <별칭> — 폴더마다 자기 워크플로우 프로젝트여야 합니다';

/**
 * stat follows links, so a link to a folder counts as one. Any failure, such as a missing path,
 * gives false instead of throwing.
 */
const isA = (kind: 'isFile' | 'isDirectory', path: string) => {
  try {
    return statSync(path)[kind]();
  } catch {
    return false;
  }
};

const isWorkflowProject = (folder: string): boolean => isA('isFile', join(folder, '.oru', 'workflow.json'));

/** Why nobody can work in the folder; null when somebody can. */
export function checkMemberFolder(folder: string): string | null {
  if (!isA('isDirectory', folder)) return `폴더가 아닙니다: ${folder}`;
  return isWorkflowProject(folder)
    ? null
    : `${folder} 폴더는 워크플로우 프로젝트가 아닙니다(.oru/workflow.json이 없습니다 — 그 폴더에서 /workflow init을 하거나 다른 폴더를 고르세요)`;
}

/** The projects below a folder, two levels deep. One within another is that one's own business. */
export function listWorkflowProjects(folder: string, depth = 2): string[] {
  // Stays empty when the folder cannot be read, so one unreadable folder does not stop the search
  // in the others.
  let entries: FolderEntry[] = [];
  try {
    entries = folderEntries(folder);
  } catch {
    // Nothing that could be chosen.
  }
  return entries
    .filter(entry => entry.isDirectory() && !entry.name.startsWith('.') && entry.name !== 'node_modules')
    .flatMap(({ name }) => {
      const path = join(folder, name);
      if (isWorkflowProject(path)) return [name];
      // Depth 2 reaches "group/web"; on that level depth is 1 and "a/b/deep" is not looked for.
      // Inner paths get the parent's name in front, so they stay relative to the folder first
      // asked about.
      return depth > 1 ? listWorkflowProjects(path, depth - 1).map(inner => join(name, inner)) : [];
    })
    .sort();
}

export function workflowProjectsText(folder: string): string {
  // As they can be typed.
  const found = listWorkflowProjects(folder).map(path => (/\s/.test(path) ? `"${path}"` : path));
  return found.length > 0
    ? `워크그룹: 아래 폴더의 워크플로우 프로젝트 — ${found.join(' · ')}\n  ${workgroupUsageText}`
    : `워크그룹: 아래 폴더(2단계까지)에 워크플로우 프로젝트(.oru/workflow.json)가 없습니다 — 담당마다 자기 프로젝트 폴더가 필요합니다. ${workgroupUsageText}`;
}
