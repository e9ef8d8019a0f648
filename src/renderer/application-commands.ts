import type { DesktopApi } from '../shared/messages/desktop-api.ts';
import type { SlashActionOf } from '../shared/prompt/actions.ts';
import { slashCommandTexts } from '../shared/prompt/texts.ts';
import { catalogText } from '../shared/texts/catalogue.ts';
import { showAlert } from './dom/alert.ts';
import type { PageFacts } from './facts.ts';

type ApplicationAction = SlashActionOf<'login' | 'logout' | 'update' | 'restart' | 'quit'>;

export type ApplicationCommandsPage = {
  oru: Pick<DesktopApi, 'account' | 'update'>;
  facts: PageFacts;
  openAccount(): void;
  openUpdates(): void;
  /** What the user has under way goes on after a restart. */
  keepForRestart(): void;
};

/** Carries out the commands of the prompt box that are about the application as a whole. */
export function applicationCommands({
  oru,
  facts,
  openAccount,
  openUpdates,
  keepForRestart,
}: ApplicationCommandsPage): (action: ApplicationAction) => void {
  const anyRunning = () => facts.activity.value.running.length > 0;
  return ({ kind }) => {
    switch (kind) {
      case 'login':
      case 'logout':
        if (anyRunning()) showAlert(`로그인·로그아웃: ${catalogText('desktop.win.account.busy')}`);
        else if (kind === 'logout') oru.account.signOut();
        else openAccount();
        break;
      case 'update':
        openUpdates();
        break;
      case 'restart':
        if (facts.update.value?.phase.kind === 'working') {
          showAlert(slashCommandTexts.restartUpdating);
          break;
        }
        if (anyRunning()) {
          showAlert(slashCommandTexts.restartBusy);
          break;
        }
        showAlert(slashCommandTexts.restarting);
        // The box may still hold the command, which is no draft.
        queueMicrotask(() => {
          keepForRestart();
          oru.update.restart();
        });
        break;
      case 'quit':
        window.close();
        break;
      default:
        kind satisfies never;
    }
  };
}
