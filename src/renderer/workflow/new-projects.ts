import type { DesktopApi } from '../../shared/messages/desktop-api.ts';
import type { PageFacts } from '../facts.ts';
import type { OutputHandlers } from '../outputs.ts';
import { NewProjectDialog } from './new-project-dialog.ts';

/** Projects that the user makes with a form, without a model. */
export function newProjects(
  request: DesktopApi['engine']['request'],
  { engine, shown }: PageFacts,
): {
  outputs: OutputHandlers<'workflow.formOptions' | 'workflow.report'>;
  open(name: string): void;
} {
  let current: NewProjectDialog | null = null;
  engine.follow(state => {
    if (state === 'stopped') current?.engineStopped();
  });
  return {
    outputs: {
      'workflow.formOptions': output => current?.takeOptions(output),
      'workflow.report': output => current?.takeReport(output),
    },
    open(name) {
      const { folder } = shown.value;
      // A command that repeats must not empty the form that is being filled in.
      if (!folder || current) return;
      const opened = new NewProjectDialog({
        request,
        engineStopped: () => engine.value === 'stopped',
        folder,
        name,
      });
      current = opened;
      opened.dialog.addEventListener('close', () => {
        current = null;
      });
    },
  };
}
