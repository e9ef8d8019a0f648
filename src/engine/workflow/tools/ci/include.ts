import { jobPath } from './job.ts';
import { workflowRules } from './rules.ts';

export type CiIncludePlan = {
  action: 'create-file' | 'present' | 'manual' | 'append-block' | 'add';
  /** The whole new text; null when nothing is written. */
  content: string | null;
  /** Why nothing is written. */
  detail: string;
};

const item = `- local: ${jobPath}`;

/** The top-level key, and what stands behind it on its line. */
const includeKey = /^\ufeff?(["']?)include\1[ \t]*:(.*)$/s;
const ourItem = /^\s*-\s+(?:(["']?)local\1\s*:\s*)?(["']?)\/?\.gitlab\/ci\/workflow\.yml\2(?:\s+#.*|\s*)$/s;

const isBlank = (line: string) => /^\s*$/.test(line);
const isComment = (line: string) => /^\s*#/.test(line);
const indentOf = (line: string) => /^\s*/.exec(line)![0];

/** What happens to .gitlab-ci.yml (null: there is none), so that it includes the job file. All other lines stay. */
export function planCiInclude(text: string | null): CiIncludePlan {
  if (text === null) return write('create-file', `include:\n  ${item}\n\n${workflowRules}`);
  const lines = text.split('\n');
  const at = lines.findIndex(line => includeKey.test(line));
  if (at < 0) return write('append-block', withBlock(text));
  const behind = includeKey.exec(lines[at]!)![2]!;
  const list = isBlank(behind) || /^[ \t]+#/.test(behind) ? listBehind(lines, at) : null;
  if (!list) {
    return {
      action: 'manual',
      content: null,
      detail: `include:가 문자열이나 인라인 목록으로 적혀 있다 — 사람이 \`${item}\`를 더한다`,
    };
  }
  if (list.items.some(line => ourItem.test(line))) {
    return { action: 'present', content: null, detail: `${jobPath} 항목이 이미 있다` };
  }
  const end = lines[at]!.endsWith('\r') ? '\r' : '';
  // The last line of a file may have no end, which the new line then takes over.
  const [ended, ending] = list.last === lines.length - 1 ? [end, ''] : ['', end];
  lines[list.last] += `${ended}\n${list.indent}${item}${ending}`;
  return write('add', lines.join('\n'));
}

const write = (action: CiIncludePlan['action'], content: string): CiIncludePlan => ({
  action,
  content,
  detail: '',
});

function withBlock(text: string): string {
  const end = text.includes('\r\n') ? '\r\n' : '\n';
  const gap = (text.endsWith('\n') ? '' : end) + (isBlank(text) ? '' : end);
  return `${text}${gap}include:${end}  ${item}${end}`;
}

/**
 * The list that belongs to the key on line `key`: its items' first lines, and the last line that belongs to it. Null
 * when something else stands there, such as a single record.
 */
export function listBehind(lines: string[], key: number) {
  // Items may stand in the first column, and comments anywhere.
  const next = lines.findIndex((line, at) => at > key && !/^(?:\s|#|-\s|-?$)/.test(line));
  const block = lines.slice(key + 1, next < 0 ? undefined : next);
  const first = block.find(line => !isBlank(line) && !isComment(line));
  if (first === undefined) return { items: [], indent: '  ', last: key };
  const indent = indentOf(first);
  const startsItem = (line: string) => indentOf(line) === indent && /^\s*-(?:\s|$)/.test(line);
  if (!startsItem(first)) return null;
  // A comment that is not further in than the items may be about what follows.
  const last = block.findLastIndex(
    line => !isBlank(line) && (!isComment(line) || indentOf(line).length > indent.length),
  );
  return { items: block.filter(startsItem), indent, last: key + 1 + last };
}

export function includePlanText({ action, detail }: CiIncludePlan): string {
  if (action === 'create-file') return '없어서 include와 workflow: rules(merge request·브랜치·태그)로 만든다';
  if (action === 'present') return `이미 \`${item}\`가 있다`;
  if (action === 'append-block') return 'include 블록이 없어 파일 끝에 더한다(기존 job·stage는 그대로)';
  if (action === 'add') return `이미 있는 include 블록에 \`${item}\`를 더한다(기존 job·stage는 그대로)`;
  return detail;
}
