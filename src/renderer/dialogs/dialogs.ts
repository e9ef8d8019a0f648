/*
 * Joins the windows and actions around the shown session into one object: handlers for engine
 * outputs, functions for keys, and `command` for slash actions. Each part is built once and keeps
 * its own state; here they are only connected. Typed commands, the menu and the keys thus end in
 * the same functions. An engine output goes to the part that supplied its handler, except
 * `session.continued`, which concerns both the conversation and the goals.
 */
import type { DesktopApi } from '../../shared/messages/desktop-api.ts';
import type { PageOutput } from '../../shared/messages/engine-outputs.ts';
import type { SlashAction, SlashActionOf } from '../../shared/prompt/actions.ts';
import { remoteNoticeTexts } from '../../shared/prompt/device-texts.ts';
import type { ChatController } from '../chat/controller.ts';
import type { TellDevice } from '../chat/input/slash.ts';
import type { PageFacts } from '../facts.ts';
import { goalRoom } from '../goals/goals.ts';
import { liveRuns } from '../goals/live-runs.ts';
import type { KeptFields } from '../kept-fields.ts';
import { openCompactDialog } from './conversation/compact-dialog.ts';
import { contextDialog } from './conversation/context-dialog.ts';
import { conversationMenu } from './conversation/menu.ts';
import { modeRecommendationDialog } from './mode-dialog.ts';
import { statusDialog } from './status/status-dialog.ts';

export type DialogsPage = { oru: DesktopApi; facts: PageFacts; chat: ChatController; fields: KeptFields };

/**
 * The template makes five kinds out of one entry: goalWindow, goalSet, goalPause, goalResume and
 * goalClear.
 */
type DialogAction = SlashActionOf<
  'context' | 'status' | `goal${'Window' | 'Set' | 'Pause' | 'Resume' | 'Clear'}`
>;

/** Builds what is to be known of the shown session, and done with it, beside talking to it. */
export function sessionDialogs(page: DialogsPage) {
  const { facts, chat, fields } = page;
  const { request } = page.oru.engine;
  const goals = goalRoom({ request, facts, chat, fields });
  const context = contextDialog(page);
  const status = statusDialog(page);
  const mode = modeRecommendationDialog(page);

  /** Carries out a command of the prompt box that is one of these; false for any other. */
  const command = (action: SlashAction, tell?: TellDevice): action is DialogAction => {
    // Exists only when the caller passed `tell`; otherwise it is undefined, as for commands from
    // the menu. It is handed to the three goal changes, to be called if one is refused.
    const refused = tell && (() => tell(remoteNoticeTexts.notSent('the goal does not allow it now')));
    switch (action.kind) {
      case 'context':
        context.open();
        return true;
      case 'status':
        status.open();
        return true;
      case 'goalWindow':
        goals.open();
        return true;
      case 'goalSet':
        goals.set(action.objective);
        return true;
      case 'goalPause':
        goals.change('goal.pause', refused);
        return true;
      case 'goalResume':
        goals.change('goal.resume', refused);
        return true;
      case 'goalClear':
        goals.change('goal.clear', refused);
        return true;
      // The line below checks types only. A kind listed in DialogAction but without a case above
      // would still be possible here and would not compile. False tells the caller that the action
      // is still to be carried out elsewhere.
      default:
        action satisfies Exclude<SlashAction, DialogAction>;
        return false;
    }
  };
  // Placed after `command`, since the menu takes it as an argument and a const cannot be read
  // before its line has run.
  conversationMenu(page, { command, recommendMode: mode.open });

  // The handlers are merged by output name, and for equal names the later one replaces the
  // earlier. Two parts that need the same output must therefore share one handler, as
  // `session.continued` does.
  return {
    outputs: {
      ...goals.outputs,
      ...liveRuns({ request, facts, chat }),
      ...context.outputs,
      ...status.outputs,
      ...mode.outputs,
      'session.continued': (output: PageOutput<'session.continued'>) => {
        // The conversation goes first: it ends its busy state and passes the session on before the
        // goals are asked for anew.
        chat.conversation.onContinued(output);
        // A cleared conversation has lost its goal, and keeps its id.
        goals.ask();
      },
    },
    keys: {
      goal: goals.open,
      compact: () => openCompactDialog(page),
      clear: () => chat.conversation.clear(),
      status: status.open,
    },
    command,
  };
}
