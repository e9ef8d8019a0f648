/*
 * Answers one request to the practice GitLab's interface out of the `World` it is given. `answer`
 * splits the address, takes the first route whose pattern fits, and hands it the named parts of
 * the path, the query and the body. Routes below a project have their own table; on loading, a
 * loop wraps them and adds them to `routes`, so that their project is found and its pushes are
 * followed before they run. A `Refusal` thrown on the way passes through to the caller, and a list
 * comes back as one page.
 */
import { createIssue, createNote, issueAnswer, issueOf, listIssues, updateIssue } from './issues.ts';
import {
  createMergeRequest,
  followPushes,
  listMergeRequests,
  mergeRequest,
  mergeRequestAnswer,
  mergeRequestOf,
} from './merge-requests.ts';
import { jobsAnswer, pipelineAnswer } from './pipelines.ts';
import {
  createGroup,
  createLabel,
  createProject,
  createVariable,
  groupAnswer,
  groupOf,
  projectAnswer,
  projectOf,
  protect,
  unprotect,
  updateProject,
} from './projects.ts';
import { branchesOf, fileIn, parentsOf } from './repository.ts';
import {
  accessLevels,
  type Body,
  notFound,
  type Project,
  type Query,
  Refusal,
  type Request,
  requireAccess,
  user,
  type World,
} from './state.ts';

type Answer = unknown;
type Route = (world: World, request: Request) => Answer | Promise<Answer>;
/**
 * Gets its project ready found, so it need not read `place.project`; the loop below turns it into
 * a `Route`.
 */
type ProjectRoute = (world: World, project: Project, request: Request) => Answer | Promise<Answer>;

/** A list is cut into pages. `undefined` is an empty answer. */
const routes: { [methodAndPath: string]: Route } = {
  'GET user': () => user,
  'GET groups': ({ state }, { query }) =>
    state.groups
      .filter(group => group.access >= Number(query.min_access_level ?? 0))
      .sort((a, b) => a.full_path.localeCompare(b.full_path))
      .map(groupAnswer),
  'GET groups/:group': (world, { place }) => groupAnswer(groupOf(world, place.group!)),
  'POST groups': (world, { body }) => groupAnswer(createGroup(world, body)),
  'POST projects': async (world, { body }) => projectAnswer(world, await createProject(world, body)),
};

/**
 * A key is the method, one space and the path below the project. 'GET ' has an empty path and
 * means the project itself; its space must stay, because the loop splits the key there.
 */
const projectRoutes: { [methodAndPath: string]: ProjectRoute } = {
  'GET ': (world, project) => projectAnswer(world, project),
  'PUT ': (world, project, { body }) => projectAnswer(world, updateProject(project, body)),

  'GET issues': (_, project, { query }) =>
    listIssues(project, query).map(issue => issueAnswer(issue, project)),
  'POST issues': (world, project, { body }) => issueAnswer(createIssue(world, project, body), project),
  'GET issues/:iid': (_, project, { place }) => issueAnswer(issueOf(project, place.iid), project),
  'PUT issues/:iid': (world, project, { place, body }) =>
    issueAnswer(updateIssue(world, project, issueOf(project, place.iid), body), project),
  'GET issues/:iid/notes': (_, project, { place, query }) => {
    const { notes } = issueOf(project, place.iid);
    // `notes` is the stored list itself, so a copy is reversed: reversing in place would turn the
    // order round for every later request. Without `sort=asc` the last stored note comes first.
    return query.sort === 'asc' ? notes : notes.toReversed();
  },
  'POST issues/:iid/notes': (world, project, { place, body }) =>
    createNote(world, project, issueOf(project, place.iid), body),

  'GET labels': (_, project) => project.labels.map(label => ({ ...label, is_project_label: true })),
  'POST labels': (world, project, { body }) => ({
    ...createLabel(world, project, body),
    is_project_label: true,
  }),

  'GET merge_requests': (world, project, { query }) =>
    Promise.all(listMergeRequests(project, query).map(each => mergeRequestAnswer(world, project, each))),
  'POST merge_requests': async (world, project, { body }) =>
    mergeRequestAnswer(world, project, await createMergeRequest(world, project, body)),
  'GET merge_requests/:iid': (world, project, { place }) =>
    mergeRequestAnswer(world, project, mergeRequestOf(project, place.iid)),
  'PUT merge_requests/:iid/merge': async (world, project, { place, body }) => {
    const merged = await mergeRequest(world, project, mergeRequestOf(project, place.iid), body);
    return mergeRequestAnswer(world, project, merged);
  },
  'GET pipelines': (world, project, { query }) =>
    project.pipelines
      .filter(({ ref }) => !query.ref || ref === query.ref)
      .reverse()
      .map(pipeline => pipelineAnswer(world, pipeline)),
  'GET pipelines/:id/jobs': (world, project, { place }) => jobsAnswer(world, project, place.id),

  'GET repository/branches/:branch': async (world, project, { place }) => {
    // The names in this map have no `refs/heads/`, and `place.branch` is already decoded:
    // `feature%2Fa` in the address finds `feature/a`.
    const sha = (await branchesOf(world, project)).get(place.branch!);
    if (sha === undefined) throw notFound('Branch');
    return { name: place.branch, commit: { id: sha }, default: place.branch === project.default_branch };
  },
  'GET repository/commits/:sha': async (world, project, { place }) => {
    const parents = await parentsOf(world, project, place.sha!);
    // Only a commit that git does not find is refused. A first commit has an empty list of
    // parents, which is a good answer.
    if (parents === null) throw notFound('Commit');
    return { id: place.sha, parent_ids: parents };
  },
  'GET repository/files/:file': async (world, project, { place, query }) => {
    // Without `ref` git looks in HEAD, which `createRepository` sets to the default branch of that
    // time.
    const blob = await fileIn(world, project, query.ref ?? 'HEAD', place.file!);
    if (blob === null) throw notFound('File');
    return { file_path: place.file, ref: query.ref, blob_id: blob };
  },
  'GET protected_branches': (_, project) => project.protectedBranches,
  'POST protected_branches': (world, project, { body }) => {
    // Comes before the change, so a refusal leaves the project as it was: access 30 gets a 403,
    // while 40 and 50 pass.
    requireAccess(project, accessLevels.maintainer);
    return protect(world, project, body);
  },
  'DELETE protected_branches/:branch': (_, project, { place }) => {
    requireAccess(project, accessLevels.maintainer);
    return unprotect(project, place.branch);
  },
  'GET hooks': (_, project) => {
    // The list is empty for everybody, yet a Developer must get a 403 and not an empty list.
    requireAccess(project, accessLevels.maintainer);
    return [];
  },
  'GET variables/:key': (_, project, { place }) => {
    requireAccess(project, accessLevels.maintainer);
    const variable = project.variables.find(({ key }) => key === place.key);
    if (!variable) throw notFound('Variable');
    return variable;
  },
  'POST variables': (_, project, { body }) => {
    requireAccess(project, accessLevels.maintainer);
    return createVariable(project, body);
  },
};

