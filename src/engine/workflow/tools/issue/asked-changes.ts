import { textIn } from '../../../../shared/loose-json.ts';
import { resolvePath } from '../../../../shared/paths.ts';
import type { ToolInput } from '../../../tools/types.ts';
import { composeIssue } from '../../checks/compose/compose.ts';
import { getWorkflowPack } from '../../pack/load.ts';
import type { WorkflowPack } from '../../pack/pack.ts';
import { lineDiff } from '../line-diff.ts';
import { contractSourcesOf } from './run-publish.ts';
import { shownPreviews } from './shown-previews.ts';

/**
 * What an edit changes in the Issue as its last preview found it, for the question about that edit. Null for a new
 * Issue, without such a preview, and for documents that make no Issue: then there is only the whole of them to read.
 */
export function askedChanges(
  cwd: string,
  input: ToolInput,
  { contract = '', fields = '' }: { contract?: string; fields?: string },
  previews = shownPreviews,
  packOf: () => WorkflowPack | null = getWorkflowPack,
): string | null {
  const { mode, issue } = input;
  if (mode !== 'publish' || typeof issue !== 'number' || issue <= 0) return null;
  const seen = previews.of(resolvePath(cwd, textIn(input, 'dir').trim() || '.'), issue, 'edit');
  if (!seen) return null;
  try {
    const sources = contractSourcesOf(packOf()!);
    const { title, body } = composeIssue(sources, Buffer.from(contract), Buffer.from(fields), undefined);
    const { added, removed, lines, more } = lineDiff(seen.body.replaceAll('\r\n', '\n'), body);
    return [
      ...(title === seen.title ? [] : [`제목: ${seen.title}`, `   → ${title}`]),
      `본문: +${added} -${removed}줄`,
      ...lines,
      ...(more > 0 ? [`… 바뀐 줄 ${more}개 더(아래 전체에 있다)`] : []),
    ].join('\n');
  } catch {
    return null;
  }
}
