import type { PageFacts } from '../facts.ts';
import type { SessionChoices } from './choices.ts';
import type { ChatSessions } from './sessions.ts';

export const stoppedText = '엔진이 멈췄습니다. oru를 다시 시작하면 이어서 할 수 있습니다.';

type Sending = { facts: PageFacts; sessions: ChatSessions; choices: SessionChoices };

/** Why nothing can be sent in the shown session now; null when it can. */
export function sendingObstacle({ facts, sessions, choices }: Sending): string | null {
  const engine = facts.engine.value;
  if (engine === 'stopped') return stoppedText;
  if (engine === 'starting') return '';
  if (!sessions.openId) return '세션을 열거나 새로 시작하면 여기에 메시지를 쓸 수 있습니다.';
  return choices.models.available ? null : '쓸 수 있는 모델이 없습니다.';
}
