/*
 * Turns the typed member specs into a plan of folders, names and models, and renders that plan as
 * the lines the user reads. parseMemberSpecs takes one word at a time: readSpec cuts it up, then
 * model, persona, folder and double use are checked in that order. Most problems end the whole
 * parse with one error text, whereas an existing folder that is unfit only adds its reason to the
 * skipped ones. Sets and lists built up in the loop make the outcome depend on the order of the
 * words.
 */
import { relative, resolve } from 'node:path';
import { checkPersona } from '../../personas/catalogue.ts';
import { realPathThroughAncestor } from '../../places/paths.ts';
import { type NewMemberProject, placeNewMember } from './new-projects.ts';
import { type WorkgroupOptions, wordsOf } from './options.ts';
import { checkMemberFolder, workgroupUsageText } from './projects.ts';

/** Somebody who is to work in the background; an empty model is the default one. */
export type BackgroundMember = { role: string; dir: string; name: string; model: string };

export type ParsedMembers =
  { members: BackgroundMember[]; news: NewMemberProject[]; skipped: string[] } | { error: string };

export type SpecContext = {
  /** The orchestrator's own. */
  folder: string;
  /** The same for all members of a plan, and no other. */
  suffix: string;
  /**
   * Folders that differ only in upper and lower case count as one. draftPlan sets it on Windows.
   */
  ignoresCase: boolean;
  models: readonly string[];
  /** Where new projects go; null when nobody can make any. */
  place: WorkgroupOptions | null;
};

const memberName = (role: string, suffix: string): string => `${role.trim()}-${suffix}`;

/** Reads "role=folder@model" or "role=new:project@model" for each member. A folder that cannot be used leaves out its member, not the plan. */
export function parseMemberSpecs(specs: string, context: SpecContext): ParsedMembers {
  const { folder, suffix, ignoresCase, models, place } = context;
  // A link to a folder is that folder: two members there would write over each other.
  const placeOf = (path: string) => {
    // Without a real path the given one is compared. The result is only a key: with ignoresCase
    // "/W/Api" and "/w/api" share one, while the member keeps its dir as typed.
    const real = realPathThroughAncestor(path) ?? path;
    return ignoresCase ? real.toLowerCase() : real;
  };
  const taken = new Set<string>();
  const members: BackgroundMember[] = [];
  const news: NewMemberProject[] = [];
  const skipped: string[] = [];
  for (const word of wordsOf(specs)) {
    const spec = readSpec(word.replace(/"([^"]*)"/g, '$1'));
    if ('error' in spec) return spec;
    const { role, path, model } = spec;
    if (model !== '' && !models.includes(model)) {
      return { error: `${role}: 모델 표에 "${model}"이(가) 없습니다 (/model로 봅니다)` };
    }
    const problem = checkPersona(role);
    if (problem) return { error: problem };
    // The four characters of "new:" are cut off, and what follows is read by placeNewMember.
    const project = path.startsWith('new:') ? newProject(place, folder, role, path.slice(4)) : null;
    if (project && 'error' in project) return project;
    const dir = project?.dir ?? resolve(folder, path);
    // Compared by key, so "./api/.." or a link that leads back to the orchestrator's folder is
    // caught as well.
    if (placeOf(dir) === placeOf(resolve(folder))) {
      return {
        error: `${role}: 오케스트레이터의 폴더는 담당의 폴더가 될 수 없습니다 — 담당마다 자기 프로젝트 폴더를 주세요`,
      };
    }
    // New projects collide here too: new:~/one and new:g/one differ on GitLab, but both would lie
    // in the folder "one".
    if (taken.has(placeOf(dir))) {
      return { error: `${role}: 이미 다른 담당의 폴더입니다: ${dir} — 폴더 하나에 담당 하나입니다` };
    }
    // A new project has no folder yet, so the check for existing ones would refuse it.
    const reason = project ? null : checkMemberFolder(dir);
    if (reason) {
      skipped.push(`${role}: ${reason}`);
      continue;
    }
    // Only an accepted member takes its folder. A second spec for a skipped folder is therefore
    // skipped with its own reason, not refused as a double.
    taken.add(placeOf(dir));
    if (project) news.push(project);
    members.push({ role, dir, name: freeName(memberName(role, suffix), members), model });
  }
  if (members.length > 0) return { members, news, skipped };
  return {
    error: skipped.length > 0 ? `시작할 담당이 없습니다 — ${skipped.join('; ')}` : workgroupUsageText,
  };
}

