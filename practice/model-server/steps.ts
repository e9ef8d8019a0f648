import { isRecord } from '../../src/shared/checks.ts';

/** What a scripted answer is made of; README.md says what each step does. */
export type ContentStep =
  | { text: string }
  | { thinking: string }
  | { redacted: string }
  /** A text as input is sent as it stands, so it can be broken JSON. */
  | { tool: string; input?: { [key: string]: unknown } | string; id?: string };

export type FailureStep =
  | { status: number; message?: string; code?: string; retryAfter?: number | string }
  | { error: string; message?: string }
  | { cut: true | 'end' };

export type Step =
  | ContentStep
  | FailureStep
  | { wait: number }
  /** Only in tests: goes on when they have seen what came so far. */
  | { until: Promise<unknown> }
  | { torn: boolean }
  | { raw: string }
  | { stop: string }
  | { usage: { input?: number; output?: number } };

export type Answer = Step[];

/** Loose steps are cut into answers where a model would have to stop; a list of its own is one answer. */
export type Plot = (Step | Answer)[];

const isFailure = (step: Step) => 'status' in step || 'error' in step || 'cut' in step;

/** True when the request will not have got a whole answer. */
export const fails = (answer: Answer) => answer.some(isFailure);

const opensAnswer = (step: Step) =>
  'text' in step || 'thinking' in step || 'redacted' in step || 'wait' in step || 'status' in step;

export function answersOf(plot: Plot): Answer[] {
  const answers: Answer[] = [];
  let open: Answer | null = null;
  for (const item of plot) {
    if (Array.isArray(item)) {
      answers.push(item);
      open = null;
      continue;
    }
    const before = open?.at(-1);
    const over = before && (isFailure(before) || (open?.some(step => 'tool' in step) && opensAnswer(item)));
    if (!open || over) {
      open = [];
      answers.push(open);
    }
    open.push(item);
  }
  return answers;
}

const isText = (value: unknown) => typeof value === 'string';
const isNumber = (value: unknown) => typeof value === 'number';

const stepChecks: { [name: string]: (value: unknown) => boolean } = {
  text: isText,
  thinking: isText,
  redacted: isText,
  tool: isText,
  wait: isNumber,
  torn: value => typeof value === 'boolean',
  raw: isText,
  stop: isText,
  usage: isRecord,
  status: value => isNumber(value) && Number(value) >= 400 && Number(value) <= 599,
  error: isText,
  cut: value => value === true || value === 'end',
};

const isStep = (value: unknown): value is Step =>
  isRecord(value) && Object.entries(stepChecks).some(([name, check]) => name in value && check(value[name]));

/** The plot that a JSON text describes, or what is wrong with it. */
export function parsePlot(json: string): Plot | string {
  let value: unknown;
  try {
    value = JSON.parse(json);
  } catch (error) {
    return `${(error as Error).message}`;
  }
  const plot = Array.isArray(value) ? value : [value];
  const unknown = plot.flat().find(step => !isStep(step));
  return unknown === undefined ? plot : `this is no step: ${JSON.stringify(unknown)}`;
}
