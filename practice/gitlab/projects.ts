/*
 * Creates and finds groups and projects, and changes a project's settings, labels, protected
 * branches and variables. `groupOf` and `projectOf` turn a number or path into the stored object,
 * which the other functions then change in place. Groups and projects share one set of paths, and
 * `requireFreePath` checks it before either is created. `groupAnswer` and `projectAnswer` pick the
 * fields to show, so inner ones such as `pushed` stay inside.
 */
import { addressOf, createRepository } from './repository.ts';
import {
  accessLevels,
  type Body,
  type Group,
  nextId,
  notFound,
  type Project,
  Refusal,
  requireAccess,
  requireText,
  textOf,
  user,
  type World,
} from './state.ts';

export const groupAnswer = (group: Group) => ({
  id: group.id,
  name: group.name,
  full_path: group.full_path,
  parent_id: group.parent_id,
  visibility: 'private',
  project_creation_level: 'developer',
  subgroup_creation_level: 'maintainer',
});

export function projectAnswer(world: World, project: Project) {
  // For an invited user `project_access` is null, although `access` still holds the level that the
  // checks go by.
  const { id, name, path_with_namespace: path, visibility, default_branch, access, invited } = project;
  const { host } = world;
  return {
    id,
    name,
    path_with_namespace: path,
    visibility,
    default_branch,
    http_url_to_repo: addressOf(world, path),
    ssh_url_to_repo: `git@${host}:${path}.git`,
    web_url: `https://${host}/${path}`,
    only_allow_merge_if_pipeline_succeeds: project.only_allow_merge_if_pipeline_succeeds,
    only_allow_merge_if_all_discussions_are_resolved:
      project.only_allow_merge_if_all_discussions_are_resolved,
    autoclose_referenced_issues: project.autoclose_referenced_issues,
    merge_pipelines_enabled: project.merge_pipelines_enabled,
    permissions: { project_access: invited ? null : { access_level: access }, group_access: null },
  };
}

/** By its number or its full path, whose letters may be of any case. */
export function groupOf({ state }: World, name: string): Group {
  const group = state.groups.find(each => String(each.id) === name || sameName(each.full_path, name));
  if (!group) throw notFound('Group');
  return group;
}

export function projectOf({ state }: World, name: string): Project {
  const project = state.projects.find(
    each => String(each.id) === name || sameName(each.path_with_namespace, name),
  );
  if (!project) throw notFound('Project');
  return project;
}

/**
 * `Team/App` and `team/app` are one path, both when looking up and when checking for a free one.
 */
const sameName = (one: string, other: string) => one.toLowerCase() === other.toLowerCase();

/**
 * Of `team/app` the pattern sees `app`. It has to start with a letter, digit, underscore or
 * hyphen, so an empty name, `..` and `.git` are refused, as is one with a space.
 */
function requireFreePath({ state }: World, path: string) {
  const taken = [
    ...state.groups.map(each => each.full_path),
    ...state.projects.map(each => each.path_with_namespace),
  ];
  if (taken.some(each => sameName(each, path))) throw new Refusal(400, { path: ['has already been taken'] });
  // It becomes a folder.
  if (!/^[\w-][\w.-]*$/.test(path.split('/').at(-1)!))
    throw new Refusal(400, { path: ['is not a valid path'] });
}

export function createGroup(world: World, body: Body): Group {
  requireText(body, 'name', 'path');
  const parent = body.parent_id ? groupOf(world, String(body.parent_id)) : null;
  // `sub` under the group `team` becomes `team/sub`; without a parent the missing part is dropped
  // and `sub` is left.
  const path = [parent?.full_path, textOf(body.path)].filter(Boolean).join('/');
  requireFreePath(world, path);
  const group = {
    id: nextId(world),
    name: textOf(body.name),
    full_path: path,
    parent_id: parent?.id ?? null,
    access: 50,
  };
  world.state.groups.push(group);
  return group;
}

