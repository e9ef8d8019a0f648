/**
 * When GitLab starts pipelines, as it is usually written: for merge requests, for branches that have none, and for
 * tags. Without it, jobs without rules of their own stay out of the pipelines of merge requests.
 */
export const workflowRules = `workflow:
  rules:
    - if: $CI_PIPELINE_SOURCE == "merge_request_event"
    - if: $CI_COMMIT_BRANCH && $CI_OPEN_MERGE_REQUESTS
      when: never
    - if: $CI_COMMIT_BRANCH
    - if: $CI_COMMIT_TAG
`;

export const lacksRulesText =
  '.gitlab-ci.yml에 workflow: rules가 없다 — rules가 없는 job은 merge request의 파이프라인에 들지 않아, 테스트가 ' +
  '실패해도 병합을 막지 못한다';

const workflowKey = /^\ufeff?(["']?)workflow\1[ \t]*:(.*)$/s;

/** Whether the file leaves it to GitLab when pipelines start. What stands behind an alias or in GitLab's own template counts. */
export function lacksWorkflowRules(ciFile: string): boolean {
  const lines = ciFile.split('\n');
  if (lines.some(line => /^[^#]*\bWorkflows\/MergeRequest-Pipelines\b/.test(line))) return false;
  const at = lines.findIndex(line => workflowKey.test(line));
  if (at < 0) return true;
  const behind = workflowKey.exec(lines[at]!)![2]!;
  if (/^\s*[*!]/.test(behind) || /\brules\b/.test(behind.replace(/#.*/s, ''))) return false;
  const next = lines.findIndex((line, index) => index > at && /^[^\s#]/.test(line));
  const block = lines.slice(at + 1, next < 0 ? undefined : next);
  return !block.some(line => /^\s+(?:(["']?)rules\1|<<)\s*:/.test(line));
}
