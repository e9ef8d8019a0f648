import { orchestratorShortText, orchestratorTurnText } from './texts/orchestrator-turn.ts';

const shortTurns = 5;

/** A member as an orchestrator is told of it. */
export type TickMember = { role: string; name: string; dir: string; running: boolean };

function memberListText(members: readonly TickMember[]): string {
  const lines = members.map(
    ({ role, name, dir, running }) =>
      `- ${role} (${name}) · 폴더 ${dir} · ${running ? '실행 중' : '돌지 않음(/workgroup start로 다시 뜸)'}`,
  );
  return (
    lines.join('\n') || '- (이 세션이 띄운 백그라운드 담당 없음 — /workgroup으로 그룹 구성원을 확인한다)'
  );
}

/** Says the whole instruction now and then, and in between only what is to be done. */
export class OrchestratorTurns {
  private readonly since = new Map<string, number>();
  private readonly cleared = new Set<string>();

  /** `handover` gives the last reports; `force` asks for the session's own, too. */
  text(sessionId: string, members: readonly TickMember[], handover: (force: boolean) => string): string {
    const list = memberListText(members);
    const count = this.since.get(sessionId) ?? shortTurns;
    if (count < shortTurns) {
      this.since.set(sessionId, count + 1);
      return orchestratorShortText(list);
    }
    this.since.set(sessionId, 0);
    const before = handover(this.cleared.delete(sessionId));
    return [orchestratorTurnText(list).trimEnd(), before].filter(part => part !== '').join('\n\n');
  }

  /** The conversation has lost the whole instruction. */
  forget(sessionId: string): void {
    this.since.delete(sessionId);
    this.cleared.add(sessionId);
  }
}
