import { setMaxListeners } from 'node:events';
import { ImageFailure, messageOf, ToolError } from '../../../shared/errors.ts';
import type { RunEvent, ShownImage } from '../../../shared/messages/run-events.ts';
import { outputTailLines } from '../../../shared/text/terminal-text.ts';
import {
  hookContextPrefix,
  lineCount,
  outputPreview,
  shellExitCode,
} from '../../../shared/text/tool-output.ts';
import { calledPath, toolDoes, writtenPath } from '../../../shared/tool-acts.ts';
import type { ImageBlock, ToolResultBlock, ToolUseBlock } from '../../models/types.ts';
import { shownCall, wroteNothing } from '../../permissions/auto/classifier.ts';
import { bookkeeping, type PermissionChecker } from '../../permissions/checker.ts';
import type { SessionState } from '../../sessions/state.ts';
import { interruptedText } from '../../sessions/transcript/transcript.ts';
import { awaitToolAfterAbort } from '../../tools/await-abort.ts';
import { attachedImageAt } from '../../tools/files/images.ts';
import type { ShownLines } from '../../tools/files/seen-files.ts';
import type { PrepareImage, ToolContext } from '../../tools/types.ts';
import type { FireHook } from '../fire.ts';
import type { RunState } from '../run-state.ts';
import type { ApprovedCall, Gate } from './gate.ts';
import { previewLink } from './preview-link.ts';

/** More than the host takes to end a command, also one of a subagent: git's hooks may first put the user's files in order. */
const commandGraceMs = 30_000;

export type ExecuteDeps = {
  gate: Gate;
  emit: (runId: string, event: RunEvent) => void;
  /** Told before a tool begins that may do more than read, or keep the agent's notes. */
  onAct: () => void;
  fireHook: FireHook;
  home: string;
  appVersion: string;
  prepareImage: PrepareImage | null;
  abortGraceMs?: number;
};

export type CallResults = { results: ToolResultBlock[]; images: ImageBlock[] };

type Executed = {
  content: string;
  isError: boolean;
  images: ImageBlock[];
  lines: ShownLines[];
  ms: number;
  endedAt: number;
};
type Finished = { result: ToolResultBlock; images: ImageBlock[]; replaces?: number | null | undefined };

/** Gates the calls of one answer in their order and runs them, neighbours together where the tools allow it. */
export async function executeCalls(
  deps: ExecuteDeps,
  run: RunState,
  calls: ToolUseBlock[],
): Promise<CallResults> {
  const checker = run.checker!;
  run.session.seen.answered();
  const finished: Promise<Finished>[] = [];
  let open = calls.length;
  const failed = new Set<string>();
  /** The message with all results is written when the last one is there, which may be long after the first. */
  const ended = (end: Finished): Finished => {
    open -= 1;
    if (end.result.is_error) failed.add(end.result.tool_use_id);
    if (open > 0 || end.replaces !== undefined) keepResult(run, end);
    return end;
  };
  const context = toolContext(deps, run, checker);
  // Each call that runs waits for a stop, and a dozen of them are no leak that Node has to warn of.
  setMaxListeners(0, run.abort.signal);
  const runBatch = async (batch: ToolUseBlock[]) => {
    const outcomes: (ApprovedCall | Finished)[] = [];
    for (const call of batch) outcomes.push(await gateOne(deps, run, call, checker));
    // A stop also ends the hook that might have refused the call.
    const stopped = run.abort.signal.aborted;
    const gated = outcomes.map(entry =>
      stopped && 'call' in entry ? refused(deps, run, entry.call, interruptedText) : entry,
    );
    const [first] = gated;
    if (first && 'call' in first && first.tool.goesOn) {
      const later = execTool(deps, run, first, context).then(executed =>
        finishTool(deps, run, first, executed, context).then(ended),
      );
      // Whoever waits for it below hears of a failure.
      later.catch(() => {});
      finished.push(later);
    } else {
      const executed = await Promise.all(
        gated.map(entry => ('call' in entry ? execTool(deps, run, entry, context) : null)),
      );
      for (const [index, entry] of gated.entries()) {
        const end = 'call' in entry ? await finishTool(deps, run, entry, executed[index]!, context) : entry;
        finished.push(Promise.resolve(ended(end)));
      }
    }
    for (const call of batch)
      if (!wroteNothing(call, failed)) run.session.auto.noteCall(call.name, call.input);
  };
  try {
    for (const batch of batches(run, calls)) await runBatch(batch);
  } finally {
    await Promise.allSettled(finished);
  }
  const ends = await Promise.all(finished);
  return { results: ends.map(({ result }) => result), images: ends.flatMap(({ images }) => images) };
}

