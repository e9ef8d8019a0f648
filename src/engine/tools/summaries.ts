import { textOf } from '../../shared/loose-json.ts';
import { oneLine, pathLine } from './one-line.ts';
import type { ToolInput } from './types.ts';

/** The summary of a call that is told by one of its inputs. */
export const summaryOf = (key: string) => (input: ToolInput) =>
  (key === 'file_path' ? pathLine : oneLine)(textOf(input[key]));

export function searchSummary({ pattern, path }: ToolInput): string {
  return oneLine(textOf(pattern) + (textOf(path) && ` in ${textOf(path)}`));
}
