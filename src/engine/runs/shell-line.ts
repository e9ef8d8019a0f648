/*
 * Runs one command the user typed in the folder of an open session, and adds the command and its
 * output to the conversation as a user message. runShellLine turns the request down while
 * something else works in the session, marks it in the shared `shells` set, then goes through
 * runTool and keep. A refusal, a failing tool and a failing save all come back as output with
 * `failed` set.
 */
import { messageOf } from '../../shared/errors.ts';
import type { PageRequest } from '../../shared/messages/page-requests.ts';
import type { PlatformKind } from '../../shared/paths.ts';
import { shellRunMessage } from '../../shared/prompt/shell-lines.ts';
import { push } from '../sessions/push.ts';
import { folderGone, inUseText, type Sessions } from '../sessions/sessions.ts';
import type { SessionState } from '../sessions/state.ts';
import { isoNow } from '../sessions/store.ts';
import type { ToolDefinition } from '../tools/types.ts';

export type ShellLineDeps = {
  sessions: Sessions;
  tools: ToolDefinition[];
  platform: PlatformKind;
  home: string;
  appVersion: string;
  readDeniedFor: (folder: string, sessionId: string) => (path: string) => boolean;
};

const busyText = '셸 명령은 실행이 끝난 뒤에 쓸 수 있습니다';

/** Runs the user's own "!" line: no gate, no hooks. The model reads it with the next prompt. */
export async function runShellLine(
  deps: ShellLineDeps,
  { sessionId, command }: PageRequest<'shell.run'>,
): Promise<{ output: string; failed: boolean }> {
  const { shells, openIds } = deps.sessions;
  if (!openIds.has(sessionId)) return { output: inUseText, failed: true };
  let session: SessionState;
  try {
    session = deps.sessions.load(sessionId);
  } catch (error) {
    return { output: messageOf(error), failed: true };
  }
  if (session.running || session.compacting || shells.has(sessionId))
    return { output: busyText, failed: true };
  const gone = folderGone(session.meta.cwd);
  if (gone) return { output: gone, failed: true };
  const tool = deps.tools.find(({ name }) => name === 'PowerShell');
  if (!tool) return { output: 'no shell tool', failed: true };

  // No await stands between the check of `shells` above and this line, so two requests for one
  // session cannot both get through. While the id is in the set, Sessions.close returns false and
  // a deletion is refused, so the finally has to take it out again.
  shells.add(sessionId);
  try {
    const result = await runTool(deps, session, tool, command);
    // keep is synchronous and runs before the finally, so the result is in the conversation before
    // another "!" line is accepted.
    return keep(session, command, result);
  } finally {
    shells.delete(sessionId);
  }
}

async function runTool(deps: ShellLineDeps, { meta }: SessionState, tool: ToolDefinition, command: string) {
  try {
    const output = await tool.run(
      { command, description: 'user shell command' },
      {
        cwd: meta.cwd,
        signal: new AbortController().signal,
        platform: deps.platform,
        readDenied: deps.readDeniedFor(meta.cwd, meta.id),
        readDenyRules: [],
        prepareImage: null,
        home: deps.home,
        attachedImage: () => null,
        userAgent: `oru-windows/${deps.appVersion}`,
        sessionId: meta.id,
        // A function, since Sessions.update changes `meta` in place: the tool gets the mode that
        // holds when it asks.
        sandbox: () => meta.permission_mode !== 'bypassPermissions',
        userShell: true,
      },
    );
    return { output, failed: false };
  } catch (error) {
    return { output: messageOf(error), failed: true };
  }
}

function keep(session: SessionState, command: string, result: { output: string; failed: boolean }) {
  try {
    const text = shellRunMessage(command, result.output);
    push(session, { role: 'user', content: [{ type: 'text', text }] });
    session.meta.updated_at = isoNow();
    session.store.writeMeta(session.meta);
    return result;
  } catch (error) {
    const problem = `(셸 명령 결과를 저장하지 못했습니다: ${messageOf(error)})`;
    // The command has already run, so its output is still shown, with the reason it was not kept
    // on the line below.
    return { output: `${result.output}\n${problem}`, failed: true };
  }
}
