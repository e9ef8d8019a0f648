import { ToolError } from '../../../../shared/errors.ts';
import { goJsonQuote } from '../../checks/json/quote.ts';
import { resultLines } from '../results.ts';
import type { MergeRequestReport } from './report.ts';

export type MrCall = {
  mode: 'plan' | 'create' | 'merge';
  iid: number;
  title: string;
  whenPipelineSucceeds: boolean;
};

/** What the model reads about a plan or a write; a write that did not pass is a `ToolError`. */
export function mrReportText(call: MrCall, report: MergeRequestReport): string {
  const { mode } = call;
  const { status, iid, wrote } = report;
  const preview = report.preview.trim() && `${report.preview.trim()}\n`;
  const failing = resultLines(report.results.filter(result => result.status !== 'passed'));
  if (mode === 'plan') {
    return `${preview}${failing}  검사: ${status}\n  다음: ${nextAfterPlan(call, report)}`;
  }
  if (status !== 'passed') {
    const name = call.iid > 0 ? `!${call.iid}` : goJsonQuote(call.title);
    throw new ToolError(`mr ${mode} ${name}: ${status}\n${preview}${failing}`.trimEnd());
  }
  const name = iid > 0 ? `Merge Request !${iid}` : '새 Merge Request';
  if (report.autoMerged) {
    return (
      `mr merge: passed\n  ${name}에 '파이프라인이 성공하면 병합'을 걸었다(아직 병합 전)\n  쓴 것: ${wrote}\n` +
      '  다음: 사용자에게 알리고 이 턴을 끝낸다. 파이프라인을 기다리지 않는다 — GitLab이 성공하면 병합하고, ' +
      '실패하면 병합하지 않는다. GitLab에서 다시 읽어 확인했다.'
    );
  }
  return (
    `mr ${mode}: passed\n  ${name}를 ${mode === 'merge' ? '병합했다' : '만들었다'}\n  쓴 것: ${wrote}\n` +
    '  다음: 결과를 사용자에게 알린다. GitLab에서 다시 읽어 확인했다.'
  );
}

function nextAfterPlan({ whenPipelineSucceeds }: MrCall, { status, results }: MergeRequestReport): string {
  if (status === 'passed') {
    return '미리보기를 사용자에게 보여 주고 분명한 확인을 받은 뒤 confirm:true로 실행한다.';
  }
  const runs = results.some(({ findings }) => findings.some(({ code }) => code === 'pipeline_not_finished'));
  return runs && !whenPipelineSucceeds
    ? '파이프라인이 아직 돈다 — 기다리지 말고 when_pipeline_succeeds:true로 다시 mode:plan을 부른다(성공하면 GitLab이 병합한다).'
    : '막힌 검사를 사용자에게 알리고 고친 뒤 다시 mode:plan으로 계획한다.';
}
