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
  '아무 키나',
  'username for',
  'login:',
];

/** A request to type or to press Enter, in Korean; other lines speak of what they read, too. */
const koreanAsks = /입력(?:하(?:세요|십시오|시오)|해 ?주(?:세요|십시오)| ?:$)|(?:enter|엔터)[^a-z]* 누르/;

/** The end of its choices, whose names may stand in the line above. */
const powerShellAsks = /\((?:default is|기본값은) "[^"]*"\):$|\[\?\] [^[]*$/;
/** Above the names of parameters that a command must have. */
const missingValues = /^(?:supply values for the following parameters|다음 매개 변수에 대한 값)/im;

/** Guesses from its last line whether a quiet command waits for someone to type. */
export function looksLikeInputPrompt(text: string): boolean {
  const line = text
    .slice(text.lastIndexOf('\n') + 1)
    .trim()
    .toLowerCase();
  if (line === '' || line.length > longestPrompt) return false;
  if (inputPromptPhrases.some(phrase => line.includes(phrase))) return true;
  if (koreanAsks.test(line)) return true;
  if (line.includes('[y]') && line.includes('[n]')) return true;
  if (line.endsWith(':') && (line.startsWith('enter ') || line.includes(' for '))) return true;
  return line.endsWith('?') || powerShellAsks.test(line) || (line.endsWith(':') && missingValues.test(text));
}
