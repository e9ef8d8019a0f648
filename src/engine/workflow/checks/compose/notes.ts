import { messageOf } from '../../../../shared/errors.ts';
import { GlabError } from '../../gitlab/errors.ts';
import { redact } from '../../gitlab/redact.ts';
import {
  blockedResult,
  type CheckFinding,
  type CheckResult,
  type CheckStatus,
  failedResult,
  overallStatus,
  passedResult,
} from '../results.ts';
import { withLineFeeds } from './lines.ts';
import { quickActionLine, quickActionMessage } from './quick-actions.ts';
import type { IssueClient } from './read-issue.ts';
import { workflowValidatorNames } from './validator-names.ts';

/** How one command on an Issue went. */
export type IssueCommandReport = {
  mode: 'create' | 'edit' | 'close' | 'note';
  issue: number;
  status: CheckStatus;
  /** A write was tried, whether or not it went well. */
  wrote: boolean;
  results: CheckResult[];
};

const platformNote = 'platform-note';

/** Around the records of the lifecycle rules; whoever looks for them must not find a note's own words. */
const auditMarkers = [
  '<!-- agent-workflow-lifecycle-audit:v1:start',
  'agent-workflow-lifecycle-audit:v1:end -->',
];

/** Why a text is not written as a note, or null. */
export const checkNoteText = (text: string): CheckResult | null => {
  const refuse = (code: string, message: string) => blockedResult(platformNote, { code, message });
  if (text.trim() === '') return refuse('empty_note', '댓글 내용이 없다');
  if (auditMarkers.some(marker => text.includes(marker))) {
    return refuse(
      'note_contains_audit_marker',
      '댓글에 lifecycle 감사 기록 marker가 있다 — 감사 기록은 issue publish만 남긴다',
    );
  }
  const command = quickActionLine(text);
  return command === null ? null : refuse('note_contains_quick_action', quickActionMessage(command));
};

/** What could not be asked of GitLab, or done there. */
export const glabFinding = (error: unknown): CheckFinding =>
  error instanceof GlabError
    ? { code: error.code, message: error.summary }
    : { code: 'glab_failed', message: redact(messageOf(error)) };

/** GitLab stores a text without the blanks around it, and may store other line ends. */
const asStored = (text: string) => withLineFeeds(text).trim();

export const readBackNote = async (
  client: IssueClient,
  iid: number,
  noteId: number,
  text: string,
): Promise<CheckResult> => {
  let body: string | undefined;
  try {
    body = (await client.notes(iid)).find(({ id }) => id === noteId)?.body;
  } catch (error) {
    return blockedResult(platformNote, glabFinding(error));
  }
  if (body === undefined) {
    const message = `남긴 댓글 ${noteId}를 다시 읽지 못했다`;
    return failedResult(platformNote, { code: 'note_readback_missing', message });
  }
  if (asStored(body) !== asStored(text)) {
    const message = `댓글 ${noteId}를 다시 읽으니 쓴 글과 다르다`;
    return failedResult(platformNote, { code: 'note_readback_mismatch', message });
  }
  const message = `댓글 ${noteId}를 남기고 다시 읽어 확인했다`;
  return { ...passedResult(platformNote), findings: [{ code: 'note_written', message }] };
};

/** Writes a text that `checkNoteText` has let pass, and reads it back. */
const writeNote = async (client: IssueClient, iid: number, text: string): Promise<CheckResult> => {
  let id: number;
  try {
    id = await client.note(iid, text);
  } catch (error) {
    const message = `댓글을 남기지 못했다. 남았는지 GitLab에서 확인한다: ${redact(messageOf(error))}`;
    return failedResult(platformNote, { code: 'write_outcome_unknown', message });
  }
  return readBackNote(client, iid, id, text);
};

export const writeCheckedNote = async (
  client: IssueClient,
  iid: number,
  text: string,
): Promise<{ result: CheckResult; tried: boolean }> => {
  const refused = checkNoteText(text);
  if (refused) return { result: refused, tried: false };
  return { result: await writeNote(client, iid, text), tried: true };
};

/** The whole command that comments on an Issue. */
export const noteCommand = async (
  client: IssueClient,
  iid: number,
  text: string,
): Promise<IssueCommandReport> => {
  const report = (wrote: boolean, ...results: CheckResult[]): IssueCommandReport => ({
    mode: 'note',
    issue: iid,
    status: overallStatus(results),
    wrote,
    results,
  });
  const refused = checkNoteText(text);
  if (refused) return report(false, refused);
  try {
    await client.read(iid);
  } catch (error) {
    return report(false, blockedResult(workflowValidatorNames.read, glabFinding(error)));
  }
  return report(true, passedResult(workflowValidatorNames.read), await writeNote(client, iid, text));
};