/**
 * A null place ends the plan with an error for this role before the spec is looked at.
 */
const newProject = (
  place: WorkgroupOptions | null,
  folder: string,
  role: string,
  spec: string,
): NewMemberProject | { error: string } => {
  if (place) return placeNewMember(place, folder, role, spec);
  const how = '/workflow new로 만든 뒤 그 폴더를 주세요';
  return { error: `${role}: 새 프로젝트는 워크플로우 팩이 있는 빌드에서만 만듭니다 — ${how}` };
};

/** They are told apart by their names, also two with the same role. */
function freeName(name: string, members: readonly BackgroundMember[]): string {
  // Counting starts at 2: a second tester with the suffix 3fa0 becomes tester-3fa0-2, a third
  // tester-3fa0-3.
  const isFree = (candidate: string) => !members.some(member => member.name === candidate);
  let free = name;
  for (let count = 2; !isFree(free); count += 1) free = `${name}-${count}`;
  return free;
}

function readSpec(word: string): { role: string; path: string; model: string } | { error: string } {
  // The first "=" divides, so a folder may hold further ones. Math.max keeps the slice from
  // cutting off the last letter when there is none.
  const at = word.indexOf('=');
  const [role, place] = [word.slice(0, Math.max(0, at)).trim(), word.slice(at + 1).trim()];
  if (at === -1 || !role || !place) return { error: `"${word}": <담당>=<폴더> 꼴이어야 합니다` };
  // The last "@" divides: api@a@b is the folder "api@a" with the model "b". Without any, the model
  // stays empty and is not looked up among the known ones.
  const mark = place.lastIndexOf('@');
  if (mark === -1) return { role, path: place, model: '' };
  const [path, model] = [place.slice(0, mark).trim(), place.slice(mark + 1).trim()];
  return path && model ? { role, path, model } : { error: `"${word}": <담당>=<폴더>@<모델> 꼴이어야 합니다` };
}

/**
 * draftPlan finds this line and the next by their exact text, to insert before the one and drop
 * the other. They must each stay a single line of the plan, as it is split at line breaks.
 */
export const planEndLine = '  이 세션이 끝나거나 /workgroup end를 하면 담당도 끝납니다.';
export const planConfirmLine = '  /workgroup confirm으로 시작 · /workgroup cancel로 버립니다';

export function workgroupPlanText(
  persona: string,
  folder: string,
  members: readonly BackgroundMember[],
  news: readonly NewMemberProject[],
): string {
  // At least 12 columns, or one more than the longest role: "developer-backend-go" has 20 letters
  // and gives 21.
  const width = Math.max(12, ...members.map(({ role }) => role.length + 1));
  return [
    `워크그룹: 다음 담당을 백그라운드로 시작하고 이 세션(${persona})과 묶습니다:`,
    ...members.map(
      ({ role, dir, model }) =>
        `  ${role.padEnd(width)} ${relative(folder, dir)}  ${model ? `(모델 ${model})` : '(모델 기본)'}`,
    ),
    ...(news.length > 0
      ? [
          '  먼저 만드는 새 워크플로우 프로젝트(/workflow new와 같습니다, 만든 GitLab 프로젝트는 나중에 지우지 않습니다):',
        ]
      : []),
    ...news.map(({ role, where, name }) => `    ${role.padEnd(width)} ${where} → ./${name}`),
    '  담당은 확인 없이(yolo) 실행하고 자기 폴더 안에서만 파일을 씁니다(confine). 그 폴더는 신뢰 폴더로 기록합니다.',
    '  Windows의 confine은 파일 도구의 쓰기만 막습니다 — 셸 명령의 쓰기는 막지 못합니다.',
    planEndLine,
    planConfirmLine,
  ].join('\n');
}
