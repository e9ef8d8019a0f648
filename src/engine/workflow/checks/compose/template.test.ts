import { describe, expect, it } from 'vitest';
import { parseFieldsDocument, writeFieldsDocument } from './fields-document.ts';
import { prettyJson } from './pretty-json.ts';
import { IssueTemplate, issueTemplateFor } from './template.ts';

const template = (text: string) => IssueTemplate.parse(Buffer.from(text));
const two = template('## A\r\n\r\nfixed A\r\n## B \n\n\n');
const fields = (a: string, b = '') => [
  { name: 'A', text: a },
  { name: 'B', text: b },
];

describe('an Issue template', () => {
  const body =
    '\n## A\n\nx\n\nfixed A\n\n## B\n\n\n## Machine-readable Contract\n\n' +
    '<!-- agent-workflow-contract:v1:start\n{}\nagent-workflow-contract:v1:end -->\n';

  it('makes a body and reads the fields back', () => {
    expect(two.render(fields('\nx\r\n \n'), ' {} ')).toBe(body);
    expect(two.readFields(`${body}more`)).toEqual(fields('x'));

    const withHead = template('\n# Head\n\nof two lines\n\n## A\n');
    const text = 'a\n\n## A\nb';
    const made = withHead.render([{ name: 'A', text }], '{}');
    expect(made).toMatch(/^# Head\n\nof two lines\n\n## A\n\na\n/);
    expect(withHead.readFields(made.replaceAll('\n', '\r\n'))).toEqual([{ name: 'A', text }]);
  });

  it.each<[string, () => unknown, string]>([
    ['a repeated heading', () => template('## A\n## A '), 'template heading "## A " is empty or repeated'],
    ['an empty heading', () => template('## '), 'template heading "## " is empty or repeated'],
    ['no heading', () => template('# A'), 'template has no field heading'],
    [
      'a field given twice',
      () => two.render([...fields(''), ...fields('')], '{}'),
      'field "A" is given twice',
    ],
    [
      'foreign and missing fields',
      () =>
        two.render(
          ['A', 'x', 'y'].map(name => ({ name, text: '' })),
          '{}',
        ),
      'field "x" is not in the template (nor "y") (its fields: A, B); missing: B',
    ],
    ['missing fields', () => two.render([], '{}'), 'fields missing: A, B'],
    ['a contract that is none', () => two.render(fields(''), '{'), 'contract is not JSON: unexpected EOF'],
    [
      'a text with the next heading',
      () => two.render(fields('x\n## B'), '{}'),
      'field "A" has a line "## B" that would end the field',
    ],
    [
      'a body without its head',
      () => template('Head\n## A').readFields('## A'),
      'body does not start with the template text "Head"',
    ],
    [
      'a body without a heading',
      () => two.readFields(body.replace('## A', '## C')),
      'body lacks the heading "## A" where the template has it',
    ],
    [
      'a body without fixed text',
      () => two.readFields(body.replace('fixed A\n', '')),
      'field "A" lacks the template text "fixed A"',
    ],
    [
      'a body without a contract',
      () => two.readFields('## A\nfixed A\n## B'),
      'body lacks the "## Machine-readable Contract" section after the fields',
    ],
  ])('refuses %s', (_, run, message) => {
    expect(run).toThrow(new Error(message));
  });

  it('is looked up by names alone', () => {
    const asked: string[] = [];
    const read = (path: string) => {
      asked.push(path);
      return null;
    };
    for (const type of ['', 'a/b', 'a\\b', '..']) {
      const message = `Issue 종류 ${JSON.stringify(type)}의 틀이 없다`;
      expect(() => issueTemplateFor({ read }, type)).toThrow(new Error(message));
    }
    expect(() => issueTemplateFor({ read }, 'bug')).toThrow(
      'Issue 종류 "bug"의 틀(.gitlab/issue_templates/bug.md)',
    );
    expect(asked).toEqual(['.gitlab/issue_templates/bug.md']);
  });
});

describe('JSON with indentation', () => {
  it('keeps every value as it was written', () => {
    const json = '{"n":[1.50, 1e3,-0] ,"":{ },"a\\"{,}":[\t],"\\u0041":{"x":null,"x":[[]]}}';
    expect(prettyJson(json)).toBe(`{
  "n": [
    1.50,
    1e3,
    -0
  ],
  "": {},
  "a\\"{,}": [],
  "\\u0041": {
    "x": null,
    "x": [
      []
    ]
  }
}`);
  });

  it('does not grow without bounds', () => {
    const deep = `${'['.repeat(900)}${'1,'.repeat(20_000)}1${']'.repeat(900)}`;
    expect(() => prettyJson(deep)).toThrow('too large when indented');
    const long = `"${'가\\n'.repeat(50_000)}"`;
    expect(prettyJson(long)).toBe(long);
  });
});

describe('a fields document', () => {
  it('is read as it is written', () => {
    const list = [
      { name: 'problem', text: '- a\n- "b"' },
      { name: '결과', text: '' },
    ];
    const text = writeFieldsDocument('feature', list);
    expect(text).toBe(
      '{\n  "issue_type": "feature",\n  "fields": {\n    "problem": "- a\\n- \\"b\\"",\n    "결과": ""\n  }\n}\n',
    );
    expect(parseFieldsDocument(Buffer.from(text))).toEqual({ type: 'feature', fields: list });
    expect(parseFieldsDocument(Buffer.from(writeFieldsDocument('x', [])))).toEqual({ type: 'x', fields: [] });
  });

  it.each([
    ['', 'fields document is not JSON: unexpected EOF'],
    ['[]', 'fields document is not an object'],
    ['{"issue_type":1}', 'fields document has no issue_type'],
    ['{"issue_type":"x","fields":[]}', 'fields document has no fields object'],
    [
      '{"issue_type":"x","fields":{"a":["1"],"b":"","c":2}}',
      'field "a" is not text (nor "c") — every field value is one Markdown string; ' +
        'write a list as "- AC-1: …\n- AC-2: …", not a JSON array or object',
    ],
  ])('refuses %s', (text, message) => {
    expect(() => parseFieldsDocument(Buffer.from(text))).toThrow(new Error(message));
  });
});
