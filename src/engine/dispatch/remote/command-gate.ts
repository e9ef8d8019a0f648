/*
 * Decides whether a slash command sent from a phone may go on, and words the refusal if not. The
 * table gives each kind of action either 'run' or the key of a refusal, and two cases that depend
 * on more than the kind are settled before it is consulted.
 */
import type { SlashAction } from '../../../shared/prompt/actions.ts';
import type { ParsedSlashCommand } from '../../../shared/prompt/commands.ts';

export type GateResult = { run: true } | { run: false; why: string };

/**
 * Each text continues a sentence that begins with the command's word, so it has to start with a
 * verb.
 */
const refusals = {
  runs: 'starts runs of its own; use it on the PC',
  window: 'opens a window on the PC; send it with an argument or use the PC',
  pc: 'is not available from a device; use it on the PC',
  trust: 'starts or ends sessions and trusts folders on the PC; use it on the PC',
};

/** What may be asked for from a phone. A new kind of action does not compile before someone has decided. */
const gate: { [K in SlashAction['kind']]: 'run' | keyof typeof refusals } = {
  help: 'run',
  notice: 'run',
  unknown: 'run',
  showModel: 'run',
  resume: 'run',
  clear: 'run',
  compact: 'run',
  goalSet: 'run',
  goalPause: 'run',
  goalResume: 'run',
  goalClear: 'run',
  setModel: 'run',
  dispatchName: 'run',
  persona: 'run',
  recap: 'run',
  loop: 'runs',
  workgroupLoop: 'runs',
  context: 'window',
  status: 'window',
  goalWindow: 'window',
  settings: 'window',
  inbox: 'window',
  dispatchSessions: 'window',
  workgroup: 'window',
  resumeHint: 'window',
  workflow: 'pc',
  newProject: 'pc',
  workgroupBack: 'trust',
  update: 'pc',
  restart: 'pc',
  remote: 'pc',
  login: 'pc',
  logout: 'pc',
  quit: 'pc',
};

/**
 * 'run' only means not refused here: the caller in device-prompts.ts still checks for a running
 * session, and for some commands whether the session is shown.
 */
export function deviceCommandGate(command: ParsedSlashCommand, action: SlashAction): GateResult {
  const isTick = action.kind === 'workgroupBack' && action.sub === 'tick';
  // Without a name it shows which there are to choose from.
  const isList = action.kind === 'persona' && action.name === null;
  // The exceptions have to come first, since the table would answer 'trust' for a tick and 'run'
  // for a persona without a name.
  const decision = isTick ? 'runs' : isList ? 'window' : gate[action.kind];
  if (decision === 'run') return { run: true };
  const word = command.kind === 'command' ? `/${command.name}` : command.word;
  return { run: false, why: `${word} ${refusals[decision]}` };
}
