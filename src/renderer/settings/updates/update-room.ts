import type { DesktopApi } from '../../../shared/messages/desktop-api.ts';
import type { UpdateView } from '../../../shared/messages/update.ts';
import { catalogText } from '../../../shared/texts/catalogue.ts';
import { closeButton, openDialog, whenClosed } from '../../dom/dialog.ts';
import { makeButton, makeElement, requireElement } from '../../dom/elements.ts';
import { redraw } from '../../dom/focus.ts';
import { watchPress } from '../../dom/press.ts';
import type { PageFacts } from '../../facts.ts';
import { installHints, isBusy, phaseLine } from './phase.ts';

const id = 'update-dialog';

export type UpdateRoom = {
  /** Stands in the settings. */
  section: HTMLElement;
  /** The section has come into sight. */
  seen(): void;
  /** Opens the dialog, which looks for a new version at once. */
  open(): void;
};

/** Shows what the host knows of new versions: in a dialog, in the settings, and as a mark in the window's head. */
export function updateRoom(host: DesktopApi['update'], facts: PageFacts): UpdateRoom {
  const section = makeElement('div', 'updates');
  const mark = requireElement('update-new');
  const isRunning = () => facts.activity.value.running.length > 0;
  let dialog: HTMLDialogElement | null = null;
  let dialogPressed = () => false;

  const install = () => {
    host.install();
    // What the user begins meanwhile would end with the application: the dialog stays until it is done.
    if (!dialog) show();
  };
  const checkButton = ({ phase }: UpdateView, look: string, text?: string) => {
    const name = catalogText(phase.kind === 'failed' ? 'desktop.update.recheck' : 'common.update.check');
    const button = makeButton(`plain ${look}`, text ?? name, () => host.check());
    button.disabled = isBusy(phase);
    return button;
  };
  const installButton = (text = catalogText('desktop.update.install')) => {
    const button = makeButton('primary', text, install);
    button.disabled = isRunning();
    return button;
  };

  const drawSection = () => {
    const view = facts.update.value;
    if (!view || sectionPressed()) return;
    const { phase } = view;
    const line = makeElement('div', 'line');
    line.append(phaseLine(phase), checkButton(view, 'apart'));
    if (phase.kind === 'available') line.append(installButton());
    const heading = makeElement('h3', '', catalogText('common.update.title'));
    redraw(section, heading, line, ...installHints(phase, isRunning()));
  };
  const sectionPressed = watchPress(section, drawSection);

  const drawDialog = () => {
    const view = facts.update.value;
    if (!view || !dialog || dialogPressed()) return;
    const { phase, moveLabel } = view;
    const body = [
      makeElement('p', 'muted', catalogText('common.update.current', { v: view.current })),
      phaseLine(phase),
      ...installHints(phase, isRunning()),
      makeElement('p', 'muted', catalogText('desktop.update.noticeHint')),
    ];
    if (moveLabel && phase.kind !== 'move') {
      const move = makeButton('quiet move', moveLabel, () => host.move());
      move.disabled = isBusy(phase);
      body.push(move);
    }
    const close = closeButton(catalogText('desktop.dialog.close'));
    close.disabled = phase.kind === 'working';
    const buttons = [close];
    if (phase.kind === 'move') {
      buttons.push(checkButton(view, 'apart', catalogText('common.dialog.cancel')));
      buttons.push(installButton(catalogText('desktop.update.installVersion', { v: phase.latest })));
    } else buttons.push(checkButton(view, 'apart'));
    if (phase.kind === 'available') buttons.push(installButton());
    openDialog({ id, title: catalogText('common.update.title'), body, buttons });
    dialog.setAttribute('closedby', phase.kind === 'working' ? 'none' : 'closerequest');
  };

  /** Nobody has agreed to a move whose question is closed, and the settings would go on to say that it happens. */
  const refuseMove = () => {
    if (!dialog && facts.update.value?.phase.kind === 'move') host.check();
  };
  const show = () => {
    if (dialog) return;
    const opened = openDialog({
      id,
      title: catalogText('common.update.title'),
      body: [],
      buttons: [closeButton()],
    });
    dialog = opened;
    dialogPressed = watchPress(opened, drawDialog);
    whenClosed(opened, () => {
      dialog = null;
      refuseMove();
    });
    drawDialog();
  };
  const open = () => {
    if (facts.update.value?.phase.kind !== 'working') host.check();
    show();
  };

  const draw = () => {
    drawSection();
    drawDialog();
  };
  facts.update.follow(view => {
    mark.hidden = !view?.notice;
    mark.title = view?.notice ?? '';
    draw();
    // The answer may come after the dialog was closed.
    refuseMove();
  });
  facts.activity.follow(draw);
  mark.addEventListener('click', open);
  requireElement('update-check').addEventListener('click', open);
  host.onView(facts.update.set);
  host.onOpenAbout(open);
  return {
    section,
    // It says that it looks for a new version until somebody has.
    seen: () => facts.update.value?.phase.kind === 'idle' && host.check(),
    open,
  };
}
