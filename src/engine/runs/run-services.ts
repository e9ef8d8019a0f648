/*
 * Builds the objects that runs share and hands out the few that callers outside need. One Patience
 * serves the gate's questions, the loop and the calls beside the conversation, so a run's failed
 * tries are counted in one place. `emit` and the hook firer are made before Runs exists and reach
 * it through closures; what is built in between may keep them but not call them yet.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import type { PlatformKind } from '../../shared/paths.ts';
import { hooksPathLookup } from '../context/hooks-path.ts';
import { systemPrompt } from '../context/prompts.ts';
import type { EngineDeps } from '../deps.ts';
import { HookRunner } from '../hooks/runner.ts';
import { faultText } from '../link/faults.ts';
import type { AskModel } from '../models/ask.ts';
import type { ModelCatalog } from '../models/catalog/model-catalog.ts';
import { unlessOff } from '../models/reasoning.ts';
import type { PermissionEdits } from '../permissions/rules/permission-edits.ts';
import { runChecker } from '../permissions/run-checker.ts';
import { urlHostName } from '../places/private-addresses.ts';
import type { Sessions } from '../sessions/sessions.ts';
import type { SessionMeta } from '../sessions/transcript/records.ts';
import { resolvesToPrivateAddress, systemResolver } from '../tools/web/guarded-get.ts';
import { Approvals } from './calls/approvals.ts';
import { type ExecuteDeps, executeCalls } from './calls/execute.ts';
import { Gate } from './calls/gate.ts';
import { type FireHook, hookFirer } from './fire.ts';
import { callForRun } from './model-call.ts';
import type { RunPart } from './parts.ts';
import { type AskInRun, Patience } from './patience.ts';
import { Runs } from './runs.ts';

export type RunServicesParts = {
  deps: EngineDeps;
  platform: PlatformKind;
  sessions: Sessions;
  models: ModelCatalog;
  permissions: PermissionEdits;
  ask: AskModel;
  /**
   * Asked whenever a HookRunner is made, and not once for the whole engine.
   */
  hookShell: () => string | null;
  /** Programs that the folder's own lists start. */
  mcpCommands: (folder: string) => string[];
  /** The folder has put another tool server in the place of the user's own. */
  isReplaced: (folder: string, tool: string) => boolean;
  /** A run of the session was turned down before it began. */
  refused: (sessionId: string, why: string) => void;
  /** The instructions of every run, with what a session adds to them. */
  system: (prompt: string, sessionId: string) => string;
  /** Who takes part in a run, in the order in which they are asked. */
  parts: RunPart[];
};

/** Puts together what a run needs from the moment it is asked for to its end. */
export function makeRuns(services: RunServicesParts): {
  runs: Runs;
  approvals: Approvals;
  fireHook: FireHook;
  ask: AskInRun;
} {
  const { deps, platform, sessions, models, permissions, ask } = services;
  const { appVersion, dataDir, home } = deps;
  // `runs` is declared further down, and this closure reads it when an event comes. A call before
  // that declaration has been evaluated would throw.
  const emit: Runs['emit'] = (runId, event) => runs.emit(runId, event);
  // Speaks to a session and not to a run, and is bound to `runs` as late as `emit` is.
  const fireHook = hookFirer((sessionId, text) => runs.say(sessionId, text));
  const approvals = new Approvals(emit);
  // The timer of node rejects as soon as the signal aborts. `outlast` swallows the rejection and
  // looks at the signal, so a stop ends the wait at once.
  const patience = new Patience({
    ask,
    emit,
    sleep: deps.rateLimitSleep ?? ((ms, signal) => sleep(ms, undefined, { signal })),
  });
  const hooksPath = hooksPathLookup(home);
  // The gate's own questions to a model go through `patience.ask`, which counts their usage for
  // the run and may wait while the service is busy.
  const gate = new Gate({
    ask: patience.ask,
    emit,
    fireHook,
    approvals,
    prepareCheck: folder => hooksPath.prepare(folder),
    // Where `urlHostName` gives null there is nothing to look up, and the answer is false.
    resolvesPrivate: async ({ url }) => {
      const host = urlHostName(url);
      return host !== null && resolvesToPrivateAddress(host, systemResolver);
    },
    saveAlways: (rule, scope, session) => permissions.saveAlways(rule, scope, session),
  });
  const execution: ExecuteDeps = {
    gate,
    emit,
    onAct: () => deps.emit({ type: 'agent.acts' }),
    fireHook,
    home,
    appVersion,
    prepareImage: deps.prepareImage ?? null,
  };
  // Rules and allow lists are passed as functions of the session, so a check can ask for them at
  // its own time. `hooksPath.of` is passed without its object and must not need it as `this`.
  const checkerFacts = {
    dataDir,
    home,
    platform,
    rulesOf: (sessionId: string) => permissions.rulesOf(sessionId),
    hooksPath: hooksPath.of,
    trustedAllow: (sessionId: string) => permissions.trustedAllow(sessionId),
    ownAllow: ({ id, cwd }: SessionMeta) => permissions.ownAllow(id, cwd),
    mcpCommands: services.mcpCommands,
    isReplaced: services.isReplaced,
  };

  const runs: Runs = new Runs({
    sessions,
    post: deps.emit,
    settings: folder => models.settings(folder),
    systemPrompt: ({ meta }) => services.system(systemPrompt, meta.id),
    parts: services.parts,
    refused: services.refused,
    report: problem => deps.emit({ type: 'engine.error', message: faultText(problem) }),
    hookRunner: ({ hooks: config }, sessionId, cwd) =>
      new HookRunner({
        ...{ config, sessionId, cwd, shell: services.hookShell() },
        newHookWaits: event => models.folders.newHookWaits(cwd, event),
      }),
    checker: run => runChecker(checkerFacts, run),
    loop: {
      ask,
      fireHook,
      patience,
      // Fields of the request win over those from the settings, as they are spread last.
      // `callForRun` gets the bare `ask`, because `through` already repeats the whole call; with
      // `patience.ask` one waiting loop would run inside another.
      call: (run, model, request) => {
        const summary = { ...unlessOff(run.settings), ...request };
        return patience.through(run, () => callForRun({ ask, emit }, run, model, summary, false));
      },
      executeCalls: (run, blocks) => executeCalls(execution, run, blocks),
    },
    dropApprovals: runId => approvals.dropAll(runId),
    detectWindow: (id, force) => models.detectWindow(id, force),
  });
  // The `ask` that leaves here is that of Patience, not the bare one that came in.
  return { runs, approvals, fireHook, ask: patience.ask };
}