/** Else the model does it all once more. What stands in a file now is not said: the hook may have changed it. */
const carriedOut = 'the call has been carried out, and then a hook blocked its';

/** What a hook did not like stands in the file all the same, while the result is that of a call that has failed. */
function keepWritten({ auto, store, meta }: SessionState, { name: tool, input }: ToolUseBlock): void {
  auto.noteCall(tool, input);
  try {
    store.append(meta.id, { type: 'called', call: shownCall({ tool, input }) });
  } catch {
    // It is known until the program ends.
  }
}

function keepResult({ session }: RunState, { result, replaces }: Finished): void {
  try {
    const old = replaces === undefined ? {} : { replaces };
    session.store.append(session.meta.id, { type: 'call_ended', result, ...old });
  } catch {
    // The message with all results will tell.
  }
}

/** Runs of calls whose tools may work side by side; every other call stands alone. */
function batches(run: RunState, calls: ToolUseBlock[]): ToolUseBlock[][] {
  const grouped: ToolUseBlock[][] = [];
  let open = false;
  for (const call of calls) {
    const parallel = run.tools.find(tool => tool.name === call.name)?.parallelSafe ?? false;
    if (parallel && open) grouped.at(-1)!.push(call);
    else grouped.push([call]);
    open = parallel;
  }
  return grouped;
}

async function gateOne(
  deps: ExecuteDeps,
  run: RunState,
  call: ToolUseBlock,
  checker: PermissionChecker,
): Promise<ApprovedCall | Finished> {
  if (run.abort.signal.aborted) return { result: errorResult(call, interruptedText), images: [] };
  const outcome = await deps.gate.pass(run, call, checker);
  return 'refusal' in outcome ? refused(deps, run, call, outcome.refusal) : outcome;
}

function refused(deps: ExecuteDeps, run: RunState, call: ToolUseBlock, refusal: string): Finished {
  deps.emit(run.id, {
    kind: 'tool_end',
    id: call.id,
    isError: true,
    preview: refusal,
    lines: lineCount(refusal),
  });
  const result = errorResult(call, refusal);
  run.parts.tell('toolEnded', call, result, null);
  return { result, images: [] };
}

const errorResult = ({ id }: ToolUseBlock, content: string): ToolResultBlock => ({
  type: 'tool_result',
  tool_use_id: id,
  content,
  is_error: true,
});

function toolContext(deps: ExecuteDeps, run: RunState, checker: PermissionChecker): ToolContext {
  const { session, abort } = run;
  return {
    cwd: session.meta.cwd,
    signal: abort.signal,
    ...(checker.ctx.platform ? { platform: checker.ctx.platform } : {}),
    readDenied: path => checker.readDenied(path),
    readDenyRules: checker.readDenyRules(),
    prepareImage: deps.prepareImage,
    home: deps.home,
    attachedImage: n => attachedImageAt(session.messages, n),
    userAgent: `oru/${deps.appVersion} (+webfetch)`,
    sessionId: session.meta.id,
    seen: session.seen,
    sandbox: () => checker.mode !== 'bypassPermissions' || checker.confined,
  };
}

