/*
 * Plays the demonstrations that use tools, and supplies the helpers that other demonstrations
 * share. A function first returns a tool call through `call`; the app runs it and asks again, and
 * the function then sees `turns` above 0 and the results in `outcomes`. From there it either makes
 * a further call, as reading and editing do, or closes with `reportOutcomes`. The conversation
 * itself is the only memory between these steps.
 */
import type { Answer } from '../steps.ts';
import type { Talk, ToolOutcome } from './talk.ts';

/**
 * `writeFile` and `editFile` have to agree on this name, since one edits what the other made.
 */
const note = 'practice-note.md';

/**
 * The result never exceeds `length`, ellipsis included: `abcdef` with 5 gives `abcd…`.
 */
export const shorten = (text: string, length: number) =>
  text.length > length ? `${text.slice(0, length - 1)}…` : text;

/**
 * All or nothing: if one tool is not offered, none is called and the answer is a plain text that
 * names the first missing one.
 */
export function call(
  talk: Talk,
  why: string,
  ...calls: { tool: string; input: { [key: string]: unknown } }[]
): Answer {
  const missing = calls.find(({ tool }) => !talk.tools.includes(tool));
  if (!missing) return [{ text: why }, ...calls];
  const text = talk.say(
    `이 요청에는 \`${missing.tool}\` 도구가 들어 있지 않아서 보여 드릴 수 없어요.`,
    `This request does not offer the \`${missing.tool}\` tool, so I cannot show it.`,
  );
  return [{ text }];
}

/** Lines of a file as Read gives them, without their numbers. */
const fileLines = (content: string) =>
  content.split('\n').flatMap(line => /^ *\d+\t(.*)$/.exec(line)?.[1] ?? []);

/** One sentence on what a tool gave back. */
function describe({ name, input, content, failed }: ToolOutcome, { say }: Talk): string {
  // The first field present names the subject. A PowerShell call has both a command and a
  // description, and the command wins.
  const about = `\`${shorten(String(input.file_path ?? input.pattern ?? input.command ?? input.description ?? name), 60)}\``;
  const lines = content.split('\n').filter(line => line.trim() !== '');
  const first = shorten(lines[0]?.trim() ?? '', 100);
  // Comes before the cases by tool, because an error text has no numbered lines and a failed Read
  // would be described as a file of 0 lines.
  if (failed)
    return say(`${name} ${about}: 되지 않았어요. ${first}`, `${name} ${about} did not work. ${first}`);
  if (name === 'Read') {
    // Blank lines of the file count here, since an empty string survives `??`; the quoted
    // beginning below skips them.
    const text = fileLines(content);
    const start = `\`${shorten(text.find(line => line.trim() !== '')?.trim() ?? '', 60)}\``;
    return say(
      `${about} 파일은 ${text.length}줄이고, ${start} 줄로 시작해요.`,
      `${about} has ${text.length} lines and begins with ${start}.`,
    );
  }
  // Text that opens with a bracket is taken for a remark and not a list of paths, so it goes to
  // the general sentence at the end.
  if (name === 'Glob' && !first.startsWith('(')) {
    const some = lines
      .slice(0, 3)
      .map(line => `\`${line}\``)
      .join(', ');
    return say(
      `${about} 검색으로 파일 ${lines.length}개를 찾았어요: ${some}${lines.length > 3 ? ' …' : ''}`,
      `${about} finds ${lines.length} file(s): ${some}${lines.length > 3 ? ' …' : ''}`,
    );
  }
  return say(`${name} ${about}의 결과: ${first}`, `${name} ${about} gave: ${first}`);
}

/** The short answer after a tool call. */
export function reportOutcomes(talk: Talk): Answer {
  const lines = talk.outcomes.map(outcome => describe(outcome, talk));
  if (lines.length === 0) return [{ text: talk.say('더 할 일이 없어요.', 'There is nothing left to do.') }];
  if (lines.length === 1) return [{ text: lines[0]! }];
  const intro = talk.say('도구가 모두 답했어요.', 'All the tools have answered.');
  return [{ text: `${intro}\n\n${lines.map(line => `- ${line}`).join('\n')}` }];
}

export const listFiles = (talk: Talk): Answer =>
  talk.turns > 0
    ? reportOutcomes(talk)
    : call(talk, talk.say('폴더의 파일을 찾아볼게요.', 'Let me look for files in the folder.'), {
        tool: 'Glob',
        input: { pattern: '**/*' },
      });

const read = (talk: Talk, file: string) =>
  call(talk, talk.say(`\`${file}\` 파일을 읽어 볼게요.`, `Let me read \`${file}\`.`), {
    tool: 'Read',
    input: { file_path: file },
  });

