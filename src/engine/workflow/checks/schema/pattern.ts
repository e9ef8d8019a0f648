import { pyStrRepr } from '../json/python.ts';

/** Python's white space, as the members of a character class. */
const spaceMembers = '\\t\\n\\v\\f\\r\\x1c-\\x20\\x85\\p{Z}';

/** What an escape means; an escape that is not named here is the same in both languages, or does not compile. */
const escapes = new Map([
  ['s', { outside: `[${spaceMembers}]`, inClass: spaceMembers }],
  ['S', { outside: `[^${spaceMembers}]`, inClass: null }],
  ['d', { outside: '\\p{Nd}', inClass: '\\p{Nd}' }],
  ['D', { outside: '\\P{Nd}', inClass: '\\P{Nd}' }],
  ['Z', { outside: '$', inClass: null }],
]);

/**
 * Rewrites a pattern of Python's `re` for JavaScript's Unicode mode, so that it accepts the same texts. What has
 * no equal there fails.
 */
export const translatePyRegex = (source: string): string => {
  const refuse = (what: string) => new Error(`pattern ${pyStrRepr(source)}: ${what} is not supported`);
  let inClass = false;

  const translateEscape = (letter: string): string => {
    if ('wWB'.includes(letter) || (letter === 'b' && !inClass)) {
      throw refuse(`\\${letter} (Unicode word rules)`);
    }
    const meaning = escapes.get(letter);
    if (!meaning) return `\\${letter}`;
    if (!inClass) return meaning.outside;
    if (meaning.inClass === null) throw refuse(`\\${letter} inside a character class`);
    return meaning.inClass;
  };

  // A "[" is taken together with what follows, because "]" right after the opening of a class stands for itself.
  return source.replace(/\\(.)|\[\^?\]?|[\].$]/gsu, (token, letter: string | undefined) => {
    if (letter !== undefined) return translateEscape(letter);
    if (inClass) {
      if (token.endsWith(']')) inClass = false;
      return token.replace('[', '\\[');
    }
    if (token.startsWith('[')) {
      inClass = true;
      return token.replace(']', '\\]');
    }
    if (token === '.') return '[^\\n]';
    // Python's "$" also stands before a last line feed, which it does not take.
    return token === '$' ? '(?=\\n?$)' : token;
  });
};
