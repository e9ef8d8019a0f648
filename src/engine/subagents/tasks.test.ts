/*
 * Pins the zone to Seoul and checks that a task's status line gives its start time in local time,
 * not UTC.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { BackgroundTaskRegistry, taskStatusLine } from './tasks.ts';

test('the agent reads when a task was started as the clock on the wall has it', () => {
  vi.stubEnv('TZ', 'Asia/Seoul');
  onTestFinished(() => void vi.unstubAllEnvs());
  const tasks = new BackgroundTaskRegistry();
  const { id } = tasks.start('session', 'general-purpose', '');
  // Seoul is nine hours ahead, so 23:34:05Z reads 08:34:05 there.
  const task = { ...tasks.get(id, null)!, started: new Date('2026-01-01T23:34:05Z') };
  expect(taskStatusLine(task)).toContain(' started=08:34:05');
});