/** Without a name it looks for a file first, as a real model would. */
export function readFile(talk: Talk): Answer {
  // Takes the first word with a dot and an ending: `read README.md` gives `README.md`.
  const named = /[^\s"'`]+\.\w+/.exec(talk.prompt)?.[0];
  if (talk.turns === 0) return named ? read(talk, named) : listFiles(talk);
  const [found] = talk.outcomes;
  // A Glob that worked leads on to a Read. Anything else, the Read's own result included, is
  // reported, which ends the chain.
  if (found?.name !== 'Glob' || found.failed) return reportOutcomes(talk);
  const files = found.content.split('\n').filter(line => /\.(md|txt|json|[jt]s|py|html|css)$/.test(line));
  // The `^` accepts a readme at the top of the folder, not `docs/readme.md`. With `src/a.ts` and
  // `README.md` found, the second is read; without a readme it is the first file listed.
  const file = files.find(path => /^readme/i.test(path)) ?? files[0];
  if (file) return read(talk, file);
  const text = talk.say(
    '이 폴더에는 읽을 만한 파일이 없어요. 먼저 `파일 쓰기`를 입력해 보세요.',
    'This folder has no file worth reading. Type `write a file` first.',
  );
  return [{ text }];
}

export function search(talk: Talk): Answer {
  if (talk.turns > 0) return reportOutcomes(talk);
  const word =
    /^search (?:for )?(.+)$/i.exec(talk.prompt)?.[1] ?? /^(.+?)\s*(?:검색|찾)/.exec(talk.prompt)?.[1];
  const pattern = (word ?? 'TODO').replace(/["'`?!.]/g, '');
  return call(
    talk,
    talk.say(`파일 안에서 \`${pattern}\` 검색을 해 볼게요.`, `Let me search for \`${pattern}\`.`),
    {
      tool: 'Grep',
      input: { pattern },
    },
  );
}

export function writeFile(talk: Talk): Answer {
  if (talk.turns > 0) return reportOutcomes(talk);
  // The last line must keep the form that `editFile` looks for, a label, a colon and a number.
  const content = talk.say(
    '# 연습 메모\n\n연습용 모델이 쓴 파일입니다. 지워도 됩니다.\n\n고친 횟수: 0\n',
    '# Practice note\n\nThe practice model wrote this file. You can delete it.\n\nEdits: 0\n',
  );
  return call(talk, talk.say(`\`${note}\` 파일을 써 볼게요.`, `Let me write \`${note}\`.`), {
    tool: 'Write',
    input: { file_path: note, content },
  });
}

/** Changes the count in the note that `writeFile` wrote, after reading what it is now. */
export function editFile(talk: Talk): Answer {
  if (talk.turns === 0) return read(talk, note);
  const [outcome] = talk.outcomes;
  // After the Edit the outcome is no longer a Read, so this line reports it and stops a second
  // edit.
  if (outcome?.name !== 'Read') return reportOutcomes(talk);
  // Accepts both labels, as the note may have been written in another language than the present
  // prompt. A failed Read has no such line and leads to the hint below.
  const line = fileLines(outcome.content).find(text => /^(고친 횟수|Edits): \d+$/.test(text));
  if (!line) {
    const text = talk.say(
      `고칠 메모가 없어요. 먼저 \`파일 쓰기\`를 입력해 보세요.`,
      'There is no note to edit yet. Type `write a file` first.',
    );
    return [{ text }];
  }
  // `Edits: 9` becomes `Edits: 10`. The old line is sent exactly as it was read, so that the Edit
  // can find it.
  const changed = line.replace(/\d+$/, count => String(Number(count) + 1));
  return call(talk, talk.say('숫자를 하나 올릴게요.', 'Let me raise the count by one.'), {
    tool: 'Edit',
    input: { file_path: note, old_string: line, new_string: changed },
  });
}

export const runCommand = (talk: Talk): Answer =>
  talk.turns > 0
    ? reportOutcomes(talk)
    : call(talk, talk.say('명령을 하나 실행해 볼게요.', 'Let me run a command.'), {
        tool: 'PowerShell',
        input: { command: 'git --version', description: talk.say('git 버전 보기', 'Show the git version') },
      });

/**
 * Three calls in one answer bring three outcomes, which `reportOutcomes` shows as a list.
 */
export const severalTools = (talk: Talk): Answer =>
  talk.turns > 0
    ? reportOutcomes(talk)
    : call(
        talk,
        talk.say('도구 세 개를 한꺼번에 부를게요.', 'Let me call three tools at once.'),
        { tool: 'Glob', input: { pattern: '*' } },
        { tool: 'Glob', input: { pattern: '**/*.md' } },
        { tool: 'Grep', input: { pattern: 'TODO', output_mode: 'count' } },
      );

/** What only a person may decide: no rule, no mode and no classifier answers for him. */
export const leftToPerson = /practice-\d+\.txt/;

/** Another command each time, so that no earlier yes covers it. */
export function askFirst(talk: Talk): Answer {
  if (talk.turns > 0) return reportOutcomes(talk);
  // Gives 1000 to 9999, so the number has four digits.
  const number = 1_000 + Math.floor(Math.random() * 9_000);
  // The file name in the command has to fit `leftToPerson`: `classify` tests for it first and then
  // gives no verdict, which leaves the question to the person.
  return call(
    talk,
    talk.say(
      '파일을 하나 만들려고 해요. 허락해도 되고, 거절해도 됩니다.',
      'I would like to make a file. You can allow it, or refuse.',
    ),
    {
      tool: 'PowerShell',
      input: {
        command: `node -e "require('fs').writeFileSync('practice-${number}.txt', 'hello')"`,
        description: talk.say('연습용 파일 만들기', 'Make a practice file'),
      },
    },
  );
}
