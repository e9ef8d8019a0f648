/*
 * Tests the form for a bug report: what checkBugForm refuses, the arguments made for the service,
 * the reading of a returned bug, and the hints at secrets in a text. Many inputs lie right on a
 * limit or one past it, so a changed limit shows up here.
 */
import { expect, test } from 'vitest';
import { bugReportArgs, checkBugForm, normalizeBug, osDescription } from './bug-report.ts';
import { matchSecretHints } from './text/secret-hints.ts';

/**
 * The given bytes come first and zeros fill the rest. The size counts bytes before the base64
 * encoding and must have room for the start, or set() throws.
 */
const image = (mimeType: string, start: number[], size = 60) => {
  const bytes = Buffer.alloc(size);
  bytes.set(start);
  return { mimeType, data: bytes.toString('base64') };
};
const jpeg = [0xff, 0xd8, 0xff];
/**
 * Twelve bytes in all, so the accepted row with a size of 12 holds nothing but this start.
 */
const webp = [...Buffer.from('RIFF0000WEBP')];
const good = image('image/jpeg', jpeg);

// Each row changes a valid form, and null means that it is accepted. Rows with two faults fix the
// order of the checks: the kind before the product, the product before the title, the number of
// images before their format. Length is counted in code points: 201 emoji are 402 UTF-16 units but
// are told as 201.
test.each([
  [{ kind: 'idea', product: 'x' }, '종류를 고르세요'],
  [{ product: 'x', title: '' }, '분류를 고르세요'],
  [{ title: ' \n' }, '제목을 한 줄로 쓰세요'],
  [{ title: 'a\rb' }, '제목을 한 줄로 쓰세요'],
  [{ title: '😀'.repeat(201) }, '제목이 201자입니다. 200자까지입니다'],
  [{ body: ' ' }, '내용이 비었습니다. 증상, 재현 순서, 기대한 동작을 쓰세요'],
  [{ body: '가'.repeat(16_385) }, '내용이 16385자입니다. 16384자까지입니다'],
  [{ images: Array(4).fill(image('image/gif', [])) }, '화면 캡처는 3장까지입니다'],
  [{ images: [good, image('image/gif', [])] }, '캡처 2: 이미지는 PNG, JPEG, WebP만 붙일 수 있습니다'],
  [{ images: [{ mimeType: 'image/png', data: 'AAA' }] }, '캡처 1: 이미지 데이터를 읽지 못했습니다'],
  [{ images: [image('image/jpeg', jpeg, 1_048_577)] }, '캡처 1: 이미지가 1MiB를 넘습니다'],
  [{ images: [image('image/png', jpeg)] }, '캡처 1: 이미지 형식이 파일 내용과 맞지 않습니다'],
  [{ title: ` ${'😀'.repeat(200)} `, body: `\n${'가'.repeat(16_384)}`, kind: 'improvement' }, null],
  [{ images: [image('image/jpeg', jpeg, 1_048_576), image('image/webp', webp, 12), good] }, null],
])('a form with %o', (changes, problem) => {
  const form = { kind: 'bug', product: 'WINDOWS', title: 't', body: 'b', images: [], ...changes };
  // An accepted form comes back trimmed. The trimming precedes the count, so 200 emoji between
  // spaces still pass.
  const trimmed = { ...form, title: form.title.trim(), body: form.body.trim() };
  expect(checkBugForm(form.product, form.title, form.body, form.images, form.kind)).toEqual(
    problem ?? trimmed,
  );
});

test('the service gets only the arguments that say something', () => {
  const form = { kind: 'bug' as const, product: 'WINDOWS', title: 't', body: 'b', images: [] };
  // The kind 'bug', the blank version, the empty system and the empty list of images are all left
  // out.
  expect(bugReportArgs(form, ' ', '')).toEqual({ product: 'WINDOWS', title: 't', body: 'b' });
  const system = osDescription(' Windows 11 ', '10.0.26100', 'x'.repeat(100));
  // Cut to 100 characters: the system and its version take 24 with the space, which leaves 76.
  expect(system).toBe(`Windows 11 (10.0.26100) ${'x'.repeat(76)}`);
  expect(osDescription('', ' ', 'x64')).toBe('x64');
  expect(bugReportArgs({ ...form, kind: 'improvement', images: [good] }, '1.2', system)).toEqual({
    product: 'WINDOWS',
    title: 't',
    body: 'b',
    kind: 'improvement',
    version: '1.2',
    os: system,
    images: [{ mime_type: 'image/jpeg', data: good.data }],
  });
});

test('a returned bug is read whatever it lacks', () => {
  const empty = {
    id: '',
    kind: 'bug',
    product: '',
    title: '',
    status: '',
    note: '',
    createdAt: '',
    updatedAt: '',
  };
  expect(normalizeBug([])).toEqual({ ...empty, imageCount: 0 });
  // Values are not converted: the number 7 gives an empty id, an unknown kind becomes 'bug', and a
  // count of 2.5 becomes 0.
  expect(normalizeBug({ id: 7, kind: 'idea', image_count: 2.5 })).toEqual({ ...empty, imageCount: 0 });
  expect(normalizeBug({ id: '7', kind: 'improvement', image_count: 2, created_at: 'now' })).toEqual({
    ...empty,
    id: '7',
    kind: 'improvement',
    imageCount: 2,
    createdAt: 'now',
  });
});

// Near misses stand beside the hits. A value of six characters counts and one of five does not;
// 172.31 is in the private range and 172.32 is outside it. Korean letters may touch an address,
// but a Latin one after it rules it out. Several keys of one kind give a single label.
test.each([
  ['Authorization: BEARER abcdefgh1234\nhost 192.168.0.10', ['Bearer 토큰', '내부 주소']],
  ['sk-12345678 한pk_12345678 SK-12345678', ['API 키']],
  ['한password = x', ['비밀번호']],
  ['비밀번호: x', ['비밀번호']],
  ['my_password: x, mytoken=123456, token=12345', []],
  ['API-Key : 123456', ['키·토큰 값']],
  [`${'-'.repeat(5)}BEGIN RSA PRIVATE ${'KEY'}${'-'.repeat(5)}`, ['개인 키']],
  ['172.32.0.1, 110.1.2.3, 10.1.2.3a, version 10.1.2', []],
  ['172.31.0.1', ['내부 주소']],
  ['10.0.0.1에서', ['내부 주소']],
  ['서버192.168.0.1로부터는', ['내부 주소']],
])('the secrets in %j', (text, labels) => {
  expect(matchSecretHints(text)).toEqual(labels);
});
