import { createHash } from 'node:crypto';
import { isRecord } from '../../../shared/checks.ts';
import type { ContentBlock, ModelMessage, ToolSchema } from '../types.ts';

/** Equal values are written equally, whatever the order of their keys. */
export function canonicalJson(value: unknown): string {
  if (Array.isArray(value)) return `[${value.map(canonicalJson).join(',')}]`;
  if (!isRecord(value)) return JSON.stringify(value) ?? 'null';
  const fields = Object.keys(value)
    .sort()
    .map(key => `${JSON.stringify(key)}:${canonicalJson(value[key])}`);
  return `{${fields.join(',')}}`;
}

const digest = (text: string): string => createHash('sha256').update(text).digest('hex');

function blockText(block: ContentBlock): string {
  if (block.type === 'tool_use') return `\0u\0${block.id}\0${block.name}`;
  if (block.type === 'tool_result') {
    return `\0r\0${block.tool_use_id}\0${block.is_error === true}\0${block.content}`;
  }
  return block.type === 'text' ? `\0t\0${block.text}` : '';
}

/** Two messages with the same one say the same to a program, which gets neither pictures nor thinking. */
export const messageDigest = ({ role, content }: ModelMessage): string =>
  digest(role + content.map(blockText).join(''));

/** Whatever the order of the tools. */
export function toolListDigest(tools: readonly ToolSchema[]): string {
  const lines = tools.map(
    ({ name, description, parameters }) => `${name}\0${description}\0${canonicalJson(parameters ?? null)}`,
  );
  return digest(lines.sort().join('\0'));
}

export const runDigest = (system: string, effort: string | null): string =>
  digest(`${system}\0${effort ?? ''}`);