async function execTool(
  deps: ExecuteDeps,
  run: RunState,
  { call, tool, writeTarget, privateApproved }: ApprovedCall,
  shared: ToolContext,
): Promise<Executed> {
  const { id, name, input } = call;
  const started = performance.now();
  const images: ImageBlock[] = [];
  const lines: ShownLines[] = [];
  const file = calledPath(name, input);
  const source = file === null ? {} : { source: JSON.stringify(file) };
  let ended = false;
  deps.emit(run.id, { kind: 'tool_running', id });
  if (!toolDoes(name, 'reads files') && !bookkeeping.has(name)) deps.onAct();
  const context: ToolContext = {
    ...shared,
    ...(writeTarget ? { writeTarget } : {}),
    ...(toolDoes(name, 'fetches') ? privateAccess(run, privateApproved) : {}),
    showImage: ({ mediaType, data }) => {
      if (!ended) images.push({ type: 'image', media_type: mediaType, data, ...source });
    },
    showLines: shown => {
      if (!ended) lines.push(shown);
    },
    output: text => {
      if (ended) return;
      deps.emit(run.id, { kind: 'tool_output', id, lines: outputTailLines(text) });
      run.parts.tell('toolOutput', call, text);
    },
  };
  const end = (content: string, isError: boolean): Executed => {
    ended = true;
    return {
      content,
      isError,
      images: isError ? [] : images,
      lines: isError ? [] : lines,
      ms: Math.round(performance.now() - started),
      endedAt: Date.now(),
    };
  };
  try {
    const running = Promise.resolve().then(() => tool.run(input, context));
    const isPatient = toolDoes(name, 'runs commands') || tool.goesOn;
    const grace = isPatient ? commandGraceMs : deps.abortGraceMs;
    const content = await awaitToolAfterAbort(running, shared.signal, name, grace);
    return end(content, false);
  } catch (error) {
    const expected = error instanceof ToolError || error instanceof ImageFailure;
    const message = messageOf(error);
    run.parts.noteFault(error);
    return end(expected ? message : `tool failed: ${message}`, true);
  }
}

function privateAccess({ checker }: RunState, approved: boolean): Pick<ToolContext, 'webfetchPrivate'> {
  if (approved) return { webfetchPrivate: 'approved' };
  return checker?.mode === 'bypassPermissions' ? { webfetchPrivate: 'bypass' } : {};
}

async function finishTool(
  deps: ExecuteDeps,
  run: RunState,
  { call, hookContext, writeTarget, old }: ApprovedCall,
  { content: output, isError: failed, images, lines, ms, endedAt }: Executed,
  { platform }: ToolContext,
): Promise<Finished> {
  const { id, name, input } = call;
  const { hooks, session } = run;
  const told = { tool_name: name, tool_input: input, tool_response: output, is_error: failed };
  const fire = () => deps.fireHook(run, 'PostToolUse', told, name);
  const written = failed ? undefined : writeTarget;
  const mayFormat = written && hooks.has('PostToolUse');
  const hook = await (mayFormat ? session.seen.throughHook(fire, written.path) : fire());
  if (written && hook.blocked) keepWritten(session, call);
  const contexts = [hookContext, hook.context].filter(Boolean);
  const isError = failed || hook.blocked;
  const shown = hook.blocked ? [] : images;
  if (!hook.blocked) for (const part of lines) session.seen.show(part, id);
  let content = output;
  if (hook.blocked) content = `${failed ? 'hook blocked the' : carriedOut} result: ${hook.reason}`;
  else if (contexts.length > 0) content += `\n${hookContextPrefix}${contexts.join(' | ')}`;

  const exitCode = shellExitCode(name, content);
  deps.emit(run.id, {
    kind: 'tool_end',
    id,
    isError: isError || exitCode !== null,
    preview: outputPreview(content),
    lines: lineCount(content),
    exitCode,
    ms,
  });
  if (shown.length > 0) deps.emit(run.id, { kind: 'images', id, images: shown.map(shownImage) });
  const offer = isError ? null : previewLink(name, input, output, run.session.meta.cwd, platform);
  if (offer) deps.emit(run.id, { kind: 'web', id, ...offer });
  const result: ToolResultBlock = {
    type: 'tool_result',
    tool_use_id: id,
    content,
    ...(isError ? { is_error: true } : {}),
  };
  const path = failed ? null : writtenPath(name, input);
  if (path !== null) run.parts.tell('fileWritten', path);
  run.parts.tell('toolEnded', call, result, endedAt);
  return { result, images: shown, replaces: old?.lines };
}

const shownImage = ({ media_type, data }: ImageBlock): ShownImage => ({
  mediaType: media_type as ShownImage['mediaType'],
  data,
});
