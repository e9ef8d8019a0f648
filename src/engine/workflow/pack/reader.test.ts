/*
 * Checks how Markdown is cut into numbered sections, how headings, section queries and line ranges
 * are read, and which name finds a document first. The section and header cases share one sample
 * text, so a line added to it shifts the expected ranges. The other cases bring their own small
 * inputs.
 */
import { expect, test } from 'vitest';
import type { CatalogEntry } from './catalog.ts';
import { findDocument, findSection, shortNames } from './find.ts';
import { headerFields, parseHeading, tableOfContents } from './markdown.ts';
import { parseLineRange } from './reader.ts';

const document = `---
name: x
# Not a title
---
# Title
**Version:** \`1.2.0\` (old)
Owner: kim
### Before any section
## 1. Scope ##
\`\`\`\`md
## Not a heading
\`\`\`
## Nor this one
\`\`\`\`
### Details
#### Deeper
# Second part
### Still below 1
## Sculpture
    ## Code
text
`;

test('sections are numbered, end where the next begins, and are no fenced lines', () => {
  expect(tableOfContents(document).map(({ number, title, line, end }) => [number, title, line, end])).toEqual(
    [
      ['1', '1. Scope', 9, 16],
      ['1.1', 'Details', 15, 16],
      ['1.2', 'Still below 1', 18, 18],
      ['2', 'Sculpture', 19, 21],
    ],
  );
  expect([...headerFields(document)]).toEqual([
    ['Version', '1.2.0'],
    ['Owner', 'kim'],
  ]);
});

test.each([
  ['## Scope ##', 2, 'Scope'],
  ['## C#', 2, 'C#'],
  ['## ##', 2, ''],
  ['   #\tTab', 1, 'Tab'],
  ['####### seven', 0, ''],
  ['##x', 0, ''],
])('the heading %s', (line, level, text) => expect(parseHeading(line)).toEqual({ level, text }));

// Titles match from their start: "sco" fits only Scope, while "s" fits Scope, Still and Sculpture,
// but not Details.
test.each([
  ['1.1', 'Details'],
  ['Scope', '1. Scope'],
  ['## 1. Scope', '1. Scope'],
  ['sco', '1. Scope'],
  ['s', '3 sections match "s": 1 1. Scope, 1.2 Still below 1, 2 Sculpture'],
  ['01', 'no section matches "01"'],
])('the section %s', (query, found) => {
  const look = () => findSection(tableOfContents(document), query).title;
  if (found.includes('match')) expect(look).toThrow(found);
  else expect(look()).toBe(found);
});

// An end past the document is cut to 120, but a start past it is refused.
test.each([
  ['7', [7, 7]],
  [' 7 - ', [7, 120]],
  ['7-500', [7, 120]],
  ['0-3', 'line range "0-3": want a-b with 1 <= a <= b'],
  ['5-3', 'want a-b'],
  ['-3', 'want a-b'],
  ['a-b', 'want a-b'],
  ['200', 'line range "200": the document has 120 lines'],
])('the lines %s of 120', (text, range) => {
  if (typeof range === 'string') expect(() => parseLineRange(text, 120)).toThrow(range);
  else expect(parseLineRange(text, 120)).toEqual(range);
});

// "names" is the ID of b and an alias of a, so b wins; "core.naming" is an alias of d and a short
// name of a, so d wins.
test('documents are found by ID before alias before short name', () => {
  const entries = [
    { kind: 'standard', id: 'std.core.naming', path: 'a', aliases: ['names'] },
    { kind: 'rule', id: 'names', path: 'b', aliases: [] as string[] },
    { kind: 'rule', id: 'x.names', path: 'c', aliases: [] as string[] },
    { kind: 'rule', id: 'y.names', path: 'd', aliases: ['core.naming'] },
  ] as CatalogEntry[];
  const found = (query: string) => findDocument(entries, query).path;
  expect([found(' names '), found('core.naming'), found('naming')]).toEqual(['b', 'd', 'a']);
  expect(shortNames('skills/review.md')).toEqual(['review.md', 'review']);
  expect(shortNames('skills/.env')).toEqual(['.env']);
  expect(shortNames('a.b.1.c')).toEqual(['b.1.c', 'c']);
});
