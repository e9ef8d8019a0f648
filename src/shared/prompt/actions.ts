import { type ParsedSlashCommand, type SlashCommandName, splitFirstWord } from './commands.ts';
import { slashCommandTexts } from './texts.ts';

/** One type for each kind, so that a room can take some of them. */
type Each<K extends string> = K extends string ? { kind: K } : never;

/** What a command asks for. Whoever read the command carries it out. */
export type SlashAction =
  | Each<
      | 'help'
      | 'goalWindow'
      | 'goalPause'
      | 'goalResume'
      | 'goalClear'
      | 'clear'
      | 'context'
      | 'status'
      | 'update'
      | 'inbox'
      | 'dispatchSessions'
      | 'showModel'
      | 'login'
      | 'logout'
      | 'resumeHint'
      | 'recap'
      | 'restart'
      | 'quit'
    >
  | { kind: 'notice'; text: string }
  | { kind: 'unknown'; word: string }
  | { kind: 'goalSet'; objective: string }
  | { kind: 'compact'; directive: string }
  | { kind: 'settings'; tab: 'general' | 'mcp' | 'models' | 'permissions' | 'agents' | 'hooks' }
  | { kind: 'loop'; args: string }
  | { kind: 'workflow'; args: string }
  | { kind: 'workgroupLoop'; args: string }
  /** Null asks for the name, an empty one clears it. */
  | { kind: 'dispatchName'; name: string | null }
  | { kind: 'workgroup'; sub: 'window' | 'stop' | 'start' }
  | {
      kind: 'workgroupBack';
      sub: 'create' | 'confirm' | 'cancel' | 'end' | 'add' | 'remove' | 'tick';
      args: string;
    }
  /** Null lists the personas. */
  | { kind: 'persona'; name: string | null }
  | { kind: 'setModel'; id: string }
  | { kind: 'resume'; id: string }
  | { kind: 'remote'; pair: boolean }
  | { kind: 'newProject'; name: string };

export type SlashActionOf<K extends SlashAction['kind']> = Extract<SlashAction, { kind: K }>;

const actions: { [name in SlashCommandName]: (args: string) => SlashAction } = {
  help: () => ({ kind: 'help' }),
  goal: goalAction,
  clear: args => alone(args, { kind: 'clear' }),
  compact: directive => ({ kind: 'compact', directive }),
  context: () => ({ kind: 'context' }),
  config: () => ({ kind: 'settings', tab: 'general' }),
  restart: args => (args ? notice(slashCommandTexts.restartUsage) : { kind: 'restart' }),
  update: args =>
    ['', 'check'].includes(args.toLowerCase()) ? { kind: 'update' } : notice(slashCommandTexts.updateUsage),
  cost: () => ({ kind: 'context' }),
  doctor: () => ({ kind: 'status' }),
  mcp: () => ({ kind: 'settings', tab: 'mcp' }),
  inbox: () => ({ kind: 'inbox' }),
  dispatch: dispatchAction,
  workgroup: workgroupAction,
  memory: () => ({ kind: 'status' }),
  model: id => (id ? { kind: 'setModel', id } : { kind: 'showModel' }),
  provider: () => ({ kind: 'settings', tab: 'models' }),
  remote: remoteAction,
  login: () => ({ kind: 'login' }),
  logout: args => alone(args, { kind: 'logout' }),
  permissions: () => ({ kind: 'settings', tab: 'permissions' }),
  persona: args => ({ kind: 'persona', name: args === '' || args === 'list' ? null : args }),
  resume: id => (id ? { kind: 'resume', id } : { kind: 'resumeHint' }),
  status: () => ({ kind: 'status' }),
  agents: () => ({ kind: 'settings', tab: 'agents' }),
  hooks: () => ({ kind: 'settings', tab: 'hooks' }),
  usage: () => ({ kind: 'context' }),
  version: () => ({ kind: 'status' }),
  vim: () => notice(slashCommandTexts.terminalOnly('vim')),
  mouse: () => notice(slashCommandTexts.terminalOnly('mouse')),
  recap: args => (args ? notice(slashCommandTexts.recapUsage) : { kind: 'recap' }),
  loop: args => ({ kind: 'loop', args }),
  exit: args => alone(args, { kind: 'quit' }),
  quit: args => alone(args, { kind: 'quit' }),
  workflow: args => ({ kind: 'workflow', args }),
};

