import { slashCommandTexts } from '../../shared/prompt/texts.ts';
import { withoutInstruction, workflowPrompt } from '../../shared/workflow/prompt.ts';
import { workflowMenuTexts } from '../../shared/workflow/texts.ts';
import { showFillHint } from './fill-hint.ts';
import { openWorkflowMenu } from './menu-dialog.ts';

export type WorkflowCommandPage = {
  /** A session is shown, and not only looked at. */
  inSession(): boolean;
  say(text: string): void;
  /** Puts the beginning of a command into the prompt box. */
  begin(text: string): void;
  /** Gives a prompt to the model. */
  ask(prompt: string): void;
  /** Opens the form for a new project. */
  newProject(name: string): void;
};

/** Carries out /workflow: in a dialog, or as a prompt that names the tool to use. */
export function runWorkflowCommand(typed: string, page: WorkflowCommandPage): void {
  const args = withoutInstruction(typed);
  if (!page.inSession()) {
    page.say(slashCommandTexts.noSession);
    return;
  }
  if (args === '') {
    openWorkflowMenu(pick => {
      if (pick.kind === 'run') return runWorkflowCommand(pick.path, page);
      page.begin(pick.text);
      showFillHint(pick.text, workflowMenuTexts.fill(pick.path));
    });
    return;
  }
  if (/^setup\s+hook(\s|$)/i.test(args)) {
    page.say(workflowMenuTexts.noHook);
    return;
  }
  const project = /^new(?:\s+(\S+))?$/i.exec(args);
  if (project) {
    page.newProject(project[1] ?? '');
    return;
  }
  const prompt = workflowPrompt(args);
  if (prompt === null) page.say(workflowMenuTexts.usage);
  else page.ask(prompt);
}
