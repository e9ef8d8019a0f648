/*
 * Renders a WorkflowPack as the Korean plain text for listing, showing and searching its
 * documents. The three formatters narrow the catalog with selectEntries, then either measure the
 * entries themselves or hand them to the reader functions, and finish by turning string arrays
 * into newline-ended lines. The output names the pack's version and digest through packLine, so a
 * reader can tell which rules the text came from. Lookup errors while showing a document are
 * reworded so that they suggest a next step.
 */
import type { CatalogEntry } from './catalog.ts';
import { columnTable, sectionsText, sizeText, tocTable } from './columns.ts';
import { AmbiguousMatchError, findDocument, NoMatchError, similarDocuments } from './find.ts';
import { selectEntries } from './kinds.ts';
import type { KnownIssue } from './known-issues.ts';
import { isMarkdownPath, sectionCounts, tableOfContents } from './markdown.ts';
import type { WorkflowPack } from './pack.ts';
import type { PackKind } from './paths.ts';
import {
  NotMarkdownError,
  type ShowOptions,
  type ShowResult,
  searchDocument,
  showDocument,
} from './reader.ts';

/**
 * Counted in code points, not in UTF-16 units; see capped.
 */
const searchLineCap = 200;

/**
 * The mapped type demands a label for each kind of KnownIssue, so a new kind does not type-check
 * until it has one here.
 */
const issueKindLabels: { [K in KnownIssue['kind']]: string } = {
  missing_ref: '배포에 없음',
  stale_version_ref: '낡은 버전 참조',
  schema_id_mismatch: '$id 이름 다름',
  version_mismatch: '버전 다름',
};

/** Names exactly which rules were read. */
export const packLine = ({ name, version, packDigest }: WorkflowPack): string =>
  `${name} ${version} · 보정본 digest ${packDigest}`;

const linesText = (lines: string[]): string => lines.map(line => `${line}\n`).join('');

/**
 * The star marks a version that a correction changed, as in "1.2.0*"; the lines that begin with
 * "*" below the list or in the head explain it.
 */
const versionText = ({ version, versionCorrected }: CatalogEntry): string =>
  `${version || '-'}${versionCorrected ? '*' : ''}`;

const versionChange = ({ originalVersion, version }: CatalogEntry): string =>
  `${originalVersion || '(원본 registry에 없음)'} → ${version}`;

/**
 * added is tested first because added files are flagged as corrected too.
 */
const originText = ({ added, corrected }: CatalogEntry): string =>
  added ? 'oru 작성' : corrected ? '본문' : '-';

export function formatPackList(pack: WorkflowPack, kinds: readonly PackKind[], withSeed: boolean): string {
  const entries = selectEntries(pack.catalog(), kinds, withSeed);
  // The kind column appears only when the selected entries really differ in kind, not merely when
  // several kinds were asked for.
  const isMixed = new Set(entries.map(({ kind }) => kind)).size > 1;
  const header = ['ID', '버전', '절', '크기', '보정', '제목'];
  const rows = entries.map(entry => {
    const { id, path, size, title } = entry;
    // A function, so that files other than Markdown are not decoded for nothing.
    const text = () => Buffer.from(pack.content(path)).toString('utf8');
    const sections = isMarkdownPath(path) ? `${sectionCounts(tableOfContents(text())).h2}` : '-';
    return [id, versionText(entry), sections, sizeText(size), originText(entry), title || '-'];
  });
  const table = isMixed
    ? [['종류', ...header], ...rows.map((row, index) => [entries[index]!.kind, ...row])]
    : [header, ...rows];
  const changed = entries.filter(({ versionCorrected }) => versionCorrected);
  return (
    columnTable(table) +
    linesText([
      `${entries.length}개 · ${packLine(pack)}`,
      ...changed.map(entry => `* 버전 보정: ${entry.id} ${versionChange(entry)}`),
    ])
  );
}

