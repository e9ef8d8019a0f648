/** The record, or the project's files, break a rule; the message is the rule's code. */
export class InitializationRecordError extends Error {
  override readonly name = 'InitializationRecordError';
}

/** Empty texts, lists and objects, 0 and false say as little as nothing at all. */
export const isPresent = (value: unknown): boolean =>
  typeof value === 'object' && value !== null ? Object.keys(value).length > 0 : Boolean(value);
