import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { autoMemoryDir } from '../../node/memory-folder.ts';
import { messageOf } from '../../shared/errors.ts';
import type { RunRequest } from '../../shared/messages/page-requests.ts';
import type { PlatformKind } from '../../shared/paths.ts';
import { makeFirstMessage } from '../context/first-message/first-message.ts';
import { hooksPathLookup } from '../context/hooks-path.ts';
import { writeAutoMemory } from '../context/memory/auto-memory.ts';
import { transcriptRecords } from '../context/memory/transcript-stream.ts';
import { dispatchDownHint, systemPrompt } from '../context/prompts.ts';
import type { EngineDeps } from '../deps.ts';
import type { DispatchHeaders } from '../dispatch/headers.ts';
import { HookRunner } from '../hooks/runner.ts';
import type { FolderDiagnostics } from '../lsp/folder-diagnostics.ts';
import type { McpServices } from '../mcp/services.ts';
import type { ModelCatalog } from '../models/catalog/model-catalog.ts';
import { PermissionChecker } from '../permissions/checker.ts';
import type { PermissionEdits } from '../permissions/permission-edits.ts';
import { invalidPermissionRules, invalidRuleMessage } from '../permissions/rules.ts';
import { urlHostName } from '../places/private-addresses.ts';
import { push } from '../sessions/push.ts';
import type { Sessions } from '../sessions/sessions.ts';
import type { PermissionRules } from '../settings/engine-settings.ts';
import { resolvesToPrivateAddress, systemResolver } from '../tools/web/guarded-get.ts';
import { Approvals } from './calls/approvals.ts';
import { type ExecuteDeps, executeCalls } from './calls/execute.ts';
import { Gate } from './calls/gate.ts';
import { hookFirer } from './fire.ts';
import { callForRun } from './model-call.ts';
import type { RunStartDeps } from './run-start.ts';
import type { RunState } from './run-state.ts';
import { Runs } from './runs.ts';

export type RunServicesParts = {
  deps: EngineDeps;
  platform: PlatformKind;
  sessions: Sessions;
  models: ModelCatalog;
  permissions: PermissionEdits;
  diagnostics: FolderDiagnostics;
  mcp: McpServices;
  /** Names the run's session to the dispatch servers. */
  headers: DispatchHeaders;
  hookShell: () => string | null;
  tools: RunStartDeps['tools'];
};