export function formatPackShow(
  pack: WorkflowPack,
  kinds: readonly PackKind[],
  id: string,
  { original, ...options }: ShowOptions & { original: boolean },
): string {
  // Seed entries take part in the lookup only when more than one kind is searched.
  const entries = selectEntries(pack.catalog(), kinds, kinds.length > 1);
  let shown: ShowResult;
  try {
    const entry = findDocument(entries, id);
    // Thrown inside the try, yet it reaches the caller as written, because readerErrorText hands
    // back errors it does not know. Without this check pack.original would throw its own, less
    // helpful message.
    if (original && entry.added) throw new Error(`${entry.id}는 oru가 쓴 파일이라 보정 전 원본이 없다`);
    shown = showDocument(original ? pack.original(entry.path) : pack.content(entry.path), entry, options);
  } catch (error) {
    throw readerErrorText(error, kinds, entries);
  }
  const { entry } = shown;
  // Listed for the original as well; the note then says that the text above does not contain them.
  const corrections = pack.corrections().filter(({ target }) => target === entry.path);
  const note = original ? '(위 원본에는 적용 안 됨)' : '';
  return (
    linesText(headLines(pack, shown, original)) +
    (options.toc ? tocTable(shown.toc) : linesText(bodyLines(shown, Boolean(options.lines)))) +
    linesText([
      ...(corrections.length > 0 ? [`이 문서의 보정${note} ${corrections.length}건:`] : []),
      ...corrections.map(correction => `  ${correction.id} [${correction.decision}] ${correction.reason}`),
      ...issueLines(pack, shown, Boolean(options.toc)),
    ])
  );
}

function headLines(pack: WorkflowPack, shown: ShowResult, original: boolean): string[] {
  const { entry, headerVersion, totalLines, toc, size } = shown;
  const { id, version, versionCorrected, kind, path, title, aliases, added, corrected } = entry;
  // An entry with neither a version nor a version correction shows just its id. An empty version
  // that was corrected still prints, as "-*".
  const hasVersion = version !== '' || versionCorrected;
  const source = original ? '원본(보정 전)' : '보정본';
  const sections = isMarkdownPath(path) ? sectionsText(toc) : '';
  // Reported only when both versions are known; an empty one on either side is no contradiction.
  const otherVersion = headerVersion !== '' && version !== '' && headerVersion !== version;
  // The last line leaves out added files, which have their own line above it, and the original
  // view, where the corrected body is not what is shown.
  return [
    `${id}${hasVersion ? ` ${versionText(entry)}` : ''} · ${kind} · ${packLine(pack)}`,
    `경로: ${path} · ${source} · ${totalLines}줄 · ${sizeText(size)}${sections}`,
    ...(title ? [`제목: ${title}`] : []),
    ...(aliases.length > 0 ? [`별칭: ${aliases.join(', ')}`] : []),
    ...(versionCorrected ? [`* 버전 보정: registry ${versionChange(entry)}`] : []),
    ...(otherVersion ? [`문서 머리 버전: ${headerVersion} (registry는 ${version})`] : []),
    ...(added ? ['보정: oru가 쓴 파일 (원본에 없음)'] : []),
    ...(corrected && !added && !original ? ['보정: 본문이 보정됨 (original로 보정 전)'] : []),
  ];
}

function bodyLines({ section, from, to, lines }: ShowResult, isRange: boolean): string[] {
  const width = `${to}`.length;
  return [
    ...(section ? [`§${section.number} ${section.title} (L${section.line}-${section.end})`] : []),
    ...(isRange ? [`L${from}-${to}`] : []),
    ...lines.map(({ n, text }) => `${`${n}`.padStart(width)}${text === '' ? '' : `  ${text}`}`),
  ];
}

/**
 * Reports the known issues that concern the lines on display. A table of contents gets only their
 * number, and a document without issues gets no line at all.
 */
