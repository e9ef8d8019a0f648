/*
 * Lists, creates, changes and comments on the issues kept in `project.issues`. Descriptions and
 * notes first go through `carryOut`, which takes out command lines such as `/close` and applies
 * them to the issue, so that only the remaining text is stored. Added labels go through
 * `setLabels`, which keeps them sorted, without repeats and known to the project. The functions
 * change the given objects in place.
 */
import {
  type Body,
  type Issue,
  type Note,
  nextId,
  notFound,
  type Project,
  type Query,
  Refusal,
  requireText,
  textOf,
  timeOf,
  user,
  type World,
  wordsOf,
} from './state.ts';

const author = { username: user.username };

/**
 * The notes themselves stay out of the answer; they are counted without those the system wrote.
 */
export const issueAnswer = ({ notes, ...issue }: Issue, project: Project) => ({
  ...issue,
  project_id: project.id,
  user_notes_count: notes.filter(note => !note.system).length,
});

/**
 * The number arrives as text and is compared as text: `1` finds issue 1, while `01` or nothing at
 * all ends in the refusal.
 */
export function issueOf(project: Project, iid = ''): Issue {
  const issue = project.issues.find(each => String(each.iid) === iid);
  if (!issue) throw notFound('Issue');
  return issue;
}

export function listIssues(project: Project, query: Query): Issue[] {
  const { state = 'all', search = '', in: places = 'title,description', order_by: key, sort } = query;
  const found = project.issues.filter(
    issue =>
      (state === 'all' || issue.state === state) &&
      wordsOf(query.labels).every(label => issue.labels.includes(label)) &&
      wordsOf(places).some(place =>
        textOf(issue[place as 'title' | 'description'])
          .toLowerCase()
          .includes(search.toLowerCase()),
      ),
  );
  // `filter` has made a new array, so sorting and reversing leave `project.issues` in order of
  // creation, from which `createIssue` takes the next `iid`.
  if (key === 'updated_at') found.sort((a, b) => a.updated_at.localeCompare(b.updated_at));
  return sort === 'asc' ? found : found.reverse();
}

export function createIssue(world: World, project: Project, body: Body): Issue {
  requireText(body, 'title');
  const time = timeOf(world);
  const issue: Issue = {
    id: nextId(world),
    iid: (project.issues.at(-1)?.iid ?? 0) + 1,
    title: textOf(body.title),
    description: '',
    state: 'opened',
    labels: [],
    author,
    created_at: time,
    updated_at: time,
    notes: [],
  };
  // The labels have to be set before the description is carried out: a `/label` in it adds to
  // them, and would be overwritten the other way round.
  setLabels(world, project, issue, wordsOf(body.labels));
  issue.description = carryOut(world, project, issue, textOf(body.description)).rest;
  project.issues.push(issue);
  return issue;
}

export function updateIssue(world: World, project: Project, issue: Issue, body: Body): Issue {
  const { title, description, labels, state_event: event } = body;
  if (Object.keys(body).length === 0) throw new Refusal(400, 'title, description, … are missing');
  if (typeof title === 'string' && title !== issue.title) {
    addNote(world, issue, `changed title from **${issue.title}** to **${title}**`, true);
    issue.title = title;
  }
  if (typeof description === 'string' && description !== issue.description) {
    issue.description = carryOut(world, project, issue, description).rest;
    addNote(world, issue, 'changed the description', true);
  }
  const removed = wordsOf(body.remove_labels);
  // Without `labels` this starts from the issue's present ones, including what a `/label` in the
  // new description has just added.
  const kept = (typeof labels === 'string' ? wordsOf(labels) : issue.labels).filter(
    label => !removed.includes(label),
  );
  // Added labels come last, so they win within their scope: `type::1` with `type::2` added becomes
  // `type::2`. A label both removed and added stays.
  setLabels(world, project, issue, [...kept, ...wordsOf(body.add_labels)]);
  if (event === 'close') issue.state = 'closed';
  if (event === 'reopen') issue.state = 'opened';
  issue.updated_at = timeOf(world);
  return issue;
}

