import { cutUtf8 } from '../../node/cut-utf8.ts';
import { isRecord } from '../../shared/checks.ts';
import { textOf } from '../../shared/loose-json.ts';

export type LspDiagnostic = {
  /** From 0. */
  line: number;
  character: number;
  /** 1 error, 2 warning, 3 info, 4 hint. */
  severity: number;
  message: string;
  source: string;
};

const severityNames: { [severity: number]: string } = { 1: 'error', 2: 'warning', 3: 'info', 4: 'hint' };

/** What a server published, as far as it makes sense. */
export function readDiagnostics(published: unknown): LspDiagnostic[] {
  if (!Array.isArray(published)) return [];
  return published.filter(isRecord).map(entry => {
    const start = isRecord(entry.range) && isRecord(entry.range.start) ? entry.range.start : {};
    return {
      line: whole(start.line),
      character: whole(start.character),
      severity: whole(entry.severity),
      message: textOf(entry.message),
      source: textOf(entry.source),
    };
  });
}

const whole = (value: unknown) => (Number.isFinite(value) ? Math.trunc(value as number) : 0);

/** One line for a file, under the name it is given: its first problem of the worst kind, and how many there are. */
function formatDiagnostics(path: string, list: LspDiagnostic[], prefix: string, limit: number): string {
  const first = list.toSorted((a, b) => (a.severity || 1) - (b.severity || 1))[0];
  if (!first) return '';
  const message = cutUtf8(Buffer.from(first.message), limit);
  const shown = message.length < first.message.length ? `${message}…` : message;
  const severity = severityNames[first.severity] ?? 'diagnostic';
  const line = `${prefix}${path}:${first.line + 1}: ${shown} (${[severity, first.source].filter(Boolean).join(', ')})`;
  if (list.length === 1) return line;
  const count = (wanted: number) => list.filter(entry => entry.severity === wanted).length;
  return `${line} — ${list.length} problem(s) (${count(1)} error(s), ${count(2)} warning(s))`;
}

export const diagnosticsForModel = (path: string, list: LspDiagnostic[]) => {
  // Line breaks would make one problem look like several.
  const trimmed = list.map(entry => ({
    ...entry,
    message: entry.message.trim().replace(/(?<!\s)\s*[\r\n]\s*/g, ' '),
  }));
  return formatDiagnostics(path, trimmed, '[lsp diagnostics] ', 200);
};

export const diagnosticsRow = (path: string, list: LspDiagnostic[]) =>
  formatDiagnostics(path, list, 'LSP ', 120);
