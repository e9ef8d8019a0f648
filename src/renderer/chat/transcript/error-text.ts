const body = /\s*\{.*$/s;
const saying = /"(?:message|detail|error_description|error|title)"\s*:\s*("(?:[^"\\]|\\.)+"?)/;

/** What the engine says of a run or a session, in English. It stands behind what a person reads of it. */
const engineErrors: [said: RegExp, read: string][] = [
  [/compaction vetoed by hook/, '대화를 줄여야 하는데 hook이 압축을 막았습니다'],
  [/stopped after \d+ turns \(maxTurns\)/, '더 하려면 이어서 요청하세요'],
  [/prompt blocked by hook: .*/s, 'hook이 메시지를 막았습니다'],
  [
    /no model available: sign in to get models/,
    '쓸 수 있는 모델이 없습니다. 로그인하거나 설정의 모델 탭에서 추가하세요',
  ],
  [/this session is already running/, '이 세션은 이미 실행 중입니다'],
  [/session not found: \S+|unknown session/, '저장된 세션이 없습니다'],
  [/(?:folder not found|not a folder): .*/, '폴더가 없습니다'],
  [/the summary came back empty/, '모델이 빈 요약을 보냈습니다. 다시 하거나 다른 모델을 고르세요'],
  [/the conversation is too short to summarize/, '요약하기에는 대화가 짧습니다'],
];

/** What a person reads instead. */
const plainErrors: [said: RegExp, read: string][] = [
  [/socket hang up|connection lost(?: \([^()]*\))?/, '연결이 끊겼습니다'],
  [/the summary was cut off/, '요약이 끝나기 전에 끊겼습니다. 다시 하세요'],
];

/** What the system says of files, programs and connections, in English. */
const systemErrors: { [code: string]: string } = {
  EACCES: '권한이 없습니다',
  EPERM: '권한이 없습니다',
  EROFS: '쓸 수 없는 곳입니다',
  EBUSY: '다른 프로그램이 쓰고 있습니다',
  EEXIST: '이미 있습니다',
  EISDIR: '파일이 아니라 폴더입니다',
  ENOENT: '파일이나 폴더가 없습니다',
  ENOSPC: '디스크가 가득 찼습니다',
  ENOTDIR: '폴더가 아닙니다',
  ENOTEMPTY: '폴더가 비어 있지 않습니다',
  ECONNREFUSED: '연결을 받지 않습니다',
  ECONNRESET: '연결이 끊겼습니다',
  ETIMEDOUT: '답이 없습니다',
  ENOTFOUND: '주소를 찾지 못했습니다',
  EAI_AGAIN: '주소를 찾지 못했습니다',
};
const code = `(${Object.keys(systemErrors).join('|')})`;
const ofFile = new RegExp(`\\b${code}: [a-z][a-z ]+, [a-z]+(?: '([^'\\n]*)'(?: -> '[^'\\n]*')?)?`, 'g');
const ofConnection = new RegExp(`\\b(?:connect|getaddrinfo|read|write) ${code}\\b(?: ([^\\s()]+))?`, 'g');
const ofProgram = /\bspawn (.+?) ENOENT\b/g;

const systemText = (_: string, code: string, place?: string) =>
  place ? `${place}: ${systemErrors[code]}` : systemErrors[code]!;

/** An error as a person reads it: of a JSON body, whole or cut off, only what it says. */
export function readableError(text: string): string {
  const told = engineErrors.reduce(
    (said, [pattern, read]) => said.replace(pattern, `${read} ($&)`),
    saidIn(text),
  );
  return plainErrors
    .reduce((said, [pattern, read]) => said.replace(pattern, read), told)
    .replace(ofFile, systemText)
    .replace(ofConnection, systemText)
    .replace(ofProgram, '$1: 프로그램이나 작업 폴더가 없습니다');
}

function saidIn(text: string): string {
  const found = body.exec(text);
  const said = found && saying.exec(found[0])?.[1];
  if (!said) return text;
  const before = text.slice(0, found.index);
  return [before, unquoted(said)].filter(Boolean).join(' ');
}

function unquoted(text: string): string {
  try {
    return JSON.parse(text.endsWith('"') ? text : `${text}"`);
  } catch {
    return text.replaceAll('"', '');
  }
}
