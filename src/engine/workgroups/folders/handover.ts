import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { cutUtf8 } from '../../../node/cut-utf8.ts';
import { replaceFile } from '../../../node/replace-file.ts';
import { isRecord } from '../../../shared/checks.ts';
import { localTime } from '../../../shared/text/local-date.ts';
import { folderLockKey, makeWorkgroupHome, workgroupHome } from './lock-files.ts';

const mostReports = 3;
const mostBytes = 1_500;

export type HandoverEntry = {
  session: string;
  at: string;
  report: string;
  /** The service that alone may hear of it. Where an older version has listed several, nobody may. */
  onlyFor?: string[];
};

export const handoverFile = (home: string, folder: string): string =>
  join(workgroupHome(home), `loop-${folderLockKey(folder)}.handover.json`);

export function readHandoverEntries(home: string, folder: string): HandoverEntry[] {
  let stored: unknown;
  try {
    stored = JSON.parse(readFileSync(handoverFile(home, folder), 'utf8'));
  } catch {
    // None yet, or nothing that anybody could read.
  }
  const isEntry = (entry: unknown): entry is HandoverEntry =>
    isRecord(entry) &&
    [entry.session, entry.at, entry.report].every(value => typeof value === 'string') &&
    (entry.onlyFor === undefined || Array.isArray(entry.onlyFor));
  return Array.isArray(stored) ? stored.filter(isEntry) : [];
}

/** Keeps the last words of an orchestrator for whoever goes on in its folder. */
export function writeHandover(
  home: string,
  folder: string,
  session: string,
  text: string,
  { time = new Date(), onlyFor }: { time?: Date; onlyFor?: string[] | undefined } = {},
): void {
  const whole = text.trim();
  if (whole === '' || !makeWorkgroupHome(home)) return;
  const cut = cutUtf8(Buffer.from(whole), mostBytes);
  const report = cut === whole ? whole : `${cut} …`;
  const entry = { session, at: time.toISOString(), report, ...(onlyFor ? { onlyFor } : {}) };
  const entries = [...readHandoverEntries(home, folder), entry];
  try {
    replaceFile(handoverFile(home, folder), JSON.stringify(entries.slice(-mostReports)));
  } catch {
    // The ledger is the truth; this only spares a search.
  }
}

/** A session that has been deleted hands over nothing. */
export function dropHandover(home: string, folder: string, session: string): void {
  const entries = readHandoverEntries(home, folder);
  const left = entries.filter(entry => entry.session !== session);
  if (left.length < entries.length) replaceFile(handoverFile(home, folder), JSON.stringify(left));
}

/**
 * What the session does not know from its own conversation, as far as the `service` that answers there may hear it; empty
 * for nothing.
 */
export function readHandover(
  home: string,
  folder: string,
  session: string,
  { force = false, service = null }: { force?: boolean; service?: string | null } = {},
): string {
  const entries = readHandoverEntries(home, folder);
  if (entries.at(-1)?.session === session && !force) return '';
  const told = entries.filter(({ onlyFor = [] }) => onlyFor.every(one => one === service));
  if (told.length === 0) return '';
  const reports = told.map(({ at, report }) => `\n### ${localTime(at)}\n${report}`);
  return [
    '## 앞 세션에서 넘겨받은 것 (프로그램이 넣음)',
    '',
    '이 폴더의 오케스트레이터가 앞 세션에서 남긴 마지막 회차 보고다. 여기 적힌 원장, 보류, 막힘에서 이어 가고 원장을 처음부터 다시 찾지 않는다. 사실은 원장에 있고 이 보고는 길잡이일 뿐이다.',
    ...reports,
    '',
  ].join('\n');
}
