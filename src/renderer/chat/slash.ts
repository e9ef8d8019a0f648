import {
  mapSlashCommand,
  matchSessionIds,
  pickModelId,
  refusedWhileRunning,
  type SlashAction,
} from '../../shared/prompt/actions.ts';
import { parseSlashCommand, slashCommandNames } from '../../shared/prompt/commands.ts';
import { slashCommandTexts } from '../../shared/prompt/texts.ts';
import { runWorkflowCommand } from '../workflow/commands.ts';

export type SlashPage = {
  running(): boolean;
  /** Answers the command. */
  say(text: string): void;
  model(): string;
  modelIds(): string[];
  sessionIds(): string[];
  chooseModel(id: string): void;
  open(sessionId: string): void;
  clear(): void;
  compact(directive: string): void;
  /** Gives what there is to say. */
  loop(args: string): string | null;
  workgroupLoop(interval: string): string | null;
  persona(name: string | null): void;
  /** A session is shown, and not only looked at. */
  inSession(): boolean;
  /** Puts the beginning of a command into the prompt box. */
  begin(text: string): void;
  /** Gives the model a prompt that a command has become. */
  ask(prompt: string): void;
  /** Carries out what is not the chat's own business. */
  elsewhere(action: SlashAction): void;
};

/** Carries out a prompt that is a command. Null: it is none; false: it stays in the box. */
export function runSlashCommand(text: string, page: SlashPage): boolean | null {
  const command = parseSlashCommand(text);
  if (!command) return null;
  if (command.kind === 'unknown') {
    page.say(slashCommandTexts.unknown(command.word, slashCommandNames));
    return false;
  }
  const action = mapSlashCommand(command);
  if (page.running() && refusedWhileRunning(action)) {
    page.say(slashCommandTexts.whileRunning(command));
    return false;
  }
  carryOut(action, page);
  return true;
}

function carryOut(action: SlashAction, page: SlashPage) {
  switch (action.kind) {
    case 'help':
      page.say(slashCommandTexts.help(slashCommandNames));
      break;
    case 'notice':
      page.say(action.text);
      break;
    case 'clear':
      page.clear();
      break;
    case 'compact':
      page.compact(action.directive);
      break;
    case 'loop': {
      const said = page.loop(action.args);
      if (said) page.say(said);
      break;
    }
    case 'workgroupLoop': {
      const said = page.workgroupLoop(action.args);
      if (said) page.say(said);
      break;
    }
    case 'showModel':
      page.say(slashCommandTexts.modelInfo(page.model(), page.modelIds()));
      break;
    case 'setModel': {
      const id = pickModelId(action.id, page.modelIds());
      if (!id) page.say(slashCommandTexts.unknownModel(action.id, page.modelIds()));
      else if (id !== page.model()) page.chooseModel(id);
      break;
    }
    case 'persona':
      page.persona(action.name);
      break;
    case 'workflow':
      runWorkflowCommand(action.args, {
        ...page,
        newProject: name => page.elsewhere({ kind: 'newProject', name }),
      });
      break;
    case 'resumeHint':
      page.say(slashCommandTexts.resumeHint);
      break;
    case 'resume': {
      const [id, ...others] = matchSessionIds(action.id, page.sessionIds());
      if (!id) page.say(slashCommandTexts.noSuchSession(action.id));
      else if (others.length > 0) page.say(slashCommandTexts.manySessions(action.id));
      else page.open(id);
      break;
    }
    default:
      page.elsewhere(action);
  }
}
