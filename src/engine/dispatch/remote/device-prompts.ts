import { isValidRequest } from '../../../shared/messages/page-requests.ts';
import { mapSlashCommand, refusedWhileRunning, type SlashAction } from '../../../shared/prompt/actions.ts';
import { type ParsedSlashCommand, parseSlashCommand } from '../../../shared/prompt/commands.ts';
import { remoteNoticeTexts as texts } from '../../../shared/prompt/device-texts.ts';
import { shellCommandOf } from '../../../shared/prompt/shell-lines.ts';
import { slashCommandTexts } from '../../../shared/prompt/texts.ts';
import { deviceCommandGate } from './command-gate.ts';

export type DevicePromptDeps = {
  /** The session is in front on the PC. */
  isShown(sessionId: string): boolean;
  isRunning(sessionId: string): boolean;
  /** The session's model, and the ids of those it may have. */
  models(sessionId: string): { model: string; ids: string[] };
  /** Lets the page take a text as if it had been typed there. */
  type(sessionId: string, text: string): void;
  /** Gives a prompt to the session's run, or begins one. */
  deliver(sessionId: string, prompt: string): void;
  notice(sessionId: string, text: string): void;
};

const mostText = 262_144;
const tooLong = texts.notSent('it is too long');
/** Controls and direction marks, except tabs and line ends. */
const unseen = /[\0-\x08\x0b-\x1f\x7f-\x9f\u200e\u200f\u202a-\u202e\u2066-\u2069]/g;

export const cleanDeviceText = (text: string): string => text.replace(unseen, '').trim().slice(0, mostText);

/** Takes what was typed on a phone, or tells the phone why not. */
export function takeDevicePrompt(deps: DevicePromptDeps, sessionId: string, text: string): void {
  const command = parseSlashCommand(text);
  const line = shellCommandOf(text);
  if (command) takeCommand(deps, sessionId, text, command);
  else if (line === null) deps.deliver(sessionId, text);
  else if (!deps.isShown(sessionId)) deps.notice(sessionId, texts.shownOnly);
  else if (line && !isValidRequest({ type: 'shell.run', sessionId, command: line })) {
    deps.notice(sessionId, tooLong);
  } else deps.type(sessionId, text);
}

function takeCommand(
  deps: DevicePromptDeps,
  sessionId: string,
  text: string,
  command: ParsedSlashCommand,
): void {
  const answer = answerTo(deps, sessionId, command);
  // The page carries commands out where the user looks.
  if (answer === null) deps.type(sessionId, text);
  else deps.notice(sessionId, answer);
}

/** Null for a command that the page has to carry out. */
function answerTo(deps: DevicePromptDeps, sessionId: string, command: ParsedSlashCommand): string | null {
  const action = mapSlashCommand(command);
  const gate = deviceCommandGate(command, action);
  if (!gate.run) return texts.notSent(gate.why);
  if (deps.isRunning(sessionId) && refusedWhileRunning(action)) {
    return texts.notSent(slashCommandTexts.whileRunning(command));
  }
  switch (action.kind) {
    case 'help':
      return slashCommandTexts.help();
    case 'notice':
      return action.text;
    case 'unknown':
      return slashCommandTexts.unknown(action.word);
    case 'showModel': {
      const { model, ids } = deps.models(sessionId);
      return slashCommandTexts.modelInfo(model, ids);
    }
    default:
      if (!deps.isShown(sessionId)) return texts.shownOnly;
      return isTooLong(sessionId, action) ? tooLong : null;
  }
}

/** The page would say so only where the user looks. */
function isTooLong(sessionId: string, action: SlashAction): boolean {
  switch (action.kind) {
    case 'compact':
      return !isValidRequest({ type: 'session.compact', sessionId, directive: action.directive });
    case 'goalSet':
      return !isValidRequest({ type: 'goal.set', sessionId, objective: action.objective });
    case 'persona':
      return !isValidRequest({ type: 'persona.set', sessionId, name: action.name });
    default:
      return false;
  }
}