for (const [name, route] of Object.entries(projectRoutes)) {
  const [method, path] = name.split(' ');
  // 'GET issues/:iid' becomes 'GET projects/:project/issues/:iid', and 'GET ' becomes 'GET
  // projects/:project'. The slash is left out for an empty path because `placeIn` would count one
  // part more.
  routes[`${method} projects/:project${path && '/'}${path}`] = async (world, request) => {
    const project = projectOf(world, request.place.project!);
    // Awaited before the route, which may read branches, merge requests or pipelines that a push
    // has touched.
    await followPushes(world, project);
    return route(world, project, request);
  };
}

/** The body of a request; GitLab reads none whose type it is not told. */
export function parseBody(method: string, contentType: string | undefined, text: string): Body {
  // Comes before the check of the type, so a POST without a body needs no content type.
  if (text === '') return {};
  // Only the start is compared, since a charset may follow the type.
  if (method !== 'GET' && !contentType?.startsWith('application/json')) {
    throw new Refusal(415, `The provided content-type '${contentType ?? ''}' is not supported.`);
  }
  try {
    return JSON.parse(text);
  } catch {
    throw new Refusal(400, 'The request is no JSON');
  }
}

/** What GitLab answers to one request. */
export async function answer(world: World, method: string, address: string, body: Body): Promise<unknown> {
  // `/projects/7/issues?state=opened` gives the path `projects/7/issues` and the search
  // `state=opened`. Without a question mark `search` is undefined, which makes an empty query.
  const [path = '', search] = address.replace(/^\//, '').split('?');
  const query: Query = Object.fromEntries(new URLSearchParams(search));
  for (const [name, route] of Object.entries(routes)) {
    const place = placeIn(name, `${method} ${path}`);
    if (place === null) continue;
    const found = await route(world, { place, query, body });
    // What is no list goes out whole, `undefined` too, which `answerInterface` turns into a 204.
    if (!Array.isArray(found)) return found;
    // With `per_page=50&page=3` the entries 100 to 149 are answered. A `per_page` of 500 counts as
    // 100, and a page past the end is an empty list.
    const size = Math.min(100, Number(query.per_page ?? 20));
    const page = Number(query.page ?? 1);
    return found.slice((page - 1) * size, page * size);
  }
  // A known path with a method that it does not have ends here too, as the method is part of the
  // pattern.
  throw notFound();
}

/**
 * Compares piece by piece between slashes; the method sits in the first piece, as in 'GET
 * projects'. Null means that the route does not fit, while a fitting route without names gives an
 * empty record.
 */
function placeIn(route: string, asked: string): { [name: string]: string } | null {
  const parts = asked.split('/');
  const names = route.split('/');
  if (names.length !== parts.length) return null;
  const place: { [name: string]: string } = {};
  for (const [at, name] of names.entries()) {
    // Decoded only after the split, so an encoded slash stays within its part:
    // `projects/team%2Fapp` has two parts and gives the project `team/app`.
    if (name.startsWith(':')) place[name.slice(1)] = decodeURIComponent(parts[at]!);
    else if (name !== parts[at]) return null;
  }
  return place;
}
