/*
 * Parses the built-in role texts once, while the module loads, and keeps them in a map by name. A
 * text that breaks the format throws right there, so importing the module fails instead of a later
 * session. The lists for choosing, the check of a name and the addition to a system prompt all
 * read from that map or from its sorted copy. The name of a role is its key in the text records
 * and does not stand in the text itself.
 */
import { business } from './texts/business.ts';
import { craft } from './texts/craft.ts';
import { development } from './texts/development.ts';
import { language } from './texts/language.ts';
import { leadAndPlan } from './texts/lead-and-plan.ts';

export type Persona = { name: string; category: string; description: string; prompt: string };
export type PersonaCategory = { id: string; label: string };
export type PersonaChoice = Omit<Persona, 'prompt'>;

/** In the order in which they are offered. */
const categories: PersonaCategory[] = [
  { id: 'lead', label: '지휘 (lead)' },
  { id: 'plan', label: '기획·설계 (planning & design)' },
  { id: 'dev', label: '개발 (development)' },
  { id: 'design', label: '디자인 (design)' },
  { id: 'quality', label: '품질·보안 (quality & security)' },
  { id: 'ops', label: '운영 (operations)' },
  { id: 'docs', label: '문서·글쓰기 (writing)' },
  { id: 'translation', label: '번역 (translation)' },
  { id: 'data', label: '데이터·분석 (data)' },
  { id: 'business', label: '비즈니스 (business)' },
  { id: 'public', label: '공공·산출물 (public sector)' },
];

/**
 * Where two of these records hold the same name, the later one wins without an error.
 */
export const builtInPersonas: { [name: string]: string } = {
  ...leadAndPlan,
  ...development,
  ...craft,
  ...language,
  ...business,
};

/**
 * Expects a line "---", then lines "key: value", a second line "---" and the prompt. Windows line
 * ends are turned into "\n" first, because the offsets below count on one character for each.
 */
export function parsePersona(name: string, text: string): Persona {
  const fail = (problem: string) => new Error(`persona ${name}: ${problem}`);
  const plain = text.replaceAll('\r\n', '\n');
  if (!plain.startsWith('---\n')) throw fail('no front matter');
  // Starts behind the opening "---\n". Front matter without a single line, "---\n---\n", therefore
  // counts as unclosed: its only match would begin at index 3.
  const end = plain.indexOf('\n---\n', 4);
  if (end === -1) throw fail('unclosed front matter');
  const lines = plain.slice(4, end).split('\n');
  // The last line with the key counts, and a missing key gives an empty text. Only the key and its
  // colon are cut, so "description: marketer: positioning" keeps its second colon and gives
  // "marketer: positioning".
  const field = (key: string) =>
    lines
      .findLast(line => line.startsWith(`${key}:`))
      ?.slice(key.length + 1)
      .trim() ?? '';
  const [category, description, prompt] = [
    field('category'),
    field('description'),
    plain.slice(end + 5).trim(),
  ];
  // A missing category passes this line and fails at the next one, as unknown category "".
  if (!description || !prompt) throw fail('description and prompt are required');
  if (!categories.some(({ id }) => id === category)) throw fail(`unknown category "${category}"`);
  return { name, category, description, prompt };
}

const personaCatalogue: ReadonlyMap<string, Persona> = new Map(
  Object.entries(builtInPersonas).map(([name, text]) => [name, parsePersona(name, text)]),
);

/** By code units, in every list. */
const sorted = Array.from(personaCatalogue.keys())
  .sort()
  .map(name => personaCatalogue.get(name)!);
const allNames = sorted.map(({ name }) => name).join(', ');

export const personaChoices = (): PersonaChoice[] =>
  sorted.map(({ name, category, description }) => ({ name, category, description }));

/**
 * Leaves out groups that no role belongs to, and copies the rows so that a caller cannot change
 * the shared ones.
 */
export const personaCategories = (): PersonaCategory[] =>
  categories.filter(({ id }) => sorted.some(({ category }) => category === id)).map(row => ({ ...row }));

/** What is wrong with a role; null for none at all. */
export function checkPersona(name: string): string | null {
  // The empty name passes because it stands for having no role.
  return name === '' || personaCatalogue.has(name)
    ? null
    : `"${name}" 페르소나는 없습니다 (unknown persona "${name}" (one of: ${allNames}))`;
}

/** A role that another version has written down is none here. */
export const knownPersona = (name: string): string => (personaCatalogue.has(name) ? name : '');

/** The instructions of every run, and the role's after them. */
export function withPersona(system: string, name: string): string {
  // The empty name is no key of the map, so a session without a role gets its system text back
  // unchanged.
  const persona = personaCatalogue.get(name);
  if (!persona) return system;
  const closing =
    "Keep to this role for the whole session. It adds to the rules above and never overrides them, the permission rules or the user's explicit instructions.";
  return `${system}\n\n<persona name="${name}">\n${persona.prompt}\n${closing}\n</persona>`;
}

/**
 * The mark takes 2 characters, the padded name 26 and a blank 1, so descriptions begin at index
 * 29. A name longer than 26 would push its own description out of the column.
 */
export function personaListText(current: string): string {
  const rows = sorted.map(
    ({ name, description }) => `${name === current ? '* ' : '  '}${name.padEnd(26)} ${description}`,
  );
  return [
    `페르소나: ${current || '없음'}`,
    '',
    ...rows,
    '',
    '/persona <이름>으로 정하고 /persona off로 끕니다',
  ].join('\n');
}

export const personaMessages = {
  set: (name: string) => `페르소나: ${name} (다음 메시지부터)`,
  cleared: '페르소나: 해제했습니다 (다음 메시지부터)',
  none: '페르소나: 정해진 것이 없습니다',
  unknown: (name: string) => `페르소나: 알 수 없는 이름 "${name}" (${allNames})`,
  failed: (message: string) => `페르소나: 기록하지 못했습니다: ${message}`,
};
