/*
 * Reads and changes GitLab projects, branches, groups, variables and accounts through calls
 * inherited from `GitLabConnection`. The parsers from `projects.ts` and `records.ts` count missing
 * members as empty, so methods that depend on a member check it and throw `unexpectedOutput` when
 * it is blank or 0. Requests about the folder's own project start with `project()`, whereas
 * methods with a `projectId` address that project directly. Questions of existence all pass
 * through `has`, and long lists through `pages`.
 */
import { isRecord, type PlainRecord } from '../../../shared/checks.ts';
import { recordOf, textIn } from '../../../shared/loose-json.ts';
import { GitLabConnection, isNotFound, unlessMissing } from './connection.ts';
import { GlabError, unexpectedOutput } from './errors.ts';
import {
  accessLevels,
  type CreatedGroup,
  type CreatedProject,
  createdProject,
  type GitLabAccount,
  type GitLabGroup,
  gitLabAccount,
  mergeGroups,
  type ProjectDetails,
  type ProjectInfo,
  type ProjectSettings,
  type ProtectedBranch,
  projectDetails,
  protectedBranch,
} from './projects.ts';
import { entriesOf, intIn } from './records.ts';

/**
 * Branches, file paths and group paths may hold slashes, which must not split the address:
 * `feature/a` becomes `feature%2Fa`.
 */
const encode = encodeURIComponent;

/** The part of `GitLabClient` that is about projects themselves: settings, branches, groups and accounts. */
export class ProjectClient extends GitLabConnection {
  /** Glab puts the project of the folder's remote in its place. */
  project(): string {
    return 'projects/:id';
  }

  async defaultBranch(): Promise<string> {
    const branch = textIn(recordOf(await this.get('')), 'default_branch');
    // A missing member reads as an empty text, which a caller would otherwise take for the name of
    // a branch.
    if (branch.trim() === '') throw unexpectedOutput('프로젝트 응답에 default_branch가 없다');
    return branch;
  }

  branchExists(branch: string): Promise<boolean> {
    return this.has(
      `${this.project()}/repository/branches/${encode(branch)}`,
      from => textIn(from, 'name') !== '',
    );
  }

  fileExists(path: string, ref: string): Promise<boolean> {
    // The file path is one segment of the address and the ref a query value, so each is encoded by
    // itself.
    const file = `${this.project()}/repository/files/${encode(path)}?ref=${encode(ref)}`;
    return this.has(file, from => textIn(from, 'file_path') !== '');
  }

  /**
   * The same request as `projectSettings`, seen through a narrower type; nothing is kept between
   * the calls.
   */
  projectInfo(): Promise<ProjectInfo> {
    return this.projectDetails();
  }

  projectSettings(): Promise<ProjectSettings> {
    return this.projectDetails();
  }

  async projectDetails(): Promise<ProjectDetails> {
    const details = projectDetails(await this.get(''));
    // The path is the only member checked here; the id may still be 0 and the default branch
    // empty.
    if (details.path === '') throw unexpectedOutput('프로젝트 응답에 path_with_namespace가 없다');
    return details;
  }

  async updateMergeChecks(pipelineMustSucceed: boolean, discussionsMustResolve: boolean): Promise<void> {
    // Both settings go out in every call, so the caller has to pass the present value of one it
    // does not want to change.
    const answer = await this.send('PUT', this.project(), {
      only_allow_merge_if_pipeline_succeeds: pipelineMustSucceed,
      only_allow_merge_if_all_discussions_are_resolved: discussionsMustResolve,
    });
    if (intIn(recordOf(answer), 'id') === 0) throw unexpectedOutput('설정 응답에 id가 없다');
  }

  /** Webhooks; at most 100 are counted. */
  async hookCount(): Promise<number> {
    return entriesOf(await this.get('/hooks?per_page=100')).length;
  }

  async protectedBranches(): Promise<ProtectedBranch[]> {
    // Reads one page, so branches after the first 100 are not in the list.
    return entriesOf(await this.get('/protected_branches?per_page=100')).map(protectedBranch);
  }

  /**
   * Maintainers alone may push and merge, and nobody by force, whatever was set before. GitLab protects a branch by
   * itself when it is first pushed, which may come in between: so both steps are tried twice.
   */
  async protect(projectId: number, branch: string): Promise<void> {
    const path = `projects/${projectId}/protected_branches`;
    const wanted = {
      name: branch,
      push_access_level: accessLevels.maintainer,
      merge_access_level: accessLevels.maintainer,
      allow_force_push: false,
    };
    // Deletes the old rule, then posts the new one. A failing POST comes back as a value, because
    // the old rule is gone by then and a second round must follow; a failing DELETE is thrown.
    const replace = async () => {
      await this.text(['--method', 'DELETE', `${path}/${encode(branch)}`]).catch(error => {
        // A branch without protection has nothing to delete, which is no reason to stop.
        if (!isNotFound(error)) throw error;
      });
      return this.send('POST', path, wanted).catch((error: GlabError) => error);
    };
    let answer = await replace();
    // Here a failing DELETE is caught too: the first round has already taken the old protection
    // away, so the caller must get the message below.
    if (answer instanceof GlabError) answer = await replace().catch((error: GlabError) => error);
    if (answer instanceof GlabError) {
      // Code and status are kept, so callers can still tell the kinds of failure apart; only the
      // summary gains the warning.
      const { code, summary, status } = answer;
      throw new GlabError(code, `${branch} 브랜치의 보호가 풀려 있을 수 있다: ${summary}`, status);
    }
    if (textIn(recordOf(answer), 'name') !== branch) {
      throw unexpectedOutput('보호 응답의 브랜치 이름이 다르다');
    }
  }

