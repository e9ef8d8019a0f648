import type { PageOutput, PageOutputType } from '../shared/messages/engine-outputs.ts';

/** Kinds that only the tabs of the settings show. Each tab hears everything and takes its own. */
type ShownInSettings =
  | `permissions.${'counts' | 'view'}`
  | `${'hooks' | 'agents' | 'mcp' | 'modelsTab' | 'webSearch' | 'telemetry'}.view`
  | 'provider.probed'
  | 'workflow.statusText';

/** What a room does with the kinds of output that are its own. */
export type OutputHandlers<K extends PageOutputType = Exclude<PageOutputType, ShownInSettings>> = {
  [T in K]: (output: PageOutput<T>) => void;
};

/** Gives each output to the one handler of its kind; a kind without one does not compile. */
export const takeOutputs =
  (handlers: OutputHandlers) =>
  (output: PageOutput): void =>
    (handlers as { [type: string]: ((output: PageOutput) => void) | undefined })[output.type]?.(output);
