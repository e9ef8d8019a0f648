import { isRecord, oneOf, type PlainRecord } from './checks.ts';
import { maxBugImageBytes, sniffImageSize } from './images.ts';
import { codePointLength, firstCodePoints } from './text/code-points.ts';
import { catalogText } from './texts/catalogue.ts';

export type BugKind = 'bug' | 'improvement';
export const bugKinds: { value: BugKind; label: string }[] = [
  { value: 'bug', label: catalogText('desktop.win.bug.kindBug') },
  { value: 'improvement', label: catalogText('desktop.win.bug.kindProposal') },
];
export const isBugKind = oneOf('bug', 'improvement');

/** What a report can be about. The service knows each by its code. */
export const bugProducts = [
  { value: 'WINDOWS', label: 'oru Windows 앱' },
  { value: 'MAC', label: 'oru Mac 앱' },
  { value: 'CLI', label: 'oru CLI' },
  { value: 'PHONE', label: '휴대폰 연결' },
  { value: 'ACCOUNT', label: '계정과 로그인' },
  { value: 'MODELS', label: '모델 서비스' },
  { value: 'DISPATCH', label: 'oru-dispatch' },
  { value: 'MCP', label: 'MCP 서버' },
  { value: 'SEARCH', label: '웹 검색' },
  { value: 'WORKFLOW', label: '워크플로우 팩' },
  { value: 'UPDATE', label: '설치와 업데이트' },
  { value: 'DOCS', label: '도움말 문서' },
  { value: 'WEBSITE', label: '웹사이트' },
  { value: 'OTHER', label: '그 밖의 것' },
];
export const defaultBugProduct = 'WINDOWS';
export const isBugProduct = oneOf(...bugProducts.map(product => product.value));

export const bugReportTitleMax = 200;
export const bugReportBodyMax = 16_384;
export const bugReportImagesMax = 3;
/** `maxBugImageBytes` in base64. */
export const bugImageBase64Max = 1_398_104;
export const isBugImageType = oneOf('image/png', 'image/jpeg', 'image/webp');

/** The tools of the bug service. */
export const bugToolNames = ['bug_report', 'bug_mine'];
export const bugListLimit = 50;

export const bugAccountText = '버그 신고는 개인 계정으로 로그인하면 쓸 수 있습니다';
export const bugUnreachableText = catalogText('desktop.bug.unreachable');

export type BugImage = { mimeType: string; data: string };
export type BugForm = { kind: BugKind; product: string; title: string; body: string; images: BugImage[] };

/** The report as it may be sent, or the first thing the user has to mend. */
export function checkBugForm(
  product: string,
  title: string,
  body: string,
  images: BugImage[] = [],
  kind: string = 'bug',
): BugForm | string {
  if (!isBugKind(kind)) return '종류를 고르세요';
  if (!isBugProduct(product)) return '분류를 고르세요';
  const form = { kind, product, title: title.trim(), body: body.trim(), images };
  return titleProblem(form.title) ?? bodyProblem(form.body) ?? imagesProblem(images) ?? form;
}

function titleProblem(title: string): string | null {
  if (title === '' || /[\r\n]/.test(title)) return '제목을 한 줄로 쓰세요';
  return lengthProblem('제목이', title, bugReportTitleMax);
}

function bodyProblem(body: string): string | null {
  if (body === '') return '내용이 비었습니다. 증상, 재현 순서, 기대한 동작을 쓰세요';
  return lengthProblem('내용이', body, bugReportBodyMax);
}

function lengthProblem(subject: string, text: string, max: number): string | null {
  const length = codePointLength(text);
  return length > max ? `${subject} ${length}자입니다. ${max}자까지입니다` : null;
}

function imagesProblem(images: BugImage[]): string | null {
  if (images.length > bugReportImagesMax) return `화면 캡처는 ${bugReportImagesMax}장까지입니다`;
  for (const [at, image] of images.entries()) {
    const problem = checkBugImage(image);
    if (problem !== null) return `캡처 ${at + 1}: ${problem}`;
  }
  return null;
}

/** What is wrong with a screenshot, or null. */
function checkBugImage({ mimeType, data }: BugImage): string | null {
  if (!isBugImageType(mimeType)) return '이미지는 PNG, JPEG, WebP만 붙일 수 있습니다';
  if (data === '' || data.length % 4 !== 0 || !/^[A-Za-z0-9+/]*={0,2}$/.test(data)) {
    return '이미지 데이터를 읽지 못했습니다';
  }
  if (base64DecodedLength(data) > maxBugImageBytes) return '이미지가 1MiB를 넘습니다';
  const start = Uint8Array.from(atob(data.slice(0, 64)), character => character.charCodeAt(0));
  return sniffBugImageType(start) === mimeType ? null : '이미지 형식이 파일 내용과 맞지 않습니다';
}

function base64DecodedLength(data: string): number {
  const padding = data.endsWith('==') ? 2 : Number(data.endsWith('='));
  return Math.floor((data.length * 3) / 4) - padding;
}

/** The type of a screenshot from its first bytes; a JPEG's size may come much later in the file. */
function sniffBugImageType(bytes: Uint8Array): 'image/jpeg' | 'image/png' | 'image/webp' | null {
  const startsWith = (text: string, at = 0) => [...text].every((c, i) => bytes[at + i] === c.charCodeAt(0));
  if (startsWith('\xff\xd8\xff')) return 'image/jpeg';
  if (startsWith('RIFF') && startsWith('WEBP', 8)) return 'image/webp';
  return sniffImageSize(bytes)?.format === 'png' ? 'image/png' : null;
}

/** The trimmed text, cut. */
function clipText(text: string, max = 100): string {
  return firstCodePoints(text.trim(), max);
}

export function osDescription(version: string, release: string, architecture: string): string {
  const parts = [version.trim(), release.trim() && `(${release.trim()})`, architecture.trim()];
  return clipText(parts.filter(part => part !== '').join(' '));
}

/** The arguments of the service's "bug_report". */
export function bugReportArgs(form: BugForm, appVersion: string, system: string): PlainRecord {
  const { kind, product, title, body, images } = form;
  const version = clipText(appVersion);
  const os = clipText(system);
  return {
    product,
    title,
    body,
    ...(kind === 'bug' ? {} : { kind }),
    ...(version === '' ? {} : { version }),
    ...(os === '' ? {} : { os }),
    ...(images.length === 0
      ? {}
      : { images: images.map(({ mimeType, data }) => ({ mime_type: mimeType, data })) }),
  };
}

export type BugRecord = {
  id: string;
  kind: BugKind;
  product: string;
  title: string;
  status: string;
  note: string;
  imageCount: number;
  createdAt: string;
  updatedAt: string;
};

/** A bug as the service returns it, whatever it left out. */
export function normalizeBug(value: unknown): BugRecord {
  const bug = isRecord(value) ? value : {};
  const text = (key: string) => (typeof bug[key] === 'string' ? bug[key] : '');
  const imageCount = Number.isInteger(bug.image_count) ? Number(bug.image_count) : 0;
  return {
    id: text('id'),
    kind: isBugKind(bug.kind) ? bug.kind : 'bug',
    product: text('product'),
    title: text('title'),
    status: text('status'),
    note: text('note'),
    imageCount: Math.max(0, imageCount),
    createdAt: text('created_at'),
    updatedAt: text('updated_at'),
  };
}
