/*
 * Offers a pack to a model as one read-only tool with three modes. A call has its alternative
 * argument names settled first, then its mode checked, and is then handed to the function of that
 * mode, which reads the remaining arguments and leaves the text to the formatters. Those functions
 * throw ordinary errors, and the tool turns them into tool errors in one place.
 */
import { messageOf, ToolError } from '../../../shared/errors.ts';
import { booleanArg, numberArg, requiredStringArg, stringArg } from '../../tools/arguments.ts';
import { oneLine } from '../../tools/one-line.ts';
import type { ToolDefinition, ToolInput } from '../../tools/types.ts';
import { kindChoicesText, parseKindArgument } from './kinds.ts';
import { formatPackList, formatPackSearch, formatPackShow } from './output.ts';
import type { WorkflowPack } from './pack.ts';

const defaultSearchLimit = 50;

/**
 * The model chooses its arguments from this text, so it has to change along with the modes and the
 * default limit.
 */
const description =
  'Read the workflow rules that this build carries: standards, skills, profiles, schemas and the rest. Read ' +
  `only. Mode "list" gives the documents of a kind (${kindChoicesText} or all; seed adds the files that ` +
  'projects receive). Mode "show" gives one document by its ID, alias or short name, with line numbers: toc ' +
  'lists its sections, section shows one of them by number (5 or 5.2) or title, lines a range a-b, original ' +
  'the text before corrections; known issues of the shown lines and the corrections stand at the end. Mode ' +
  '"search" gives every line that holds the words of query, whatever their letter case (kind narrows, seed ' +
  'adds the seed files, limit is 50 unless given, 0 shows all). When you cite a rule, quote the pack line ' +
  '(name, version, digest) that begins or ends the output.';

/**
 * Only the mode is required here, because what else is needed depends on it; the mode functions
 * check that themselves.
 */
const parameters = {
  type: 'object',
  properties: {
    mode: { type: 'string', enum: ['list', 'show', 'search'], description: 'list, show or search' },
    kind: {
      type: 'string',
      description: `list and show: the kind (required); search: narrows (default all). ${kindChoicesText}|all`,
    },
    id: {
      type: 'string',
      description: 'show: ID, alias, predecessor ID or short name of the document',
    },
    query: { type: 'string', description: 'search: the words' },
    toc: { type: 'boolean', description: 'show: the table of contents only' },
    section: { type: 'string', description: 'show: one section, by number (5, 5.2) or title' },
    lines: { type: 'string', description: 'show: a line range a-b, a- or a' },
    original: { type: 'boolean', description: 'show: the text before corrections' },
    seed: { type: 'boolean', description: 'list and search: include the seed files' },
    limit: {
      type: 'number',
      description: `search: most hits shown (default ${defaultSearchLimit}, 0 = all)`,
    },
  },
  required: ['mode'],
};

export const workflowShowTool = (pack: WorkflowPack): ToolDefinition => ({
  name: 'WorkflowShow',
  description,
  parameters,
  parallelSafe: true,
  // Gets the input as the model wrote it, before aliases are settled, and so looks under both
  // names.
  summary: input => {
    const { mode, action, id, name, query, kind } = input;
    return oneLine(`${mode ?? action ?? ''} ${id ?? name ?? query ?? kind ?? ''}`);
  },
  run: async given => {
    // Has to come before the first argument is read, or a call with "action" would fail for want
    // of a mode.
    const input = withAlias(withAlias(given, 'mode', 'action'), 'id', 'name');
    const mode = requiredStringArg(input, 'mode');
    // Asks for an own member, since a mode such as "toString" would otherwise find an inherited
    // function.
    if (!Object.hasOwn(modes, mode)) throw new ToolError('mode must be one of list, show, search');
    try {
      return modes[mode as keyof typeof modes](pack, input);
    } catch (error) {
      // Keeps the first error as the cause, while its message goes on unchanged.
      throw new ToolError(messageOf(error), { cause: error });
    }
  },
});

/** Models that know the command line say "action" and "name". */
const withAlias = (input: ToolInput, key: string, alias: string): ToolInput =>
  key in input || !(alias in input) ? input : { ...input, [key]: input[alias] };

/**
 * A flag that is left out counts as off.
 */
const flag = (input: ToolInput, key: string): boolean => booleanArg(input, key) ?? false;

/**
 * The names of the members are the modes, so a new one is accepted at once but also has to be
 * named in the parameters, the description and the refusal above.
 */
const modes = {
  list(pack: WorkflowPack, input: ToolInput): string {
    const kind = stringArg(input, 'kind');
    const withSeed = flag(input, 'seed');
    // The seed flag alone is a full request: no kinds are listed then, only the seed files.
    if (kind === null && !withSeed) {
      throw new Error(`종류를 적는다: kind = ${kindChoicesText}|all (seed를 켜면 씨앗 파일만도 된다)`);
    }
    return formatPackList(pack, kind === null ? [] : parseKindArgument(kind), withSeed);
  },
  show(pack: WorkflowPack, input: ToolInput): string {
    // Read before the ID, so a call that lacks both is told about the kind first.
    const kinds = parseKindArgument(requiredStringArg(input, 'kind'));
    return formatPackShow(pack, kinds, requiredStringArg(input, 'id'), {
      toc: flag(input, 'toc'),
      section: stringArg(input, 'section'),
      lines: stringArg(input, 'lines'),
      original: flag(input, 'original'),
    });
  },
  search(pack: WorkflowPack, input: ToolInput): string {
    // Only a missing limit becomes 50; a given 0 stays 0 and shows all hits.
    const limit = numberArg(input, 'limit') ?? defaultSearchLimit;
    if (!Number.isInteger(limit) || limit < 0) throw new Error('limit은 0 이상의 정수다 (0 = 모두)');
    const query = requiredStringArg(input, 'query');
    // Unlike the other two modes, a search needs neither a kind nor the seed flag and then looks
    // through all kinds.
    const kinds = parseKindArgument(stringArg(input, 'kind') ?? 'all');
    return formatPackSearch(pack, query, kinds, flag(input, 'seed'), limit);
  },
};