export async function createProject(world: World, body: Body): Promise<Project> {
  // Name and path can stand in for each other, so a body with just one of them is enough.
  const name = textOf(body.name) || textOf(body.path);
  requireText({ name }, 'name');
  // Without a namespace, or with the user's own, the project goes under the username with owner
  // access. Otherwise it takes path and access from the group, and an unknown group is refused.
  const own = !body.namespace_id || body.namespace_id === user.namespace_id;
  const group = own ? null : groupOf(world, String(body.namespace_id));
  const place = group?.full_path ?? user.username;
  const path = `${place}/${textOf(body.path) || name}`;
  requireFreePath(world, path);
  const project: Project = {
    id: nextId(world),
    name,
    path_with_namespace: path,
    visibility: textOf(body.visibility) || 'private',
    default_branch: textOf(body.default_branch) || 'main',
    access: group?.access ?? accessLevels.owner,
    invited: false,
    merge_pipelines_enabled: false,
    only_allow_merge_if_pipeline_succeeds: false,
    only_allow_merge_if_all_discussions_are_resolved: false,
    autoclose_referenced_issues: true,
    pushed: false,
    issues: [],
    mergeRequests: [],
    pipelines: [],
    labels: [],
    protectedBranches: [],
    variables: [],
  };
  // The repository comes first: if making it fails, no project without one is left in the list.
  await createRepository(world, project);
  world.state.projects.push(project);
  return project;
}

export function updateProject(project: Project, body: Body): Project {
  // Checked before anything is written, so a refused call changes nothing.
  requireAccess(project, accessLevels.maintainer);
  const flags = [
    'merge_pipelines_enabled',
    'only_allow_merge_if_pipeline_succeeds',
    'only_allow_merge_if_all_discussions_are_resolved',
    'autoclose_referenced_issues',
  ] as const;
  // Only real booleans are taken over; an absent flag, or the text `true`, leaves the setting as
  // it was.
  for (const flag of flags) if (typeof body[flag] === 'boolean') project[flag] = body[flag];
  project.default_branch = textOf(body.default_branch) || project.default_branch;
  return project;
}

export function createLabel(world: World, project: Project, body: Body) {
  requireText(body, 'name', 'color');
  const { name, color, description } = body;
  // Names are compared exactly here, so `Bug` and `bug` are two labels.
  if (project.labels.some(label => label.name === name)) throw new Refusal(409, 'Label already exists');
  const label = {
    id: nextId(world),
    name: textOf(name),
    color: textOf(color),
    description: textOf(description),
  };
  project.labels.push(label);
  return label;
}

export function protect(world: World, project: Project, body: Body) {
  requireText(body, 'name');
  const name = textOf(body.name);
  // An existing entry is never replaced; other levels need `unprotect` first.
  if (project.protectedBranches.some(branch => branch.name === name)) {
    throw new Refusal(409, `Protected branch '${name}' already exists`);
  }
  // Testing the type keeps a given 0, which `mayMerge` reads as nobody. A missing level becomes
  // 40, as for the default branch that `followPushes` protects by name alone.
  const level = (value: unknown) => [{ access_level: typeof value === 'number' ? value : 40 }];
  const branch = {
    id: nextId(world),
    name,
    allow_force_push: body.allow_force_push === true,
    push_access_levels: level(body.push_access_level),
    merge_access_levels: level(body.merge_access_level),
  };
  project.protectedBranches.push(branch);
  return branch;
}

export function unprotect(project: Project, name = ''): void {
  const at = project.protectedBranches.findIndex(branch => branch.name === name);
  // Without this check `splice` would take -1 as the last entry and unprotect another branch.
  if (at < 0) throw notFound();
  project.protectedBranches.splice(at, 1);
}

export function createVariable(project: Project, body: Body) {
  requireText(body, 'key', 'value');
  // The body is spread first so that the text forms of `key` and `value` win; its other fields are
  // kept as they were sent.
  const variable = { ...body, key: textOf(body.key), value: textOf(body.value) };
  if (project.variables.some(each => each.key === variable.key)) {
    throw new Refusal(400, { key: [`(${variable.key}) has already been taken`] });
  }
  project.variables.push(variable);
  return variable;
}
