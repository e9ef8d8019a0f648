import type { DesktopApi } from '../../shared/messages/desktop-api.ts';
import { whenClosed } from '../dom/dialog.ts';
import type { PageFacts } from '../facts.ts';
import type { OutputHandlers } from '../outputs.ts';
import { NewProjectDialog } from './new-project-dialog.ts';

const stillCreating = '새 프로젝트를 계속 만들고 있습니다. 끝나면 여기에 알립니다.';

/** Projects that the user makes with a form, without a model. `tell` says something in a session's conversation. */
export function newProjects(
  request: DesktopApi['engine']['request'],
  { engine, shown }: PageFacts,
  tell: (sessionId: string, text: string, className?: string) => void,
): {
  outputs: OutputHandlers<'workflow.formOptions' | 'workflow.report'>;
  open(name: string): void;
} {
  /** The open one, and those closed ones whose project is still being made. */
  const dialogs = new Set<NewProjectDialog>();
  const each = (hear: (dialog: NewProjectDialog) => void) => {
    for (const dialog of dialogs) {
      hear(dialog);
      if (!dialog.dialog.open && !dialog.isCreating) dialogs.delete(dialog);
    }
  };
  engine.follow(state => {
    if (state === 'stopped') each(dialog => dialog.engineStopped());
  });
  return {
    outputs: {
      'workflow.formOptions': output => each(dialog => dialog.takeOptions(output)),
      'workflow.report': output => each(dialog => dialog.takeReport(output)),
    },
    open(name) {
      const { folder, id } = shown.value;
      // A command that repeats must not empty the form that is being filled in.
      if (!folder || !id || [...dialogs].some(({ dialog }) => dialog.open)) return;
      const opened = new NewProjectDialog({
        request,
        engineStopped: () => engine.value === 'stopped',
        folder,
        name,
        tell: (text, bad) => tell(id, text, bad ? 'error' : undefined),
      });
      dialogs.add(opened);
      whenClosed(opened.dialog, () => {
        if (opened.isCreating) tell(id, stillCreating);
        else dialogs.delete(opened);
      });
    },
  };
}
