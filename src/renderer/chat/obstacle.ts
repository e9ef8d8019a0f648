import type { PageFacts } from '../facts.ts';
import type { SessionChoices } from './choices.ts';
import type { ChatSessions } from './sessions.ts';

export const stoppedText = '엔진이 멈췄습니다. oru를 다시 시작하면 이어서 할 수 있습니다.';

type Sending = { facts: PageFacts; sessions: ChatSessions; choices: SessionChoices };

export const noModelText = '쓸 수 있는 모델이 없습니다.';

/** Why no message can be sent in the shown session now; null when one can. */
export const sendingObstacle = (page: Sending): string | null =>
  writingObstacle(page) ?? (page.choices.models.available ? null : noModelText);

/** Why not even a command can be given there. */
export function writingObstacle({ facts, sessions }: Omit<Sending, 'choices'>): string | null {
  const engine = facts.engine.value;
  if (engine === 'stopped') return stoppedText;
  if (engine === 'starting') return '';
  return sessions.openId || sessions.shown.ahead
    ? null
    : '세션을 열거나 새로 시작하면 여기에 메시지를 쓸 수 있습니다.';
}
