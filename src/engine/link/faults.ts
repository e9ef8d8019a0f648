import { messageOf } from '../../shared/errors.ts';

/** What the language itself throws. Others tell somebody something, and a lost connection comes with its cause. */
const isFault = (error: unknown): error is Error =>
  error instanceof Error &&
  error.cause === undefined &&
  /^(?:Type|Range|Reference|Syntax|URI)Error$/.test(error.name);

/** The fault of the program behind a failure, if there is one. */
export const faultBehind = (error: unknown): Error | undefined =>
  [error, error instanceof Error && error.cause].find(isFault);

/** Most of what the language says quotes the data that it met. */
const quotesNothing = /^Cannot (?:read|set) properties of (?:undefined|null)/;

/** An error in a run, for the log; a fault with its way through the program. */
export function faultText(error: unknown): string {
  const fault = faultBehind(error);
  if (!fault) return `run: ${messageOf(error)}`;
  const words = [fault.name, ...(quotesNothing.exec(fault.message) ?? [])].join(': ');
  const [way = ''] = /(?:\n {4}at .*)+$/.exec(fault.stack ?? '') ?? [];
  return `run: ${words}${way}`;
}
