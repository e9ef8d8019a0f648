/** What a model gets to read of a file or of a search at once, in UTF-16 units. */
export const maxShown = 100_000;

/** The part of a longer text that is shown, without half a character at its end. */
export const shownPart = (text: string) => text.slice(0, maxShown).replace(/[\ud800-\udbff]$/, '');
