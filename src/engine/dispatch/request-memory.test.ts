/*
 * Gives one session, "lead", three answers with the same words over a replay store in a temporary
 * folder, and records which of them RequestMemory still calls open. An open one is given at once,
 * so each call depends on those before it.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import type { E2eStores } from './e2e/opening.ts';
import { E2eReplayStore } from './e2e/stores.ts';
import type { DispatchMessage } from './groups/messages.ts';
import { RequestMemory } from './request-memory.ts';

test('an answer that its session sends again is none, but two sessions may answer in the same words', () => {
  const folder = mkdtempSync(join(tmpdir(), 'oru-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const seen = new E2eReplayStore(join(folder, 'seen.json'));
  const memory = new RequestMemory({ seen } as unknown as E2eStores);
  const gives = (sessionId: string, envelope: string) => {
    const answer = { kind: 'reply', replyTo: 'r', title: '끝', body: '했습니다', device: 'd', envelope };
    const message = { ...answer, from: { sessionId }, to: { kind: 'session' } } as unknown as DispatchMessage;
    // isOpen is false for an envelope that the store does not know, so it has to be noted first.
    seen.check('d', envelope, envelope, new Date().toISOString(), Date.now());
    const isOpen = memory.isOpen('lead', message);
    if (isOpen) memory.give('lead', message);
    return isOpen;
  };
  expect([gives('tester', '1'), gives('tester', '2'), gives('developer', '3')]).toEqual([true, false, true]);
});
