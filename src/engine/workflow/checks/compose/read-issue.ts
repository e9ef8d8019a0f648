import { messageOf } from '../../../../shared/errors.ts';
import type { IssueNote, IssueRecord } from '../../gitlab/records.ts';
import { redact } from '../../gitlab/redact.ts';
import { ContractError, contractFromBody } from '../contract/extract.ts';
import { pyText } from '../json/python.ts';
import { goJsonQuote } from '../json/quote.ts';
import { JsonObject } from '../json/value.ts';

/** What reading and commenting need of the GitLab client. */
export type IssueClient = {
  read(iid: number): Promise<IssueRecord>;
  /** Oldest first. */
  notes(iid: number): Promise<IssueNote[]>;
  /** Gives the new note's id. */
  note(iid: number, body: string): Promise<number>;
};

export type IssueReadResult = {
  iid: number;
  title: string;
  state: string;
  labels: string[];
  updatedAt: string;
  /** Empty, as the next two, when there is nothing to say. */
  contractState: string;
  contractOwner: string;
  contractError: string;
  body: string;
  notes: { id: number; author: string; createdAt: string; edited: boolean; body: string }[];
};

export const readIssueForAgent = async (
  client: IssueClient,
  iid: number,
  withNotes: boolean,
): Promise<IssueReadResult> => {
  const failed = (what: string) => (error: unknown) => {
    throw new Error(`${what} 읽지 못했다: ${redact(messageOf(error))}`);
  };
  const issue = await client.read(iid).catch(failed(`#${iid}를`));
  const notes = withNotes ? await client.notes(iid).catch(failed(`#${iid} 댓글을`)) : [];
  return {
    ...issue,
    ...contractFacts(issue.body),
    notes: notes
      .filter(({ system }) => !system)
      .map(({ id, author, createdAt, updatedAt, body }) => ({
        id,
        author,
        createdAt,
        edited: updatedAt !== createdAt,
        body,
      })),
  };
};

const contractFacts = (body: string) => {
  const facts = { contractState: '', contractOwner: '', contractError: '' };
  try {
    const workflow = contractFromBody(body).value('workflow');
    if (!(workflow instanceof JsonObject)) return facts;
    const [contractState, contractOwner] = [pyText(workflow.value('state')), pyText(workflow.value('owner'))];
    return { ...facts, contractState, contractOwner };
  } catch (error) {
    return { ...facts, contractError: error instanceof ContractError ? error.code : messageOf(error) };
  }
};

/** The Issue as the JSON text that the model reads. */
export const renderIssueForAgent = (issue: IssueReadResult): string => {
  const optional = (key: string, text: string): Member[] => (text ? [[key, goJsonQuote(text)]] : []);
  const notes = issue.notes.map(note =>
    object('    ', [
      ['id', String(note.id)],
      ['author', goJsonQuote(note.author)],
      ['created_at', goJsonQuote(note.createdAt)],
      ...(note.edited ? [['edited', 'true'] as const] : []),
      ['body', goJsonQuote(note.body)],
    ]),
  );
  const labels = issue.labels.map(label => `    ${goJsonQuote(label)}`);
  const text = object('', [
    ['iid', String(issue.iid)],
    ['title', goJsonQuote(issue.title)],
    ['state', goJsonQuote(issue.state)],
    ['labels', list(labels)],
    ['updated_at', goJsonQuote(issue.updatedAt)],
    ...optional('contract_state', issue.contractState),
    ...optional('contract_owner', issue.contractOwner),
    ...optional('contract_error', issue.contractError),
    ['body', goJsonQuote(issue.body)],
    ...(notes.length > 0 ? [['notes', list(notes)] as const] : []),
  ]);
  return `${text}\n`;
};

type Member = readonly [key: string, value: string];

const object = (indent: string, members: readonly Member[]): string => {
  const lines = members.map(([key, value]) => `${indent}  "${key}": ${value}`);
  return `${indent}{\n${lines.join(',\n')}\n${indent}}`;
};

const list = (items: readonly string[]): string => (items.length > 0 ? `[\n${items.join(',\n')}\n  ]` : '[]');
