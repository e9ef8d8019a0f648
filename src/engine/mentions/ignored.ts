import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { gitIgnored } from '../../node/programs/git.ts';
import { GitignoreMatcher } from './gitignore.ts';

type Place = {
  /** Below the root, with "/". */
  rel: string;
  dir: boolean;
};

/** One place as its repository knows it. */
type Question = { repository: string; path: string; dir: boolean };

/** The places that git hides. Each repository below the root answers for its own files, such as a submodule. */
export async function ignoredOf<T extends Place>(root: string, places: T[]): Promise<Set<T>> {
  const asked = places.map(place => questionsOf(root, place));
  const hidden = new Set<Question>();
  for (const repository of new Set(asked.flat().map(question => question.repository))) {
    const questions = asked.flat().filter(question => question.repository === repository);
    for (const question of await hiddenIn(join(root, repository), questions)) hidden.add(question);
  }
  return new Set(places.filter((_, index) => asked[index]!.some(question => hidden.has(question))));
}

/** The repository that holds the place is asked for it, and the one around that for the repository. */
function questionsOf(root: string, { rel, dir }: Place): Question[] {
  const questions: Question[] = [];
  let question = { repository: '', path: rel, dir };
  for (let slash = rel.lastIndexOf('/'); slash > 0; slash = rel.lastIndexOf('/', slash - 1)) {
    const repository = rel.slice(0, slash);
    if (!existsSync(join(root, repository, '.git'))) continue;
    questions.push({ ...question, repository, path: question.path.slice(slash + 1) });
    question = { repository: '', path: repository, dir: true };
  }
  return [...questions, question];
}

async function hiddenIn(folder: string, questions: Question[]): Promise<Question[]> {
  const byGit = await gitIgnored(
    folder,
    questions.map(({ path }) => path),
  );
  if (byGit) {
    const names = new Set(byGit);
    return questions.filter(({ path }) => names.has(path));
  }
  // One file in the folder of a submodule that was never fetched, and git speaks for none of them.
  const isAnswered = questions.length > 1 && (await gitIgnored(folder, ['.gitignore'])) !== null;
  if (isAnswered) {
    const alone: Question[] = [];
    for (const question of questions) alone.push(...(await hiddenIn(folder, [question])));
    return alone;
  }
  const matcher = new GitignoreMatcher(join(folder, '.gitignore'));
  return questions.filter(({ path, dir }) => matcher.covers(path, dir));
}
