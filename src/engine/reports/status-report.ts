import { mkdir, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { layerOf, loadLayeredConfig } from '../../node/settings/layers.ts';
import { settingsFile } from '../../node/settings/paths.ts';
import { messageOf } from '../../shared/errors.ts';
import type { McpView, StatusReport } from '../../shared/messages/views.ts';
import { comparablePath } from '../../shared/paths.ts';
import { memoryIndexFile } from '../context/memory/index-file.ts';
import { transcriptRecords } from '../context/memory/transcript-stream.ts';
import { contextTokensInSlices } from '../context/request-messages.ts';
import type { FolderDiagnostics } from '../lsp/folder-diagnostics.ts';
import { lspProblemText, lspStatusLine } from '../lsp/texts.ts';
import type { McpServices } from '../mcp/services.ts';
import type { ModelCatalog } from '../models/catalog/model-catalog.ts';
import type { ListedModel } from '../models/table/listed-models.ts';
import { permissionCounts } from '../permissions/permission-counts.ts';
import type { Sessions } from '../sessions/sessions.ts';
import type { SessionState } from '../sessions/state.ts';
import { loadSubagentDefinitions, userAgentFolder } from '../subagents/definitions.ts';
import type { Telemetry } from '../traces/telemetry.ts';
import { packState } from '../workflow/status.ts';
import type { ContextSources } from './context-report.ts';
import { folderFacts } from './folder-facts.ts';

export type StatusSources = ContextSources & {
  sessions: Sessions;
  mcp: Pick<McpServices, 'view'>;
  diagnostics: Pick<FolderDiagnostics, 'languages'>;
  telemetry: Pick<Telemetry, 'state'>;
};

/** What cannot be found out is empty in the report: it is wanted most when something is broken. */
export async function statusReport(deps: StatusSources, session: SessionState | null): Promise<StatusReport> {
  const { dataDir, models } = deps;
  const folder = session?.meta.cwd ?? null;
  const { settings, problems } = models.settings(folder);
  const config = loadLayeredConfig(settingsFile(dataDir), folder, models.managedFile);
  const mcp = serversOf(deps.mcp.view, folder);
  const [facts, agents, writable, permissions, telemetry, model] = await Promise.all([
    folder === null ? null : folderFacts(folder, deps),
    loadSubagentDefinitions(userAgentFolder(dataDir), folder),
    isWritable(dataDir),
    session ? decisionsOf(deps, session) : [],
    deps.telemetry.state(folder).catch(() => null),
    modelFacts(models, session?.meta.model || settings.model || settings.models[0]?.id || null),
  ]);
  const info = settings.models.find(({ id }) => id === model.model) ?? null;
  const languages = folder === null ? null : deps.diagnostics.languages(folder);
  return {
    sessionId: session?.meta.id ?? null,
    cwd: folder,
    ...model,
    vision: info?.vision ?? null,
    startModeLayer: layerOf(config, ['permissionMode']),
    contextTokens: session ? await contextTokensInSlices(session, info) : 0,
    window: info?.contextWindow ?? null,
    mcp: {
      total: mcp.servers.length,
      connected: mcp.servers.filter(({ state }) => state === 'connected').length,
      failures: mcp.servers
        .filter(({ state }) => state === 'failed')
        .map(({ name, error }) => `${name}: ${error || '연결하지 못했습니다'}`),
    },
    agents: {
      count: agents.definitions.length,
      problem: agents.error === null ? null : `하위 에이전트 정의: ${agents.error}`,
    },
    settingsProblems: [...problems, ...(mcp.configError === null ? [] : [mcp.configError])],
    hooksProblem: settings.hooksError,
    instructions: facts?.instructions ?? [],
    memory: facts && {
      enabled: settings.autoMemory,
      digests: facts.digests,
      dir: facts.memoryDir,
      index: memoryIndexFile(facts.memoryDir),
    },
    dataDir,
    dataDirWritable: writable,
    permissions,
    lsp: languages && lspStatusLine(settings.lsp, languages.running, languages.failed),
    lspProblem: settings.lspError === null ? null : lspProblemText(settings.lspError),
    telemetry,
    workflowPack: packState(),
  };
}

/** A folder's own list stands in place of the user's; the account's servers are always there. */
function serversOf({ servers, configError, projects }: McpView, folder: string | null) {
  const place = folder === null ? null : comparablePath(folder);
  const own = projects.find(project => comparablePath(project.folder) === place);
  if (!own) return { servers, configError };
  return {
    servers: [...own.servers, ...servers.filter(({ builtIn }) => builtIn)],
    configError: own.configError ?? configError,
  };
}

async function modelFacts(
  models: ModelCatalog,
  id: string | null,
): Promise<Pick<StatusReport, 'model' | 'modelSource' | 'modelProblem'>> {
  const entry = models.listed().models.find(listed => listed.id === id);
  return {
    model: id,
    modelSource: entry ? sourceOf(entry) : null,
    modelProblem: id === null ? null : await problemOf(models, entry),
  };
}

function sourceOf({ row, protocol, cli, wrapper }: ListedModel): string {
  if (cli) return `claude CLI 래퍼, ${cli.path}`;
  if (wrapper) return `${wrapper.name} CLI 래퍼, ${wrapper.path}`;
  return `${row?.provider ?? '로그인 서버'}, ${protocol}`;
}

async function problemOf(models: ModelCatalog, entry: ListedModel | undefined): Promise<string | null> {
  if (entry?.row) return keyProblem(models, entry);
  // Without an account its models are mostly not even listed.
  const needsAccount = entry ? entry.endpoint !== undefined : !models.personal;
  if (needsAccount && !models.signedIn) return '로그인하지 않았습니다';
  return entry ? null : '모델 목록에 없습니다';
}

async function keyProblem(models: ModelCatalog, entry: ListedModel): Promise<string | null> {
  try {
    await models.modelInfo(entry).getKey?.();
    return null;
  } catch (error) {
    return messageOf(error);
  }
}

async function decisionsOf({ sessions }: StatusSources, { meta }: SessionState) {
  const { store } = sessions.deps;
  const records = (id: string) => transcriptRecords(store.transcriptFile(id));
  return (await permissionCounts(meta.id, false, { sessionIds: () => [], records })).session ?? [];
}

async function isWritable(dataDir: string): Promise<boolean> {
  const probe = join(dataDir, `.oru-doctor-${process.pid}`);
  try {
    await mkdir(dataDir, { recursive: true });
    await writeFile(probe, '');
    await rm(probe);
    return true;
  } catch {
    return false;
  }
}
