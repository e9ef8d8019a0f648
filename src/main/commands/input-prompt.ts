const longestPrompt = 200;

const inputPromptPhrases = [
  'password',
  'passphrase',
  'passcode',
  'pin:',
  '암호',
  '비밀번호',
  'verification code',
  '[y/n]',
  '(y/n)',
  '[y/n]?',
  '(yes/no)',
  '[yes/no]',
  'yes/no',
  'continue?',
  'proceed?',
  'are you sure',
  '계속하시겠습니까',
  'press enter',
  'press return',
  'press any key',
  'toggle visibility',
  '<cr>',
  '아무 키나',
  'username for',
  'username:',
  'login:',
];

/** A request to type or to press Enter, in Korean; other lines speak of what they read, too. */
const koreanAsks = /입력(?:하(?:세요|십시오|시오)|해 ?주(?:세요|십시오)| ?:$)|(?:enter|엔터)[^a-z]* 누르/;

/** The end of its choices, whose names may stand in the line above. */
const powerShellAsks = /\((?:default is|기본값은) "[^"]*"\):$|\[\?\] [^[]*$/;
/** Above the names of values that a command asks for. */
const missingValues =
  /^(?:supply values for the following parameters|다음 매개 변수에 대한 값|press \^c at any time to quit)/im;

const defaultValue =
  /[:?] \(([^()]+)\)$| \(([^()]+)\):$| \[([^[\]]*)\]:$|\(default: ([^()]+)\)(?: \[[^[\]]*\])?:?$/;
/** In such brackets, too, stands how far something is: "(45%)", "(3 of 10)", "(about 12s)". */
const measure = /(?<![\w-])\d[\d.,]*\s?(?:%|[:/]\d|[a-z가-힣]+(?![\w-]))/;

/** "package name: (x)", "question name (x):" or "Region [None]:". */
function endsInDefault(line: string): boolean {
  const [, ...values] = defaultValue.exec(line) ?? [];
  const value = values.find(each => each !== undefined);
  return value !== undefined && !measure.test(value);
}

/** How libraries for menus begin a question, until it is answered. */
const openQuestion = /^\? \S/;
/** Others draw a frame below theirs. */
const framedQuestion = /◆[^◇]*\n└\s*$/;

/** Below it stand its choices, if it has any: one is pointed at, the others are indented. Help may follow. */
function endsInQuestion(text: string): boolean {
  const lines = text.split('\n');
  const top = lines.findLastIndex(line => openQuestion.test(line));
  if (top < 0 || top === lines.length - 1) return top >= 0;
  const choices = lines.slice(top + 1).filter(line => !/^(?:$|[↑([])/.test(line));
  const isPointedAt = (line: string) => /^\s*[❯>»▸]/.test(line);
  const others = choices.filter(line => !isPointedAt(line));
  return (
    others.length > 0 && others.length === choices.length - 1 && others.every(line => line.startsWith(' '))
  );
}

/** Some questions have no sign. Their choices, headings among them, have boxes, or one is pointed at. */
const unsignedQuestion = /\?(?: …| \.{3})?$|^\? .* [›»](?: - .*)?$|<enter> to \w+\):$/;
const choiceOrHelp = /^(?: {2}|Instructions:$)/;
const markedChoice = /^(?:❯|(?:> )?(?:[◯◉]|\( \)|\(\*\)|\[[ x]\])) /;

function endsInChoices(text: string): boolean {
  const lines = text.trimEnd().split('\n');
  const top = lines.findLastIndex(line => unsignedQuestion.test(line));
  const choices = lines.slice(top + 1);
  return (
    top >= 0 &&
    choices.some(line => markedChoice.test(line)) &&
    choices.every(line => choiceOrHelp.test(line) || markedChoice.test(line))
  );
}

/** Behind the question may stand what it is about. */
const dottedMenu = /\?[^?\n]* (?:…|\.{3})\n(?: {2}.*\n)*[❯▸>] .*(?:\n {2}.*)*\s*$/;

/** The keys that a menu takes, or a program that watches files and would go on for ever. They end their line. */
const endsInKeys = /(?:⏎ \w+|(?:^|\n)[ ›]*press (?:.* press )?(?:q|enter|return|any key) to .*)\n?$/i;

/** The shells of languages, databases, debuggers and git: ">", ">>>", "(Pdb)", "sqlite>", "postgres=#", "What now>". */
const takesCommands = /^(?:>|>>>|\((?:pdb|gdb|lldb)\)|in \[\d+\]:|\w[^<>\n]{0,60}[\w)\]\\]>{1,2}|\w+=[#>])$/i;

/** Guesses from its last lines whether a quiet command waits for someone to type. */
export function looksLikeInputPrompt(text: string): boolean {
  if (framedQuestion.test(text) || endsInQuestion(text) || endsInChoices(text)) return true;
  if (dottedMenu.test(text)) return true;
  const lastLine = text.slice(text.lastIndexOf('\n') + 1);
  if (endsInKeys.test(text) || takesCommands.test(lastLine.trimEnd())) return true;
  const line = lastLine.trim().toLowerCase();
  if (line === '' || line.length > longestPrompt) return false;
  if (inputPromptPhrases.some(phrase => line.includes(phrase))) return true;
  if (koreanAsks.test(line)) return true;
  if (line.includes('[y]') && line.includes('[n]')) return true;
  if (line.endsWith(':') && (line.startsWith('enter ') || line.includes(' for '))) return true;
  if (/(?:\?| [‣»]|^-- .+ --)$/.test(line) || endsInDefault(line)) return true;
  return powerShellAsks.test(line) || (line.endsWith(':') && missingValues.test(text));
}

const pagerLine = /(?:\n| \x08)(?:\x1b\[7m[^\n\x1b]+\x1b\[(?:27)?m|:\x1b\[K)(?:\x1b\[[\d?]*[hlmK])*$/;

/**
 * Pagers write their last line in reverse, or a colon with nothing behind it, which only the raw output shows. Below a
 * full row, `less` writes no line feed.
 */
export const endsInPager = (raw: string) => pagerLine.test(raw);

/**
 * Whether a program fills the screen and takes keys, as editors do. The raw output may be only the end: then `before`
 * holds on.
 */
export function fillsScreen(raw: string, before: boolean): boolean {
  const entered = raw.lastIndexOf('\x1b[?1049h');
  // `gh run watch` only shows there how far it is, and ends by itself.
  const left = Math.max(raw.lastIndexOf('\x1b[?1049l'), raw.lastIndexOf('Press Ctrl+C to quit'));
  return entered === left ? before : entered > left;
}
