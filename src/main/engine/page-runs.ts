import type { PageOutput } from '../../shared/messages/engine-outputs.ts';

/** The runs that the page shows: nobody else can answer their questions or stop them. */
export class PageRuns {
  readonly live = new Set<string>();

  follow(output: PageOutput): void {
    if (output.type !== 'run.event') return;
    const { runId, event } = output;
    if (event.kind === 'session') this.live.add(runId);
    if (event.kind === 'done') this.live.delete(runId);
  }
}
