import { messageOf } from '../../../../shared/errors.ts';
import { contractEndMarker, contractStartMarker } from '../contract/extract.ts';
import type { ContractSources } from '../contract/sources.ts';
import { goJsonQuote } from '../json/quote.ts';
import { decodeDocument, isBlank, normalizeFieldText, splitLines, trimBlankLines } from './lines.ts';
import { prettyJson } from './pretty-json.ts';

/** What an author wrote under one heading of the template. */
export type IssueField = {
  name: string;
  /** Markdown with line feeds only. */
  text: string;
};

const contractHeading = '## Machine-readable Contract';

const quotedList = (names: readonly string[]) => names.map(goJsonQuote).join(', ');

/** ` (nor "b", "c")` for the names after the first, or nothing. */
export const otherNames = (names: readonly string[]): string =>
  names.length > 1 ? ` (nor ${quotedList(names.slice(1))})` : '';

/** The Markdown file of one Issue type: it gives a body its head, its headings and the fixed text under them. */
export class IssueTemplate {
  readonly lines: readonly string[];
  readonly fields: readonly string[];
  /** Where each heading line stands among the fields. */
  private readonly positions: ReadonlyMap<string, number>;

  private constructor(lines: string[], fields: string[]) {
    this.lines = lines;
    this.fields = fields;
    this.positions = new Map(fields.map((name, index) => [`## ${name}`, index]));
  }

  static parse(bytes: Uint8Array): IssueTemplate {
    const all = splitLines(decodeDocument(bytes));
    const lines = all.slice(0, all.findLastIndex(line => line !== '') + 1);
    const fields = new Set<string>();
    for (const line of lines.filter(isHeading)) {
      const name = fieldName(line);
      if (name === '' || fields.has(name)) {
        throw new Error(`template heading ${goJsonQuote(line)} is empty or repeated`);
      }
      fields.add(name);
    }
    if (fields.size === 0) throw new Error('template has no field heading');
    return new IssueTemplate(lines, [...fields]);
  }

  /** The text before the first field, and the fixed text of each field. */
  blocks(): { head: string[]; fixed: string[][] } {
    const starts = this.lines.flatMap((line, index) => (isHeading(line) ? [index] : []));
    return {
      head: trimBlankLines(this.lines.slice(0, starts[0])),
      fixed: starts.map((start, index) => trimBlankLines(this.lines.slice(start + 1, starts[index + 1]))),
    };
  }

  /** Whether the line is the heading of the field at that index or of a later one. */
  heading(line: string, index: number): boolean {
    return (this.positions.get(line) ?? -1) >= index;
  }

  render(fields: readonly IssueField[], contract: string): string {
    const texts = this.textsByName(fields);
    let json: string;
    try {
      json = prettyJson(contract.trim());
    } catch (error) {
      throw new Error(`contract is not JSON: ${messageOf(error)}`);
    }
    const { head, fixed } = this.blocks();
    const written = this.fields.map((name, index) => {
      const text = normalizeFieldText(texts.get(name)!);
      const ending = text.split('\n').find(line => this.ends(line, index + 1));
      if (ending !== undefined) {
        throw new Error(
          `field ${goJsonQuote(name)} has a line ${goJsonQuote(ending)} that would end the field`,
        );
      }
      const below = fixed[index]!;
      return `\n## ${name}\n\n${text && `${text}\n`}${below.length ? `\n${below.join('\n')}\n` : ''}`;
    });
    return [
      ...head.map(line => `${line}\n`),
      ...written,
      `\n${contractHeading}\n\n${contractStartMarker}\n${json}\n${contractEndMarker}\n`,
    ].join('');
  }

  /** The authors' texts of a body that this template gave. */
  readFields(body: string): IssueField[] {
    const lines = splitLines(body);
    const { head, fixed } = this.blocks();
    let at = 0;
    const skipBlank = () => {
      while (at < lines.length && isBlank(lines[at]!)) at++;
    };
    skipBlank();
    for (const expected of head) {
      if (lines[at] !== expected) {
        throw new Error(`body does not start with the template text ${goJsonQuote(expected)}`);
      }
      at++;
    }
    const fields = this.fields.map((name, index) => {
      skipBlank();
      if (lines[at] !== `## ${name}`) {
        throw new Error(`body lacks the heading ${goJsonQuote(`## ${name}`)} where the template has it`);
      }
      const start = ++at;
      while (at < lines.length && !this.ends(lines[at]!, index + 1)) at++;
      return { name, text: withoutFixedText(name, lines.slice(start, at), fixed[index]!) };
    });
    if (lines[at] !== contractHeading) {
      throw new Error(`body lacks the "${contractHeading}" section after the fields`);
    }
    return fields;
  }

  private ends(line: string, nextIndex: number): boolean {
    return line === contractHeading || this.heading(line, nextIndex);
  }

  private textsByName(fields: readonly IssueField[]): Map<string, string> {
    const texts = new Map<string, string>();
    for (const { name, text } of fields) {
      if (texts.has(name)) throw new Error(`field ${goJsonQuote(name)} is given twice`);
      texts.set(name, text);
    }
    const missing = this.fields.filter(name => !texts.has(name)).join(', ');
    const foreign = [...texts.keys()].filter(name => !this.positions.has(`## ${name}`));
    if (foreign.length > 0) {
      throw new Error(
        `field ${goJsonQuote(foreign[0]!)} is not in the template${otherNames(foreign)}` +
          ` (its fields: ${this.fields.join(', ')})${missing && `; missing: ${missing}`}`,
      );
    }
    if (missing) throw new Error(`fields missing: ${missing}`);
    return texts;
  }
}

const isHeading = (line: string) => line.startsWith('## ');
const fieldName = (line: string) => line.slice(3).trim();

const withoutFixedText = (name: string, lines: string[], fixed: readonly string[]): string => {
  const written = trimBlankLines(lines);
  if (fixed.length === 0) return written.join('\n');
  if (written.slice(-fixed.length).join('\n') !== fixed.join('\n')) {
    throw new Error(`field ${goJsonQuote(name)} lacks the template text ${goJsonQuote(fixed.join(' '))}`);
  }
  return trimBlankLines(written.slice(0, -fixed.length)).join('\n');
};

/** The template of an Issue type, out of the pack. */
export const issueTemplateFor = (sources: Pick<ContractSources, 'read'>, type: string): IssueTemplate => {
  if (type === '' || /[/\\.]/.test(type)) throw new Error(`Issue 종류 ${goJsonQuote(type)}의 틀이 없다`);
  const path = `.gitlab/issue_templates/${type}.md`;
  const bytes = sources.read(path);
  if (!bytes) throw new Error(`Issue 종류 ${goJsonQuote(type)}의 틀(${path})이 팩에 없다`);
  return IssueTemplate.parse(bytes);
};