export function mapSlashCommand(command: ParsedSlashCommand): SlashAction {
  return command.kind === 'command' ? actions[command.name](command.args) : command;
}

const notice = (text: string): SlashAction => ({ kind: 'notice', text });

/** What ends something is not done for a sentence that only begins with its name. */
const alone = (args: string, action: SlashAction) => (args ? notice(slashCommandTexts.notAlone) : action);

function goalAction(args: string): SlashAction {
  const [word, objective] = splitFirstWord(args);
  switch (word.toLowerCase()) {
    case '':
    case 'status':
      return { kind: 'goalWindow' };
    case 'set':
      return objective ? { kind: 'goalSet', objective } : notice(slashCommandTexts.goalSetUsage);
    case 'pause':
      return { kind: 'goalPause' };
    case 'resume':
      return { kind: 'goalResume' };
    case 'clear':
      return { kind: 'goalClear' };
    default:
      return notice(slashCommandTexts.goalUsage);
  }
}

/** Its words count only as typed: a name follows them. */
function dispatchAction(args: string): SlashAction {
  const [word, rest] = splitFirstWord(args);
  if (word === 'name') return { kind: 'dispatchName', name: rest === '-' ? '' : rest || null };
  const listed = ['', 'list', 'send'].includes(word) && !rest;
  return listed ? { kind: 'dispatchSessions' } : notice(slashCommandTexts.dispatchUsage);
}

function workgroupAction(args: string): SlashAction {
  const [word, rest] = splitFirstWord(args);
  const sub = word.toLowerCase();
  switch (sub) {
    case 'create': {
      const [flag, members] = splitFirstWord(rest);
      return flag === '--back'
        ? { kind: 'workgroupBack', sub, args: members }
        : { kind: 'workgroup', sub: 'window' };
    }
    case 'confirm':
    case 'cancel':
    case 'end':
      return { kind: 'workgroupBack', sub, args: '' };
    case 'add':
    case 'remove':
      return { kind: 'workgroupBack', sub, args: rest };
    case '':
    case 'list':
    case 'send':
    case 'leave':
      return { kind: 'workgroup', sub: 'window' };
    case 'stop':
    case 'start':
      return { kind: 'workgroup', sub };
    case 'loop':
      return { kind: 'workgroupLoop', args: rest };
    case 'tick':
      if (!rest) return { kind: 'workgroupBack', sub, args: '' };
  }
  return notice(slashCommandTexts.workgroupUsage);
}

function remoteAction(args: string): SlashAction {
  const word = args.toLowerCase();
  return word === '' || word === 'pair'
    ? { kind: 'remote', pair: word === 'pair' }
    : notice(slashCommandTexts.remoteUsage);
}

const idleOnly: ReadonlySet<SlashAction['kind']> = new Set<SlashAction['kind']>([
  'clear',
  'compact',
  'recap',
  'setModel',
  'login',
  'logout',
  'resume',
  'goalSet',
  'goalResume',
  'goalClear',
]);

/** Whether the action has to wait until the session's run has ended. */
export function refusedWhileRunning(action: SlashAction): boolean {
  return idleOnly.has(action.kind);
}

/** The model that /model names: exactly, or as the only one in other letter case. */
export function pickModelId(id: string, available: string[]): string | null {
  if (available.includes(id)) return id;
  const alike = available.filter(other => other.toLowerCase() === id.toLowerCase());
  return alike.length === 1 ? alike[0]! : null;
}

/** The sessions that /resume may mean: the one with that id, else all whose id begins so. */
export function matchSessionIds(prefix: string, ids: string[]): string[] {
  return ids.includes(prefix) ? [prefix] : ids.filter(id => id.startsWith(prefix));
}
