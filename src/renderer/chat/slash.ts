import {
  mapSlashCommand,
  matchSessionIds,
  pickModelId,
  refusedWhileRunning,
  type SlashAction,
} from '../../shared/prompt/actions.ts';
import { parseSlashCommand, type SlashCommandName, slashCommandNames } from '../../shared/prompt/commands.ts';
import { slashCommandTexts } from '../../shared/prompt/texts.ts';

export type SlashPage = {
  running(): boolean;
  notice(text: string): void;
  model(): string;
  modelIds(): string[];
  sessionIds(): string[];
  chooseModel(id: string): void;
  open(sessionId: string): void;
  clear(): void;
  compact(directive: string): void;
  /** Gives what there is to say. */
  loop(args: string): string | null;
  /** Carries out what is not the chat's own business. */
  elsewhere(action: SlashAction): void;
};

/** Commands whose windows and services do not exist yet. */
const notYet: readonly SlashCommandName[] = [
  'update',
  'inbox',
  'dispatch',
  'workgroup',
  'remote',
  'persona',
  'workflow',
];
export const servedCommands = slashCommandNames.filter(name => !notYet.includes(name));

/** Carries out a prompt that is a command. Null: it is none; false: it stays in the box. */
export function runSlashCommand(text: string, page: SlashPage): boolean | null {
  const command = parseSlashCommand(text);
  if (!command) return null;
  if (command.kind === 'unknown' || !servedCommands.includes(command.name)) {
    const word = command.kind === 'unknown' ? command.word : `/${command.name}`;
    page.notice(slashCommandTexts.unknown(word, servedCommands));
    return true;
  }
  const action = mapSlashCommand(command);
  if (page.running() && refusedWhileRunning(action)) {
    page.notice(slashCommandTexts.whileRunning(command));
    return false;
  }
  carryOut(action, page);
  return true;
}

function carryOut(action: SlashAction, page: SlashPage) {
  switch (action.kind) {
    case 'help':
      page.notice(slashCommandTexts.help(servedCommands));
      break;
    case 'notice':
      page.notice(action.text);
      break;
    case 'clear':
      page.clear();
      break;
    case 'compact':
      page.compact(action.directive);
      break;
    case 'loop': {
      const said = page.loop(action.args);
      if (said) page.notice(said);
      break;
    }
    case 'showModel':
      page.notice(slashCommandTexts.modelInfo(page.model(), page.modelIds()));
      break;
    case 'setModel': {
      const id = pickModelId(action.id, page.modelIds());
      if (id) page.chooseModel(id);
      else page.notice(slashCommandTexts.unknownModel(action.id, page.modelIds()));
      break;
    }
    case 'resumeHint':
      page.notice(slashCommandTexts.resumeHint);
      break;
    case 'resume': {
      const [id, ...others] = matchSessionIds(action.id, page.sessionIds());
      if (!id) page.notice(slashCommandTexts.noSuchSession(action.id));
      else if (others.length > 0) page.notice(slashCommandTexts.manySessions(action.id));
      else page.open(id);
      break;
    }
    default:
      page.elsewhere(action);
  }
}
