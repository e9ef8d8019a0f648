/*
 * Takes one `OrchestratorTurns` through fifteen turns of a session, and checks when the whole
 * instruction is given, how the members are listed and with what `force` the handover is asked
 * for.
 */
import { expect, test } from 'vitest';
import { dispatchEnvelopeText } from '../../shared/text/request-fence.ts';
import { OrchestratorTurns } from './turns.ts';

test('the whole instruction comes on turns 1, 7 and 13, and after the conversation was cleared', () => {
  const turns = new OrchestratorTurns();
  const forced: boolean[] = [];
  // `$&` and `$1` mean something in a replacement string, so this folder shows whether the list is
  // put in unchanged.
  const members = [
    { role: 'tester', name: 'tester-1', dir: '/a/$&$1', running: true },
    { role: 'planner', name: 'planner-1', dir: '/b', running: false },
  ];
  const turn = () =>
    turns.text('s', members, force => {
      forced.push(force);
      return '## reports';
    });
  const texts = Array.from({ length: 13 }, turn);
  const whole = texts.flatMap((text, index) => (text.endsWith('\n\n## reports') ? [index + 1] : []));
  expect(whole).toEqual([1, 7, 13]);
  const list =
    '담당:\n- tester (tester-1) · 폴더 /a/$&$1 · 실행 중\n- planner (planner-1) · 폴더 /b · 돌지 않음(/workgroup start로 다시 뜸)\n\n';
  expect(
    texts.every(text => text.startsWith('**워크그룹 오케스트레이터 회차**') && text.includes(list)),
  ).toBe(true);
  // Nobody has to read the instruction again and again.
  const shown = texts.slice(0, 2).map(text => dispatchEnvelopeText(`${text}\n\nTyped since`));
  const heading = `워크그룹 오케스트레이터 회차\n\n${list}`;
  expect(shown).toEqual([`${heading}## reports\n\nTyped since`, `${heading}Typed since`]);
  // Turn 14 is short, and turn 15 would be too without `forget`; now it is whole, and `force` is
  // true.
  turn();
  turns.forget('s');
  expect(turn()).toContain('## reports');
  expect(forced).toEqual([false, false, false, true]);
});
