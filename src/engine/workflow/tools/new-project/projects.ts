/*
 * Runs new projects on behalf of the page and of workgroup members, giving both the same flow but
 * different answers. The page gets an output for its request id even when the run throws, while a
 * member's caller gets null or a short reason. Every environment made through `envOf` carries the
 * abort signal of this object, so `close` reaches all runs started here; members also get a time
 * limit.
 */
import { messageOf } from '../../../../shared/errors.ts';
import type { EngineOutput } from '../../../../shared/messages/engine-outputs.ts';
import { noPackForProject } from '../../../../shared/workflow/texts.ts';
import type { Answers } from '../../../answers.ts';
import { getWorkflowPack } from '../../pack/load.ts';
import { workflowNewEnv } from './env.ts';
import { newProjectStatus, runWorkflowNew } from './flow.ts';
import { readWizardOptions, stoppedForm } from './options.ts';
import { emptyReport, newProjectReport, newProjectReportText } from './report.ts';
import type { MakeNewProjectEnv } from './tool.ts';
import type { NewProjectEnv, NewProjectRequest } from './types.ts';

const memberMinutes = 10;
const shownLines = 6;

/** New projects that no model asks for: those of the page's form, and of members of workgroups. */
export class NewProjects {
  /** Where CI installs the application from, as the host said last. */
  installBase = '';
  private readonly emit: (output: EngineOutput) => void;
  private readonly makeEnv: MakeNewProjectEnv;
  private readonly ending = new AbortController();

  constructor(emit: (output: EngineOutput) => void, makeEnv?: MakeNewProjectEnv) {
    this.emit = emit;
    // Passed as a function, so a base that the host sends after construction is still seen.
    this.makeEnv = makeEnv ?? workflowNewEnv(() => this.installBase);
  }

  /** For the tool through which models make them. */
  readonly env: MakeNewProjectEnv = (context, pack) => this.makeEnv(context, pack);

  readonly answers: Answers<'workflow.options' | 'workflow.create'> = {
    'workflow.options': async ({ requestId, cwd, host }) => {
      const options = await this.readOptions(cwd, host).catch(error => stoppedForm(messageOf(error)));
      this.emit({ type: 'workflow.formOptions', requestId, options });
    },
    'workflow.create': async ({ requestId, cwd, request }) => {
      const answer = await runWorkflowNewFor(() => this.envOf(cwd), request);
      this.emit({ type: 'workflow.report', requestId, ...answer });
    },
  };

  /**
   * A pack that is missing and one that cannot be loaded both mean no.
   */
  get possible(): boolean {
    try {
      return getWorkflowPack() !== null;
    } catch {
      return false;
    }
  }

  /** For a member of a workgroup, in a folder of its own. Gives null once all is there, else why it is not. */
  async makeForMember(
    folder: string,
    project: { name: string; place: NewProjectRequest['choice']; host: string; agent: string },
  ): Promise<string | null> {
    const { name, place: choice, host, agent } = project;
    // The clock starts before the environment is made and covers the whole run, not each step.
    const limit = AbortSignal.timeout(memberMinutes * 60_000);
    const late = `${memberMinutes}분 안에 결과가 없어 멈췄습니다`;
    try {
      const env = this.envOf(folder, limit);
      const result = await runWorkflowNew(env, { name, subdir: true, choice, host, agent, approved: true });
      // Looked at before the limit, so a run that passed just as time ran out still counts as
      // done.
      if (newProjectStatus(result) === 'passed') return null;
      // A run cut off by the limit may have made things already, so its next step is handed on
      // with the message.
      if (limit.aborted) return [late, result.next].filter(Boolean).join(' — ');
      // Called for its throw: the status is not passed here, so it raises a `ToolError` with the
      // full text, which the `catch` below shortens. The line after it is reached only if that
      // does not happen.
      newProjectReportText(result, 'apply');
      return 'workflow new가 통과하지 못했습니다';
    } catch (error) {
      // The end of the text is kept because the report closes with its status and the next step.
      return limit.aborted ? late : messageOf(error).split('\n').slice(-shownLines).join('\n');
    }
  }

  /** The engine ends, and so does what it has started. */
  close(): void {
    this.ending.abort();
  }

  /**
   * Being `async` matters: `envOf` can throw at once, and this turns the throw into a rejection
   * that the `catch` in `answers` handles.
   */
  private async readOptions(cwd: string, host: string) {
    return readWizardOptions(this.envOf(cwd), host);
  }

  private envOf(cwd: string, limit?: AbortSignal): NewProjectEnv {
    const pack = getWorkflowPack();
    if (!pack) throw new Error(noPackForProject);
    const { signal } = this.ending;
    // Whichever comes first, the end of the engine or the limit, stops the run.
    return this.makeEnv({ cwd, signal: limit ? AbortSignal.any([signal, limit]) : signal }, pack);
  }
}

/**
 * Takes a function rather than an environment, so a failure to make one falls inside the `try` and
 * still becomes an answer.
 */
async function runWorkflowNewFor(env: () => NewProjectEnv, request: NewProjectRequest) {
  try {
    return { report: newProjectReport(await runWorkflowNew(env(), request)), error: null };
  } catch (error) {
    return { report: emptyReport, error: messageOf(error) };
  }
}
