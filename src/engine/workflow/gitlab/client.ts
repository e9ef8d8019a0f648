import { recordOf } from '../../../shared/loose-json.ts';
import { GlabError, unexpectedOutput } from './errors.ts';
import { ProjectClient } from './project-client.ts';
import {
  entriesOf,
  type GitLabLabel,
  gitLabLabel,
  type IssueChanges,
  type IssueNote,
  type IssueRecord,
  intIn,
  issueNote,
  issueRecord,
  type MergeRequestHeadRef,
  type MergeRequestRecord,
  mergeRequestRecord,
  type PipelineJob,
  type PipelineRecord,
  pipelineJob,
  pipelineRecord,
} from './records.ts';

const encode = encodeURIComponent;

export const mayNotMerge =
  '대상 가지에 병합할 권한이 없다 — 병합할 수 있는 사람(보통 Maintainer)에게 부탁한다';

/**
 * GitLab as the workflow reads and writes it: the project of the working folder, and what lies around it. Each method
 * is one request, or one for each page, and fails only with a `GlabError`. Nothing is kept, and nothing tried again
 * unless a method says so.
 */
export class GitLabClient extends ProjectClient {
  async read(iid: number): Promise<IssueRecord> {
    const issue = issueRecord(await this.get(`/issues/${iid}`));
    if (issue.iid !== iid) throw unexpectedOutput(`#${iid}를 읽었는데 #${issue.iid}가 왔다`);
    return issue;
  }

  /** All of them, the oldest first; at most 10,000. */
  async notes(iid: number): Promise<IssueNote[]> {
    const path = `${this.project()}/issues/${iid}/notes?sort=asc&order_by=created_at&per_page=100`;
    return (await this.pages(path, 100)).entries.map(issueNote);
  }

  /** Gives the new note's id. */
  async note(iid: number, body: string): Promise<number> {
    const id = intIn(recordOf(await this.post(`/issues/${iid}/notes`, { body })), 'id');
    if (id <= 0) throw unexpectedOutput('댓글 ID가 없다');
    return id;
  }

  /** Also those that the project has from its groups. */
  async labels(): Promise<GitLabLabel[]> {
    const path = `${this.project()}/labels?per_page=100&include_ancestor_groups=true`;
    const { entries, complete } = await this.pages(path, 100);
    if (!complete) throw unexpectedOutput('라벨이 10000개를 넘어 다 읽지 못했다');
    return entries.map(gitLabLabel);
  }

  async createLabel(name: string, color: string, description: string): Promise<GitLabLabel> {
    const label = gitLabLabel(await this.post('/labels', { name, color, description }));
    if (label.name === '') throw unexpectedOutput('라벨 응답에 name이 없다');
    return label;
  }

  async create(title: string, description: string, labels: string[]): Promise<IssueRecord> {
    return issueRecord(await this.post('/issues', { title, description, labels: labels.join(',') }));
  }

  async update(iid: number, changes: IssueChanges): Promise<IssueRecord> {
    const { title, body, addLabels, removeLabels, stateEvent } = changes;
    // What is undefined is not sent.
    const sent = {
      title,
      description: body,
      add_labels: addLabels?.join(',') || undefined,
      remove_labels: removeLabels?.join(',') || undefined,
      state_event: stateEvent || undefined,
    };
    return issueRecord(await this.send('PUT', `${this.project()}/issues/${iid}`, sent));
  }

  /** The number of the newest Issue; 0 when there is none. */
  async latestIid(): Promise<number> {
    const newest = entriesOf(await this.get('/issues?per_page=1&order_by=created_at&sort=desc&state=all'));
    return intIn(recordOf(newest[0]), 'iid');
  }

  /** The 20 that changed last. */
  async mergeRequests(state = 'opened'): Promise<MergeRequestRecord[]> {
    const query = `state=${encode(state || 'opened')}&per_page=20&order_by=updated_at&sort=desc`;
    return entriesOf(await this.get(`/merge_requests?${query}`)).map(mergeRequestRecord);
  }

  async mergeRequest(iid: number): Promise<MergeRequestRecord> {
    const found = mergeRequestRecord(await this.get(`/merge_requests/${iid}`));
    if (found.iid !== iid) throw unexpectedOutput(`!${iid}를 읽었는데 !${found.iid}가 왔다`);
    return found;
  }

  async commitParents(sha: string): Promise<string[]> {
    const commit = recordOf(await this.get(`/repository/commits/${encode(sha)}`));
    return entriesOf(commit.parent_ids).filter(parent => typeof parent === 'string');
  }

  async latestPipeline(ref: string): Promise<PipelineRecord | null> {
    const query = `ref=${encode(ref)}&per_page=1&order_by=id&sort=desc`;
    const [newest] = entriesOf(await this.get(`/pipelines?${query}`));
    return newest === undefined ? null : pipelineRecord(newest);
  }

  /** Of the open merge request that comes from the branch. */
  async mergeRequestHeadRef(branch: string): Promise<MergeRequestHeadRef | null> {
    const query = `state=opened&source_branch=${encode(branch)}&per_page=1`;
    const iid = intIn(recordOf(entriesOf(await this.get(`/merge_requests?${query}`))[0]), 'iid');
    return iid === 0 ? null : { iid, ref: `refs/merge-requests/${iid}/head` };
  }

  async createMergeRequest(
    sourceBranch: string,
    targetBranch: string,
    title: string,
    description: string,
  ): Promise<MergeRequestRecord> {
    const made = mergeRequestRecord(
      await this.post('/merge_requests', {
        source_branch: sourceBranch,
        target_branch: targetBranch,
        title,
        description,
        remove_source_branch: false,
      }),
    );
    if (made.iid <= 0) throw unexpectedOutput('merge request 응답에 iid가 없다');
    return made;
  }

  /** Only while its newest commit is `sha`; with `auto`, as soon as its pipeline has succeeded. */
  async mergeMergeRequest(iid: number, sha: string, auto: boolean): Promise<MergeRequestRecord> {
    const when = auto
      ? { auto_merge: true, merge_when_pipeline_succeeds: true }
      : { merge_when_pipeline_succeeds: false };
    const body = { sha, should_remove_source_branch: false, ...when };
    const path = `${this.project()}/merge_requests/${iid}/merge`;
    const answer = await this.send('PUT', path, body).catch(error => {
      // Elsewhere this says that nobody is signed in.
      const forbidden = error instanceof GlabError && error.status === 401;
      throw forbidden ? new GlabError('glab_forbidden', mayNotMerge, 401) : error;
    });
    const merged = mergeRequestRecord(answer);
    if (merged.iid !== iid) throw unexpectedOutput('merge 응답이 다른 merge request다');
    return merged;
  }

  async pipelineJobs(pipeline: number): Promise<PipelineJob[]> {
    return entriesOf(await this.get(`/pipelines/${pipeline}/jobs?per_page=100`)).map(pipelineJob);
  }

  private post(path: string, body: object): Promise<unknown> {
    return this.send('POST', this.project() + path, body);
  }
}