function issueLines(pack: WorkflowPack, { entry, from, to }: ShowResult, tocOnly: boolean): string[] {
  const all = pack.knownIssues().filter(({ path }) => path === entry.path);
  if (all.length === 0) return [];
  if (tocOnly) return [`알려진 문제 ${all.length}건 (본문·절·줄 범위를 보면 그 범위의 것을 붙인다)`];
  const shown = all.filter(({ line }) => line === 0 || to === 0 || (from <= line && line <= to));
  // Still gives the total, so that an empty range is not mistaken for a document without issues.
  if (shown.length === 0) return [`알려진 문제: 이 범위에는 없음 (이 문서 전체 ${all.length}건)`];
  const rest = shown.length === all.length ? '' : `, 이 문서 전체 ${all.length}건`;
  return [
    `알려진 문제 ${shown.length}건 (원문은 그대로 둠${rest}):`,
    ...shown.map(({ line, kind, ref, detail }) => {
      const place = line === 0 ? '-' : `L${line}`;
      return `  ${place}  ${issueKindLabels[kind]}  ${ref}${detail === '' ? '' : ` (${detail})`}`;
    }),
  ];
}

export function formatPackSearch(
  pack: WorkflowPack,
  query: string,
  kinds: readonly PackKind[],
  withSeed: boolean,
  limit: number,
): string {
  const entries = selectEntries(pack.catalog(), kinds, withSeed);
  const { hits, total } = searchDocument(entries, path => pack.content(path), query, limit);
  const found = hits.map(({ id, line, section, sectionTitle, text }) => {
    const place = section === '' ? '' : ` §${section} ${sectionTitle}`;
    // Trimmed before it is capped, so indentation does not use up the limit.
    return `${id}:${line}${place} | ${capped(text.trim())}`;
  });
  // total may exceed the hits returned: 35 matches with 20 hits print "35줄 중 20줄", with the hint
  // to raise the limit.
  const count =
    total === 0
      ? `찾은 줄 없음: ${JSON.stringify(query)}`
      : total > hits.length
        ? `${total}줄 중 ${hits.length}줄 보임 (limit으로 더 보기)`
        : `${total}줄`;
  return linesText([...found, `${count} · ${packLine(pack)}`]);
}

function capped(text: string): string {
  // Spreading splits by code point, so the cut cannot fall inside a surrogate pair. A text of
  // exactly 200 points stays whole; one of 201 loses its last point and gains "…".
  const points = [...text];
  return points.length > searchLineCap ? `${points.slice(0, searchLineCap).join('')}…` : text;
}

/** The error with the words that help the model on. */
export function readerErrorText(
  error: unknown,
  kinds: readonly PackKind[],
  entries: readonly CatalogEntry[],
): unknown {
  if (error instanceof NotMarkdownError) {
    return new Error('Markdown 문서만 절이 있다. 통째로 보거나 lines를 쓴다');
  }
  const listed = (items: string[]) => items.map(item => `\n  ${item}`).join('');
  if (error instanceof AmbiguousMatchError) {
    const { what, query, candidates } = error;
    const noun = what === 'document' ? '문서' : '절';
    const count = `${noun} 후보가 ${candidates.length}개다`;
    return new Error(
      `${JSON.stringify(query)}에 맞는 ${count}. 하나를 골라 다시 적는다:${listed(candidates)}`,
    );
  }
  // Anything but a failed lookup goes back unchanged, so real faults keep their message and stack.
  if (!(error instanceof NoMatchError)) return error;
  const query = JSON.stringify(error.query);
  if (error.what === 'section') return new Error(`${query}에 맞는 절이 없다. 목차는 toc로 본다`);
  const similar = similarDocuments(entries, error.query, 10).map(({ kind, id }) => `${kind} ${id}`);
  // Without similar documents it points to the list of the first kind, so kinds must not be empty
  // here.
  const help =
    similar.length > 0 ? `비슷한 것:${listed(similar)}` : `목록은 WorkflowShow(mode list, kind ${kinds[0]!})`;
  return new Error(`${query}에 맞는 문서가 없다 (종류 ${kinds.join(',')}). ${help}`);
}
