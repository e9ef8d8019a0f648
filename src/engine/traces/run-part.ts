import { isDeepStrictEqual } from 'node:util';
import type { RunPart } from '../runs/parts.ts';
import { subtypes } from '../runs/run-end.ts';
import type { TraceSpan } from './otlp.ts';
import { RunTrace, type TraceOptions } from './run-trace.ts';

/** Where a run's spans go. */
export type TraceTarget = {
  /** The address, and whose it is. */
  to: string;
  options: TraceOptions;
  send: (spans: TraceSpan[]) => Promise<boolean>;
};

export type TracePartDeps = {
  /** Null for a run that is not traced. It may take its time: keys and names are asked for elsewhere. */
  targetOf: (sessionId: string, folder: string) => Promise<TraceTarget | null>;
  /** Hears of the spans of a run that has ended, and whether they have arrived. */
  count: (arrived: Promise<boolean>, spans: () => number) => void;
};

/** Traces runs without ever keeping one waiting: what happens before the target is known is told afterwards. */
export const tracePart = ({ targetOf, count }: TracePartDeps): RunPart => ({
  join: run => {
    const { id, cwd } = run.session.meta;
    let trace: RunTrace | null = null;
    let started = 0;
    let early: { at: number; say: (trace: RunTrace) => void }[] | null = [];
    const tell = (say: (trace: RunTrace) => void) => {
      if (trace) say(trace);
      else early?.push({ at: Date.now(), say });
    };
    const currentTarget = () => targetOf(id, cwd).catch(() => null);
    /** Resolves with the target once the trace is up to date and its beginning was shown there. */
    let begun: Promise<TraceTarget | null> = Promise.resolve(null);
    const begin = async (prompt: string): Promise<TraceTarget | null> => {
      const target = await currentTarget();
      const told = early ?? [];
      early = null;
      if (!target) return null;
      trace = new RunTrace(id, prompt, target.options, started);
      const root = trace.provisionalRoot();
      for (const { at, say } of told) trace.tellLate(at, say);
      // The final root has to arrive after it, or the trace would seem to go on for ever.
      if (root) await target.send([root]);
      return target;
    };
    return {
      beforePrompt: () => {
        started = Date.now();
      },
      // Not before: a hook may refuse the prompt, and then nobody else is to read it either.
      afterPrompt: ({ prompt }) => {
        begun = begin(prompt);
      },
      modelCalled: facts => tell(to => to.modelCalled(facts)),
      toolStarted: call => tell(to => to.toolStarted(call)),
      toolWaited: (call, ms) => tell(to => to.toolWaited(call.id, ms)),
      toolEnded: (call, { content, is_error }, endedAt) =>
        tell(to => to.toolEnded(call.id, content, is_error === true, endedAt)),
      beforeResult: ({ reason, turns, error, errorKind }) => {
        const { input, output } = run.usage;
        const result = { subtype: subtypes[reason], numTurns: turns, input, output, error };
        tell(to => to.finish({ ...result, errorKind: errorKind ?? '' }));
      },
      afterResult: () => {
        let spans: TraceSpan[] = [];
        const arrived = begun.then(async target => {
          if (!target) return true;
          // The user may have switched it off meanwhile, or want less of it told, or tell it to somebody else.
          const now = await currentTarget();
          if (now?.to !== target.to || !isDeepStrictEqual(now.options, target.options)) return true;
          spans = trace?.spans() ?? [];
          return spans.length === 0 || now.send(spans);
        });
        count(arrived, () => spans.length);
      },
    };
  },
});
