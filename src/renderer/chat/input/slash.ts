import { isValidRequest } from '../../../shared/messages/page-requests.ts';
import {
  mapSlashCommand,
  matchSessionIds,
  pickModelId,
  refusedWhileRunning,
  type SlashAction,
  type SlashActionOf,
} from '../../../shared/prompt/actions.ts';
import { parseSlashCommand, slashCommandNames } from '../../../shared/prompt/commands.ts';
import { slashCommandTexts } from '../../../shared/prompt/texts.ts';
import type { Continuation } from '../../dialogs/conversation/continuation.ts';
import { goalRefusal } from '../../goals/goals.ts';
import { runWorkflowCommand } from '../../workflow/commands.ts';
import type { SessionChoices } from '../choices.ts';
import type { Loops } from '../loops/loops.ts';
import type { Personas } from '../personas.ts';
import type { ChatBase } from '../sessions.ts';
import type { SideQuestions } from '../side-questions.ts';
import type { Drafts } from './drafts.ts';

/** Says something to the phone that a command came from: an alert here would stand in the way of its next one. */
export type TellDevice = (text: string) => void;

/** What is carried out here. */
type ChatAction = SlashActionOf<
  | 'help'
  | 'notice'
  | 'unknown'
  | 'clear'
  | 'compact'
  | 'loop'
  | 'workgroupLoop'
  | 'showModel'
  | 'setModel'
  | 'persona'
  | 'recap'
  | 'workflow'
  | 'resumeHint'
  | 'resume'
>;
export type OtherAction = Exclude<SlashAction, ChatAction>;

export type SlashPage = ChatBase & {
  choices: SessionChoices;
  drafts: Drafts;
  conversation: Continuation;
  loops: Loops;
  personas: Personas;
  sideQuestions: SideQuestions;
  openSession(sessionId: string): void;
  /** Carries out a command that is another room's. */
  command(action: OtherAction, tell?: TellDevice): void;
};

/** Whoever gives a command: the user, a loop of his, or a phone. */
export type Commander = {
  /** Hears the answer. */
  say(text: string): void;
  /** Gives the model a prompt that the command has become. */
  ask(prompt: string): void;
  /** Hears what comes of it later. */
  tell?: TellDevice;
  /** It stood in the prompt box. */
  typed?: boolean;
};

/** Said to whoever has left out or misspelt a word, maybe before a long text: only that word is to be mended. */
const usages = [
  slashCommandTexts.notAlone,
  slashCommandTexts.goalUsage,
  slashCommandTexts.workgroupUsage,
  slashCommandTexts.dispatchUsage,
];

/** The host drops what is longer: nothing would ever answer it. */
function tooLongText(action: SlashAction): string | null {
  const sessionId = 'any';
  if (action.kind === 'persona') {
    const isTaken = isValidRequest({ type: 'persona.set', sessionId, name: action.name });
    return isTaken ? null : '페르소나: 이름이 너무 깁니다. /persona로 목록을 봅니다';
  }
  if (action.kind !== 'workgroupBack') return null;
  const { sub, args } = action;
  const isTaken = isValidRequest({ type: 'workgroup.command', sessionId, sub, args });
  return isTaken ? null : '워크그룹: 적은 내용이 너무 깁니다. 담당을 나누어 /workgroup add로 더하세요';
}

/** Carries out prompts that are commands. */
export class SlashCommands {
  private readonly page: SlashPage;

  constructor(page: SlashPage) {
    this.page = page;
  }

  /** Null: the text is no command; false: it stays in the prompt box. */
  run(text: string, by: Commander): boolean | null {
    const command = parseSlashCommand(text);
    if (!command) return null;
    const action = mapSlashCommand(command);
    if (action.kind === 'unknown') {
      by.say(slashCommandTexts.unknown(action.word, slashCommandNames));
      return false;
    }
    if (this.page.sessions.shown.runId && refusedWhileRunning(action)) {
      by.say(slashCommandTexts.whileRunning(command));
      return false;
    }
    const refusal = this.refusal(action);
    if (refusal !== null) {
      // An alert would take the key that it names.
      if (by.typed && refusal === slashCommandTexts.notAlone)
        this.page.sessions.shown.transcript.notice(refusal);
      else by.say(refusal);
      return false;
    }
    this.carryOut(action, by);
    return true;
  }

  private refusal(action: SlashAction): string | null {
    const { sessions, conversation, loops } = this.page;
    const { openId } = sessions;
    if (action.kind === 'notice' && usages.includes(action.text)) return action.text;
    if (action.kind === 'compact') return conversation.refusal(action.directive);
    if (action.kind === 'loop') return loops.refusal(action.args);
    if (action.kind !== 'goalSet' || !openId) return tooLongText(action);
    const { objective } = action;
    return goalRefusal({ type: 'goal.set', sessionId: openId, objective }, conversation.busy.value);
  }

  private carryOut(action: Exclude<SlashAction, { kind: 'unknown' }>, by: Commander): void {
    const { page } = this;
    const answer = (text: string | null) => text && by.say(text);
    switch (action.kind) {
      case 'help':
        by.say(slashCommandTexts.help(slashCommandNames));
        break;
      case 'notice':
        by.say(action.text);
        break;
      case 'clear':
        page.conversation.clear();
        break;
      case 'compact':
        page.conversation.compact(action.directive, by.typed === true);
        break;
      case 'loop':
        answer(page.loops.command(action.args));
        break;
      case 'workgroupLoop':
        answer(page.loops.workgroupCommand(action.args));
        break;
      case 'showModel':
        by.say(slashCommandTexts.modelInfo(page.sessions.shown.model, page.choices.models.ids));
        break;
      case 'setModel':
        answer(this.setModel(action.id));
        break;
      case 'persona':
        page.personas.set(action.name, by.tell);
        break;
      case 'recap':
        page.sideQuestions.recap(by.tell);
        break;
      case 'workflow':
        runWorkflowCommand(action.args, {
          ...by,
          inSession: () => page.sessions.openId !== null,
          begin: text => page.drafts.composer.begin(text),
          newProject: name => page.command({ kind: 'newProject', name }, by.tell),
        });
        break;
      case 'resumeHint':
        by.say(slashCommandTexts.resumeHint);
        break;
      case 'resume':
        answer(this.resume(action.id));
        break;
      default:
        page.command(action, by.tell);
    }
  }

  /** Gives what there is to say, like `resume`. */
  private setModel(typed: string): string | null {
    const { sessions, choices } = this.page;
    const { ids } = choices.models;
    const id = pickModelId(typed, ids);
    if (!id) return slashCommandTexts.unknownModel(typed, ids);
    if (id !== sessions.shown.model) choices.chooseModel(id);
    return null;
  }

  private resume(typed: string): string | null {
    const known = this.page.facts.sessions.value?.map(({ id }) => id) ?? [];
    const [id, ...others] = matchSessionIds(typed, known);
    if (!id) return slashCommandTexts.noSuchSession(typed);
    if (others.length > 0) return slashCommandTexts.manySessions(typed);
    this.page.openSession(id);
    return null;
  }
}
