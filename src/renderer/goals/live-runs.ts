/*
 * Keeps a list of running subagents above the prompt box in step with what the engine reports for
 * the shown session. Switching sessions empties the list and asks the engine anew; its
 * `subagents.live` answers then fill it. Both go through `take`, which holds the current runs,
 * publishes the running count and drives a one-second redraw. Finished tasks arrive separately as
 * lines and become notices in the conversation they belong to.
 */
import type { DesktopApi } from '../../shared/messages/desktop-api.ts';
import type { LiveSubagent } from '../../shared/messages/views.ts';
import { type WorkRow, workRows } from '../chat/composer/work-rows.ts';
import type { ChatController } from '../chat/controller.ts';
import { firstLineCut, formatTokens } from '../chat/status/formats.ts';
import { taskLine } from '../chat/transcript/rows.ts';
import { durationText } from '../chat/transcript/times.ts';
import { openSessionOf, type PageFacts } from '../facts.ts';
import type { OutputHandlers } from '../outputs.ts';

export type LiveRunsPage = {
  request: DesktopApi['engine']['request'];
  facts: PageFacts;
  chat: Pick<ChatController, 'noticeIn'>;
};

/**
 * Runs beyond this number are summed up in one extra row: with 6 runs, four rows and "… 2개 더" are
 * shown.
 */
const shownRuns = 4;

/** Shows the subagents that work for the shown session, each background task with the button that stops it. */
export function liveRuns({
  request,
  facts,
  chat,
}: LiveRunsPage): OutputHandlers<'subagents.live' | 'task.line'> {
  const showRows = workRows('실행 현황');
  let runs: LiveSubagent[] = [];
  let clock = 0;
  // Tasks whose stop was requested. Rows are rebuilt on each draw, so the changed button text must
  // be remembered outside them; the ids stay until no run is left.
  const stopping = new Set<string>();

  const draw = () => {
    const rows = runs.slice(0, shownRuns).map(toRow);
    const more = runs.length - shownRuns;
    showRows(more > 0 ? [...rows, { id: 'more', icon: 'users', text: `… ${more}개 더` }] : rows);
  };
  const toRow = (run: LiveSubagent): WorkRow => {
    const { id, background } = run;
    const row = { id, ...liveRunTexts(run, Date.now()), help: run.description };
    if (!background) return row;
    const stop = () => {
      // Read at the click, not when the row was drawn.
      const sessionId = openSessionOf(facts);
      if (!sessionId) return;
      stopping.add(id);
      request({ type: 'task.cancel', sessionId, taskId: id });
      draw();
    };
    const text = stopping.has(id) ? '멈추는 중…' : '멈추기';
    return { ...row, button: { text, help: `이 백그라운드 작업 멈추기 (작업 ${id})`, action: stop } };
  };
  // Replaces the whole list; nothing is merged with the previous one. The old timer is cleared
  // first, or each update would add another one that keeps drawing.
  const take = (live: LiveSubagent[], running: number) => {
    runs = live;
    facts.tasks.set(running);
    draw();
    clearInterval(clock);
    // Their times go on.
    if (runs.length > 0) clock = window.setInterval(draw, 1_000);
    else stopping.clear();
  };

  // Emptied before asking, so that the runs of the previous session do not stand under the new one
  // while the answer is on its way.
  facts.shown.follow(() => {
    take([], 0);
    const sessionId = openSessionOf(facts);
    if (sessionId) request({ type: 'subagents.list', sessionId });
  });
  facts.engine.follow(state => {
    if (state === 'stopped') take([], 0);
  });

  return {
    'subagents.live': ({ sessionId, live, running }) => {
      // Reports for other sessions are dropped; they are requested again when such a session is
      // shown.
      if (sessionId === openSessionOf(facts)) take(live, running);
    },
    'task.line': ({ sessionId, line }) => {
      const { text, failed } = taskLine(line, !facts.activity.value.running.includes(sessionId));
      // Nothing is wrong with one that was stopped.
      const wrong = failed && line.task.status !== 'cancelled';
      chat.noticeIn(sessionId, text, wrong ? 'notice task-failed' : 'notice task');
    },
  };
}

function liveRunTexts(run: LiveSubagent, now: number): Pick<WorkRow, 'text' | 'state'> {
  const { name, background, description, tool, tokens, startedAt } = run;
  const who = background ? `${name} (백그라운드)` : name;
  // A start later than `now` counts as 0 seconds; 65,000 ms gives 65.
  const time = durationText(Math.max(0, now - startedAt) / 1_000);
  return {
    text: [who, firstLineCut(description.trim(), 60)].filter(Boolean).join(' · '),
    state: `${tool ?? '생각 중'} · ${formatTokens(tokens)} 토큰 · ${time}`,
  };
}
