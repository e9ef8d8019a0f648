/*
 * Checks the roles at three levels: the built-in texts and their lists, the errors of the parser,
 * and a whole session on a test engine. The session test follows one role through setting, a model
 * request, a restart and removal, so its steps depend on their order.
 */
import { expect, onTestFinished, test } from 'vitest';
import { TestEngine } from '../../../testing/engine.ts';
import {
  builtInPersonas,
  parsePersona,
  personaCategories,
  personaChoices,
  personaListText,
} from './catalogue.ts';

test('38 roles in 11 groups, each with instructions of its own, listed in one column', () => {
  expect(personaChoices()).toHaveLength(38);
  const count = (id: string) => personaChoices().filter(({ category }) => category === id).length;
  // The numbers stand in the order of the categories and add up to 38, so a new role changes both
  // this row and the total.
  expect(personaCategories().map(({ id }) => count(id))).toEqual([1, 3, 10, 1, 3, 3, 2, 6, 3, 4, 2]);
  // Drops the heading and the blank line at the top, and the blank line and the hint at the
  // bottom.
  const rows = personaListText('tester').split('\n').slice(2, -2);
  expect(rows.filter(row => row.startsWith('* '))).toEqual([expect.stringContaining('* tester ')]);
  expect(rows.every(row => row[28] === ' ' && row[29] !== ' ')).toBe(true);
  for (const text of Object.values(builtInPersonas)) {
    // Splitting gives an empty part, the front matter and then the prompt. A line "---" inside a
    // prompt would cut off what follows it here.
    const [role, ...rules] = text.split('---\n')[2]!.trim().split('\n');
    expect(role).toMatch(/^You are acting as /);
    expect(rules.length).toBeGreaterThanOrEqual(4);
    expect(rules.every(rule => rule.startsWith('- '))).toBe(true);
  }
});

test.each([
  ['no front matter', 'category: dev'],
  ['unclosed front matter', '---\ncategory: dev\n'],
  ['description and prompt are required', '---\ncategory: dev\n---\nx'],
  ['unknown category "x"', '---\ndescription: d\ncategory: x\n---\nx'],
])('a role with %s is refused', (problem, text) => {
  expect(() => parsePersona('a', text)).toThrow(`persona a: ${problem}`);
});

test('a session takes a role, keeps it over a restart, and gives it back', async () => {
  const engine = await TestEngine.start();
  onTestFinished(() => engine.close());
  const sessionId = await engine.newSession();
  const set = (name: string | null) => engine.ask({ type: 'persona.set', sessionId, name }, 'persona.view');
  // Runs a turn first, since the role shows only in a request to the model. The body is turned
  // into JSON, which is why the quotes in the expected text carry backslashes.
  const systemOf = async () => {
    await engine.run(sessionId, 'hello').done();
    return JSON.stringify(engine.models.requests.findLast(({ kind }) => kind === 'turn')!.body);
  };
  expect(await set('off')).toMatchObject({ name: '', text: '페르소나: 정해진 것이 없습니다' });
  // Names are compared with their case, and a refused one leaves the session without a role.
  expect(await set('Tester')).toMatchObject({
    name: '',
    text: expect.stringContaining('알 수 없는 이름 "Tester"'),
  });
  expect(await set('tester')).toMatchObject({ name: 'tester', text: '페르소나: tester (다음 메시지부터)' });
  expect(await systemOf()).toContain('<persona name=\\"tester\\">');
  engine.restart();
  const { view } = await engine.ask({ type: 'session.open', sessionId }, 'session.view');
  expect(view!.persona).toBe('tester');
  // Null asks for the lists and leaves the role as it is.
  expect(await set(null)).toMatchObject({
    name: 'tester',
    choices: { length: 38 },
    categories: { length: 11 },
  });
  await set('off');
  expect(await systemOf()).not.toContain('<persona');
});