/** Puts together what a run needs from the moment it is asked for to its end. */
export function makeRuns(parts: RunServicesParts): { runs: Runs; approvals: Approvals } {
  const { deps, platform, sessions, models, permissions, diagnostics, mcp, headers } = parts;
  const { appVersion, modelFetch, dataDir, home } = deps;
  const emit: Runs['emit'] = (runId, event) => runs.emit(runId, event);
  const fireHook = hookFirer(emit);
  const approvals = new Approvals(emit);
  const hooksPath = hooksPathLookup(home);
  const calls = { appVersion, modelFetch, emit };
  const gate = new Gate({
    ...calls,
    fireHook,
    approvals,
    prepareCheck: folder => hooksPath.prepare(folder),
    resolvesPrivate: async ({ url }) => {
      const host = urlHostName(url);
      return host !== null && resolvesToPrivateAddress(host, systemResolver);
    },
    saveAlways: (rule, scope, folder) => permissions.saveAlways(rule, scope, folder),
  });
  const execution: ExecuteDeps = {
    gate,
    emit,
    fireHook,
    home,
    appVersion,
    prepareImage: deps.prepareImage ?? null,
    afterEdit: (run, path) => run.lsp?.afterEdit(path),
  };

  function makeChecker({ session, settings }: RunState): PermissionChecker {
    const { id, cwd, permission_mode: mode, session_allowed_tools: grants } = session.meta;
    const own = permissions.rulesOf(id);
    const list = (name: keyof PermissionRules) => [...settings.permissions[name], ...own[name]];
    const rules = { allow: list('allow'), ask: list('ask'), deny: list('deny') };
    const bad = invalidPermissionRules(rules).map(invalidRuleMessage);
    if (bad.length > 0) throw new Error(`${bad.join('; ')}. 설정 창의 권한 탭에서 고치세요`);
    return new PermissionChecker(
      rules,
      mode,
      {
        cwd,
        home,
        platform,
        protectedFiles: [join(dataDir, 'trusted_folders.json'), join(dataDir, 'settings.json')],
        protectedFolders: [join(dataDir, 'agents')],
        hooksPath: hooksPath.of,
        ownCommands: [
          ...Object.values(settings.hooks).flatMap(entries => entries.map(({ command }) => command)),
          ...mcp.commands(cwd),
          JSON.stringify(settings.lsp ?? ''),
        ],
        tempDir: tmpdir(),
      },
      grants,
    );
  }

  async function startHooks(run: RunState, { resendOf, prompt }: RunRequest): Promise<void> {
    const resent = resendOf !== undefined;
    headers.bind(run.session.meta.id);
    if (run.session.messages.length === (resent ? 1 : 0)) {
      run.startContext = (await fireHook(run, 'SessionStart', { source: 'startup' })).context;
    }
    const down = mcp.dispatchDown();
    if (down !== '')
      run.startContext = [run.startContext, dispatchDownHint(down)].filter(Boolean).join('\n\n');
    mcp.watch();
    if (resent) return;
    const { blocked, reason } = await fireHook(run, 'UserPromptSubmit', { prompt });
    if (blocked) throw new Error(`prompt blocked by hook: ${reason}`);
  }

  async function makeContext(run: RunState): Promise<void> {
    const { session, settings } = run;
    const checker = makeChecker(run);
    run.checker = checker;
    if (session.firstMessage !== null) return;
    const { text, notice } = await makeFirstMessage({
      folder: session.meta.cwd,
      dataDir,
      sessionId: session.meta.id,
      autoMemory: settings.autoMemory,
      readDenied: path => checker.readDenied(path),
    });
    session.firstMessage = text;
    if (notice) emit(run.id, { kind: 'notice', text: notice });
  }

  async function afterRun(run: RunState): Promise<void> {
    const { id, cwd } = run.session.meta;
    diagnostics.release(cwd, run.id);
    if (!run.settings.autoMemory) return;
    try {
      const records = transcriptRecords(run.session.store.transcriptFile(id));
      await writeAutoMemory(id, cwd, records, autoMemoryDir(dataDir, cwd));
    } catch (error) {
      emit(run.id, { kind: 'notice', text: `자동 메모리를 쓰지 못했습니다: ${messageOf(error)}` });
    }
  }

  /** Hands the model what its edits have broken. */
  async function takeDiagnostics(run: RunState): Promise<void> {
    const text = await run.lsp?.drain(run.abort.signal);
    if (!text) return;
    push(run.session, { role: 'user', content: [{ type: 'text', text }] });
    emit(run.id, { kind: 'lsp_sent', lines: text.split('\n').length });
  }

  const runs: Runs = new Runs({
    sessions,
    post: deps.emit,
    settings: folder => models.settings(folder),
    systemPrompt: () => systemPrompt,
    tools: parts.tools,
    hookRunner: ({ hooks: config }, sessionId, cwd) =>
      new HookRunner({ config, sessionId, cwd, shell: parts.hookShell() }),
    takeLsp: (run, settings) => diagnostics.take(run.session.meta.cwd, settings.lsp, run.id),
    loop: {
      appVersion,
      modelFetch,
      fireHook,
      call: (run, model, request) => callForRun(calls, run, model, request, false),
      takeDiagnostics,
      refreshTools: run => {
        const own = run.tools.filter(({ name }) => !name.startsWith('mcp__'));
        run.tools = [...own, ...mcp.tools(run.session.meta.cwd)];
      },
      executeCalls: (run, blocks) => executeCalls(execution, run, blocks),
      stopHook: async run => {
        const { blocked, reason } = await fireHook(run, 'Stop');
        return blocked ? `stop hook: ${reason}` : null;
      },
      sleep: deps.rateLimitSleep ?? ((ms, signal) => sleep(ms, undefined, { signal })),
    },
    startHooks,
    makeContext,
    afterRun,
    dropApprovals: runId => approvals.dropAll(runId),
    detectWindow: (id, force) => models.detectWindow(id, force),
  });
  return { runs, approvals };
}
