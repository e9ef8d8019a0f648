import { isRecord } from '../../../shared/checks.ts';
import { escapeUnsafe } from '../../../shared/text/safe-text.ts';

/**
 * What a call was given, for the question whether it may run. A command is shown as it will run, line by line, with
 * its other inputs below; in JSON nobody would check a long one.
 */
export function approvalDetailText(tool: string, detail: string): string {
  const input = tool === 'PowerShell' ? parse(detail) : null;
  if (!isRecord(input) || typeof input.command !== 'string') return detail;
  const { command, ...others } = input;
  const lines = (command as string).split(/\r?\n/).map(line => escapeUnsafe(line.replaceAll('\t', '    ')));
  const rest = Object.entries(others).map(
    ([name, value]) => `${name}: ${escapeUnsafe(JSON.stringify(value))}`,
  );
  return [...lines, ...(rest.length > 0 ? ['', ...rest] : [])].join('\n');
}

function parse(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return null;
  }
}
