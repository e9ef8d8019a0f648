/*
 * Replays a transcript once, in order, to rebuild a session's background tasks. A start makes an
 * entry, an update overwrites how it ended, and the notification blocks in user messages give the
 * ids that the model has been told of. The result follows the order in which the tasks were
 * started.
 */
import type { TranscriptRecord } from '../sessions/transcript/records.ts';
import { notifiedTaskIds, taskNotificationPrefix } from '../sessions/view/view-items.ts';
import type { BackgroundTask } from './tasks.ts';

const lostText =
  'its end did not reach this session: the application ended before it did, or the session was copied while it ' +
  'worked. Start it again if its result is needed.';

/** The background tasks that a transcript tells of, and whether the model has heard how each of them ended. */
export function pastTasks(
  parentSessionId: string,
  records: TranscriptRecord[],
): { task: BackgroundTask; announced: boolean }[] {
  const told = new Set<string>();
  const tasks = new Map<string, BackgroundTask>();
  for (const record of records) {
    if (record.type === 'task_started') {
      // Until an update arrives the task counts as failed with lostText, so one whose last line is
      // missing still has an end to report.
      const { task_id: id, subagent = '', description = '' } = record.task ?? {};
      tasks.set(id, {
        id,
        parentSessionId,
        subagent,
        description,
        status: 'failed',
        result: lostText,
        transcript: '',
        turns: 0,
        started: new Date(record.timestamp),
      });
    } else if (record.type === 'task_updated') {
      const { task_id: id, status = 'failed', reason = '' } = record.task ?? {};
      const task = tasks.get(id);
      // An update for an id without a start before it is dropped.
      if (task) Object.assign(task, { status, result: reason });
    } else if (record.type === 'user') {
      for (const block of record.blocks) {
        if (block.type !== 'text' || !block.text.startsWith(taskNotificationPrefix)) continue;
        for (const id of notifiedTaskIds(block.text)) told.add(id);
      }
    }
  }
  return [...tasks.values()].map(task => ({ task, announced: told.has(task.id) }));
}
