/** For a run, or for a question whose answer names it: a random UUID without its dashes. */
export const newId = (): string => crypto.randomUUID().replaceAll('-', '');

/** For a message, and for the record that will hold it. */
export const newMessageId = (): string => crypto.randomUUID().toUpperCase();