  hasVariable(key: string): Promise<boolean> {
    return this.has(`${this.project()}/variables/${encode(key)}`, from => from.key === key);
  }

  hasVariableOn(projectId: number, key: string): Promise<boolean> {
    return this.has(`projects/${projectId}/variables/${encode(key)}`, from => from.key === key);
  }

  async addVariable(projectId: number, key: string, value: string): Promise<void> {
    // `raw` keeps GitLab from expanding `$` in the value, and without `protected` pipelines of
    // unprotected branches get the variable as well.
    const body = { key, value, protected: false, masked: false, raw: true };
    const answer = recordOf(await this.send('POST', `projects/${projectId}/variables`, body));
    if (answer.key !== key) throw unexpectedOutput('CI 변수 응답의 key가 다르다');
  }

  async currentUser(): Promise<string> {
    return (await this.me()).username;
  }

  async me(): Promise<GitLabAccount> {
    const account = gitLabAccount(await this.api(['user']));
    if (account.username === '') throw unexpectedOutput('사용자 응답에 username이 없다');
    return account;
  }

  /** Those in which the user may do something; at most 2,000 for each level of access. */
  async groups(): Promise<GitLabGroup[]> {
    // The levels are listed as 30, 40, 50, and `Promise.all` keeps that order whichever answer
    // comes first. `mergeGroups` needs it: a group found under 30 and 40 but not 50 ends with 40.
    const listings = Object.values(accessLevels).map(async access => {
      const path = `groups?min_access_level=${access}&per_page=100&order_by=path&sort=asc`;
      // Whether a listing was complete is dropped here, so a cut one looks like a full one.
      return { access, groups: (await this.pages(path, 20)).entries.map(recordOf) };
    });
    return mergeGroups(await Promise.all(listings));
  }

  /** By its number, or by its full path. */
  exists(kind: 'groups' | 'projects', idOrPath: string | number): Promise<boolean> {
    // Numbers pass through the encoding unchanged, while `team/app` becomes `team%2Fapp`.
    return this.has(`${kind}/${encode(idOrPath)}`, from => intIn(from, 'id') > 0);
  }

  /** A private one; at the top when the parent is 0. */
  async newGroup(name: string, path: string, parentId: number): Promise<CreatedGroup> {
    // The member is left out for a parent of 0, since no group has that id.
    const parent = parentId > 0 ? { parent_id: parentId } : {};
    const from = recordOf(
      await this.send('POST', 'groups', { name, path, visibility: 'private', ...parent }),
    );
    const made = { id: intIn(from, 'id'), fullPath: textIn(from, 'full_path') };
    if (made.id === 0 || made.fullPath === '') throw unexpectedOutput('그룹 응답에 id·full_path가 없다');
    return made;
  }

  /** A private one without any commit. */
  async newProject(name: string, path: string, namespaceId: number): Promise<CreatedProject> {
    const answer = await this.send('POST', 'projects', {
      name,
      path,
      namespace_id: namespaceId,
      visibility: 'private',
      initialize_with_readme: false,
      default_branch: 'main',
    });
    const made = createdProject(answer);
    // One repository address is enough: the joined text is empty only when both are.
    if (made.id === 0 || made.path === '' || made.httpUrl + made.sshUrl === '') {
      throw unexpectedOutput('프로젝트 응답에 id·경로·저장소 주소가 없다');
    }
    const visibility = textIn(recordOf(answer), 'visibility');
    // An answer that leaves the visibility out is accepted. When this throws, the project has
    // already been made and stays.
    if (visibility !== '' && visibility !== 'private')
      throw unexpectedOutput('만든 프로젝트가 private이 아니다');
    return made;
  }

  /**
   * `path` is empty for the project itself, or begins with a slash or a question mark.
   */
  protected get(path: string): Promise<unknown> {
    return this.api([this.project() + path]);
  }

  /**
   * An answer that is no record, or that `isThere` rejects, counts as absent; errors are left to
   * `unlessMissing`.
   */
  private has(path: string, isThere: (answer: PlainRecord) => boolean): Promise<boolean> {
    return unlessMissing(this.api([path]).then(answer => isRecord(answer) && isThere(answer)));
  }

  /** Reads pages of 100 until one is not full. */
  protected async pages(path: string, most: number): Promise<{ entries: unknown[]; complete: boolean }> {
    const entries: unknown[] = [];
    // `path` must already hold a query with `per_page=100`, as `&page=` is appended and a shorter
    // page ends the loop. 230 entries take three requests; 200 also take three, the last one
    // empty.
    for (let page = 1; page <= most; page += 1) {
      const found = entriesOf(await this.api([`${path}&page=${page}`]));
      entries.push(...found);
      if (found.length < 100) return { entries, complete: true };
    }
    // Exactly `most` full pages end here too, because no further page was read to show that the
    // list was over.
    return { entries, complete: false };
  }
}
