import type { RosterDeps } from './deps.ts';
import type { Plan } from './teams.ts';

/**
 * Makes the new projects of a plan, one after the other. Gives why one could not be made: then no member is to start,
 * and what was made stays. Once `goesOn` says that nobody wants them any more, it makes no further one.
 */
export async function makeProjects(
  deps: Pick<RosterDeps, 'makeProject'>,
  { cwd, news }: Plan,
  say: (text: string) => void,
  goesOn: () => boolean,
): Promise<string | null> {
  const made: string[] = [];
  for (const project of news) {
    const { role, where } = project;
    if (!goesOn()) return null;
    const count = `${made.length + 1}/${news.length}`;
    say(`새 프로젝트 ${count} ${where} 만드는 중 — ${role}…`);
    const error = await deps.makeProject(cwd, project);
    if (error !== null) {
      const left = made.length > 0 ? ` · 이미 만든 것(지우지 않음): ${made.join(', ')}` : '';
      return `${role}의 ${where} 만들기 실패: ${error}\n  담당은 시작하지 않았습니다${left}`;
    }
    made.push(where);
    say(`${where}을(를) 만들었습니다 (${count})`);
  }
  if (made.length > 0) say(`만들었습니다 — ${made.join(', ')}`);
  return null;
}
