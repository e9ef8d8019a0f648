import { toolDoes } from '../../shared/tool-acts.ts';
import type { ToolResultBlock, ToolUseBlock } from '../models/types.ts';
import { readsFilesByShell } from '../permissions/shell/read-only.ts';
import { runHintTexts } from './prompts.ts';

const readingLimit = 5;
const streakLimit = 3;

/** Kept with the session, and only where the workflow tools are there. */
export type WorkflowHint = { shown: boolean };

/** Tells the model, at the end of a tool result, when it works in a wasteful way. One of these belongs to a run. */
export class RunHints {
  private explore = 0;
  private exploreShown = false;
  private streak = 0;
  private shown = false;

  /** A new prompt was given: every hint may come again. */
  newRun(): void {
    this.explore = 0;
    this.exploreShown = false;
    this.streak = 0;
    this.shown = false;
  }

  /** Adds hints to the results of an answer's calls, which stand in the order of the calls. */
  annotate(calls: ToolUseBlock[], results: ToolResultBlock[], workflow: WorkflowHint | null): void {
    if (calls.length === 0 || results.length === 0) return;
    for (const [index, call] of calls.entries()) {
      const result = results[index];
      const command = shellCommand(call);
      if (!result || command === null) continue;
      if (readsFilesByShell(command)) {
        this.explore += 1;
        if (this.explore >= readingLimit && !this.exploreShown) {
          this.exploreShown = true;
          addHint(result, runHintTexts.shellReading(this.explore));
        }
      }
      if (workflow && !workflow.shown && usesWorkflowByShell(command)) {
        workflow.shown = true;
        addHint(result, runHintTexts.workflowTools);
      }
    }
    this.streak = calls.length === 1 ? this.streak + 1 : 0;
    // A refusal says itself what comes next.
    if (this.streak >= streakLimit && !this.shown && !results.at(-1)!.is_error) {
      this.shown = true;
      addHint(results.at(-1)!, runHintTexts.parallelCalls);
    }
  }
}

function shellCommand({ name, input }: ToolUseBlock): string | null {
  return toolDoes(name, 'runs commands') && typeof input.command === 'string' ? input.command : null;
}

function usesWorkflowByShell(command: string): boolean {
  if (/\bglab\s+(?:issue|mr|ci)\b/.test(command)) return true;
  return command.split(/[|;&]/).some(step => {
    const [, ...addresses] = step.split(/\bglab\s+api\b/);
    return /\b(?:issues|merge_requests|pipelines?|jobs)\b/.test(addresses.join(' '));
  });
}

function addHint(result: ToolResultBlock, hint: string) {
  let end = result.content.length;
  while (end > 0 && /[\r\n]/.test(result.content[end - 1]!)) end -= 1;
  result.content = `${result.content.slice(0, end)}\n\n${hint}`;
}