/** Gives the note, or what the commands have changed when there was nothing else in it. */
export function createNote(world: World, project: Project, issue: Issue, body: Body): object {
  requireText(body, 'body');
  const { rest, done } = carryOut(world, project, issue, textOf(body.body));
  // Set in both cases, since commands may have changed the issue even when no note is made.
  issue.updated_at = timeOf(world);
  if (rest.trim() === '') return { commands_changes: {}, summary: done };
  return addNote(world, issue, rest, false);
}

/**
 * Leaves `issue.updated_at` alone; the callers set it.
 */
export function addNote(world: World, issue: Issue, body: string, system: boolean): Note {
  const time = timeOf(world);
  const note = { id: nextId(world), body, system, author, created_at: time, updated_at: time };
  issue.notes.push(note);
  return note;
}

/** Of two labels "a::…" the later one stays. Labels that the project does not have are made. */
function setLabels(world: World, project: Project, issue: Issue, names: string[]) {
  // The scope ends at the last `::`, so `a::b::c` has the scope `a::b`, and a plain name has none.
  const scope = (name: string) => (name.includes('::') ? name.slice(0, name.lastIndexOf('::')) : null);
  const wanted = names.filter(
    (name, at) => scope(name) === null || !names.slice(at + 1).some(later => scope(later) === scope(name)),
  );
  issue.labels = [...new Set(wanted)].sort();
  for (const name of issue.labels) {
    if (project.labels.some(label => label.name === name)) continue;
    project.labels.push({ id: nextId(world), name, color: '#428BCA', description: '' });
  }
}

/**
 * A line with a slash and a word that is not in here stays in the text.
 */
const commands = new Set(
  'assign unassign reassign close reopen label unlabel relabel title milestone due estimate spend todo done'.split(
    ' ',
  ),
);

/** Lines that are commands, outside of code: they are taken out of the text. */
export function takeCommands(text: string): { rest: string; found: [name: string, argument: string][] } {
  const found: [string, string][] = [];
  // Holds the mark that opened the current code block, and is empty outside of one.
  let fence = '';
  const lines = text.split('\n').filter(line => {
    const mark = /^\s*(```+|~~~+)/.exec(line)?.[1] ?? '';
    // A block opened with three backticks is closed by three or more of them, but not by tildes.
    if (mark !== '' && (fence === '' || mark.startsWith(fence))) fence = fence === '' ? mark : '';
    // `/label ~a ~b` gives `label` and `~a ~b`. A line that does not match gives an empty name,
    // which is no command.
    const [, name = '', argument = ''] = /^ {0,3}\/([a-z_]+)(?:\s+(.*?))?\s*$/.exec(line) ?? [];
    if (fence !== '' || !commands.has(name)) return true;
    found.push([name, argument]);
    return false;
  });
  // Without a command the text comes back untouched, trailing blank lines included.
  return { rest: found.length > 0 ? lines.join('\n').trimEnd() : text, found };
}

function carryOut(world: World, project: Project, issue: Issue, text: string) {
  const { rest, found } = takeCommands(text);
  for (const [name, argument] of found) {
    // `~"needs work" ~bug` gives `needs work` and `bug`.
    const labels = [...argument.matchAll(/~(?:"([^"]+)"|(\S+))/g)].map(
      ([, quoted, plain]) => quoted ?? plain!,
    );
    if (name === 'close') issue.state = 'closed';
    if (name === 'reopen') issue.state = 'opened';
    if (name === 'title' && argument) issue.title = argument;
    if (name === 'label') setLabels(world, project, issue, [...issue.labels, ...labels]);
    // Taking labels away cannot upset their order or make repeats, so `setLabels` is not needed.
    if (name === 'unlabel') issue.labels = issue.labels.filter(label => !labels.includes(label));
  }
  return { rest, done: found.map(([name]) => `Carried out /${name}.`) };
}
