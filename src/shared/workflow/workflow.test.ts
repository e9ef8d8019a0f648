/*
 * Checks the /workflow command from three sides: the prompt a typed line becomes, the menu that
 * leads to such lines, and the rules for names. The prompt cases go both ways, first building the
 * prompt from the words and then taking the instruction off again, since the two directions have
 * to agree on the same wrapping text. The menu cases use the real list of rows, so adding,
 * removing or reordering rows there can change what is expected here.
 */
import { expect, test } from 'vitest';
import { workflowMenuChoice, workflowMenuItems, workflowMenuRows } from './menu.ts';
import { isAgentIdCode, isProjectName } from './names.ts';
import { asTyped, withoutInstruction, workflowPrompt } from './prompt.ts';

// Each row pairs the words after /workflow with a pattern for the instruction, or null where no
// prompt may come out. Command words match in any case, so 'PIPELINE' and 'issue CLOSE 3' work. An
// unknown second word does not refuse the line: 'mr approve 3' gets the bare tool name. 'setup
// hook' is a known command that answers null itself, whereas 'frobnicate' and '' are not in the
// list of commands. 'toString' guards the lookup: were the instructions indexed by the typed word
// directly, the inherited method of that name would be found.
test.each([
  ['pipeline --wait', /^the WorkflowPipeline tool, mode "status" \(or "wait"\)$/],
  ['PIPELINE', /mode "status"$/],
  ['validate', /^the WorkflowIssue tool, mode "plan" only/],
  ['issue  validate 3', /^the WorkflowIssue tool, mode "plan" only/],
  ['issue CLOSE 3', /mode "close_plan" first, then "close" only after my yes$/],
  ['mr', /^the WorkflowMR tool, mode "status"$/],
  ['mr approve 3', /^the WorkflowMR tool$/],
  ['upgrade', /^the WorkflowSetup tool with action "upgrade": plan first/],
  ['doctor', /^the WorkflowSetup tool with action "doctor"$/],
  ['setup CI', /action "ci": plan first/],
  ['setup', /labels, ci or protect — ask me which/],
  ['issue draft 환불\n- 버튼\n\n    if (paid) refund();', /mode "plan" first \(draft and checks\)/],
  ['new a b', /^the WorkflowNew tool: mode "plan" first/],
  ['show standard core', /^the WorkflowShow tool, mode "show"$/],
  ['setup hook', null],
  ['frobnicate', null],
  ['toString', null],
  ['', null],
])('/workflow %s becomes a prompt that names %s', (args, instruction) => {
  // The words go in exactly as typed, with case, double blanks and line breaks, because splitting
  // and lower-casing are the job of workflowPrompt.
  const prompt = workflowPrompt(args);
  // Rows without an instruction end here; the steps below need a real prompt to take apart.
  if (instruction === null) return expect(prompt).toBeNull();
  // Takes the prompt apart into the typed line and the instruction. The s flag lets the dot match
  // line breaks, which the 'issue draft' row has in its text. The full stop before "Do not run
  // glab" stays outside the second group. If the prompt does not have this shape, exec gives null
  // and the destructuring throws, which fails the test too.
  const [, line, told] =
    /^\/workflow (.+)\n\n\(app: do this with (.+)\. Do not run glab in PowerShell for it\.\)$/s.exec(
      prompt ?? '',
    )!;
  // Lower-casing serves only to choose the instruction. The line itself has to keep what was
  // typed: 'issue  validate 3' keeps both blanks and 'issue CLOSE 3' its capitals.
  expect(line).toBe(args);
  // The instruction stands alone here, without the wrapping text or its closing full stop, so
  // patterns can be anchored at both ends. That is how 'mr approve 3' proves that no mode follows
  // the tool name.
  expect(told).toMatch(instruction);
  // It may come back to the prompt box, and is sent again from there.
  expect(withoutInstruction(prompt!.slice('/workflow '.length))).toBe(line);
  // Text joined before and after the command must survive, so only the bracketed instruction and
  // the blank lines leading to it may go. asTyped finds its end by the closing sentence about
  // glab, and its dot does not cross line breaks: an instruction that spans lines, or a changed
  // closing sentence, would be left in the prompt box.
  expect(asTyped(`먼저\n\n${prompt}\n\n그리고`)).toBe(`먼저\n\n/workflow ${line}\n\n그리고`);
});

// What a row leads to depends first on how many rows lie below it and only then on needsArg.
test('the menu opens levels, fills the prompt box, or runs', () => {
  // Looks the row up by its path in the real menu. A path that is no longer there gives undefined,
  // and workflowMenuChoice then throws on reading it.
  const choose = (path: string) => workflowMenuChoice(workflowMenuItems.find(item => item.path === path)!);
  // Several rows lie below 'setup', so it opens a level instead of running anything.
  expect(choose('setup')).toEqual({ kind: 'level', path: 'setup' });
  // A single row lies below 'pipeline', 'pipeline status', so that row is taken at once and its
  // path is the one returned.
  expect(choose('pipeline')).toEqual({ kind: 'run', path: 'pipeline status' });
  // Nothing lies below 'new', so the row itself is taken, and without needsArg it runs.
  expect(choose('new')).toEqual({ kind: 'run', path: 'new' });
  // The blank at the end belongs to the text: the user types the rest straight after it.
  const text = '/workflow issue draft ';
  expect(choose('issue draft')).toEqual({ kind: 'fill', path: 'issue draft', text });
  // Keeps the last word of each path, 'labels' for 'setup labels', to make the lists below short.
  const rows = (level: string | null) => workflowMenuRows(level).map(({ path }) => path.split(' ').at(-1));
  // The first level is made of the paths without a blank, in the order of the menu. It is narrower
  // than what /workflow takes: 'status' and 'list', for example, can be typed but have no row.
  expect(rows(null)).toEqual(['new', 'init', 'doctor', 'issue', 'mr', 'pipeline', 'setup', 'upgrade']);
  // Rows are found by the prefix 'setup ' with its blank, which keeps the 'setup' row itself out
  // of its own level.
  expect(rows('setup')).toEqual(['labels', 'ci', 'protect', 'hook']);
});

// Each row holds a rule, texts it must accept and texts it must refuse. A project name is one
// letter or digit and up to 99 more characters, so 100 times 'x' passes and 101 times fails. The
// endings .git and .atom are refused although their characters are allowed. 'a\n' and 'ABCD\n'
// check that a line break at the end is refused: without the m flag, $ in JavaScript matches only
// at the very end of the text.
test.each<[(text: string) => boolean, string[], string[]]>([
  [
    isProjectName,
    ['a', '9.b_c-d', 'x'.repeat(100)],
    ['', '.a', '-a', 'a b', '한글', 'a.git', 'a.atom', 'x'.repeat(101), 'a\n'],
  ],
  [isAgentIdCode, ['AB12'], ['ab12', 'ABC', 'ABCDE', 'ABCD\n']],
])('%o', (rule, good, bad) => {
  // Collects the texts that the rule judges wrongly and expects none, so a failure prints the
  // offending texts instead of a bare false.
  expect(good.filter(text => !rule(text))).toEqual([]);
  // The other way round: whatever the rule lets through here is a mistake and shows up in the
  // list.
  expect(bad.filter(rule)).toEqual([]);
});
