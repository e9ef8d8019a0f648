/*
 * Asks the claude program about itself: its version, whether the user is logged in, and which
 * models it offers. Each question starts a process of its own in a temporary folder. The model
 * list comes over the streaming protocol, where `readModels` waits for the one matching response.
 * `newestClaudeModels` works on such a list afterwards and starts nothing.
 */
import { parseRecord, recordOf, textOf } from '../../../../shared/loose-json.ts';
import { WrapperError } from '../../errors.ts';
import { cliEnvironment } from '../process/cli-environment.ts';
import { inCliTempDir } from '../process/cli-files.ts';
import { CliProcess, runCliOnce } from '../process/cli-process.ts';
import { compareVersions } from '../versions.ts';
import { claudeEnvironments, claudeModelListArgs } from './launch.ts';
import { claudeWrapperTexts } from './texts.ts';

export type ClaudeModel = { value: string; displayName: string; description: string };

/**
 * Sent with the request and compared in `readModels`, so both must use the same value.
 */
const modelsRequestId = 'oru-models';

/** What the program says of its version. */
export function readClaudeVersion(path: string, source: NodeJS.ProcessEnv): Promise<string> {
  return inCliTempDir(async folder => {
    const env = await cliEnvironment('claude', folder, source);
    const run = await runCliOnce({ path, args: ['--version'], env, folder }, { timeoutMs: 5_000 });
    if (run.code !== 0) throw new WrapperError(claudeWrapperTexts.versionFailed);
    return run.output;
  });
}

export function claudeLoggedIn(path: string, source: NodeJS.ProcessEnv): Promise<boolean> {
  return inCliTempDir(async folder => {
    const env = await cliEnvironment('claude', folder, source);
    const run = await runCliOnce({ path, args: ['auth', 'status'], env, folder }, { timeoutMs: 10_000 });
    // The exit code is not looked at: `false` is a full answer, and only a missing or different
    // value is an error.
    const loggedIn = parseRecord(run.output)?.loggedIn;
    if (typeof loggedIn !== 'boolean') {
      throw new WrapperError(
        '`claude auth status`가 답하지 않았습니다. claude CLI를 확인한 뒤 다시 켜세요 (claude wrapper: `claude auth status` gave no answer)',
      );
    }
    return loggedIn;
  });
}

/** The models that the user's own account has with the program. */
export function fetchClaudeModels(
  path: string,
  source: NodeJS.ProcessEnv,
  timeoutMs = 10_000,
): Promise<ClaudeModel[]> {
  return inCliTempDir(async folder => {
    const env = await cliEnvironment('claude', folder, source, claudeEnvironments.models);
    const proc = new CliProcess({ path, args: claudeModelListArgs, env, folder });
    try {
      const request = { subtype: 'initialize' };
      proc.writeLine(JSON.stringify({ type: 'control_request', request_id: modelsRequestId, request }));
      // Without `await`, `finally` would stop the process before the list was read.
      return await readModels(proc, Date.now() + timeoutMs);
    } finally {
      await proc.stop();
    }
  });
}

async function readModels({ stdout }: CliProcess, until: number): Promise<ClaudeModel[]> {
  for (;;) {
    // The deadline is fixed once and each wait gets what is left of it, so a stream of other lines
    // cannot prolong it.
    const line = await stdout.next(undefined, until - Date.now());
    if (line === null) throw new WrapperError('claude wrapper: claude gave no model list');
    const record = parseRecord(line);
    const answer = recordOf(record?.response);
    // Other records, and responses to another request, are passed over.
    if (record?.type !== 'control_response' || answer.request_id !== modelsRequestId) continue;
    if (answer.subtype !== 'success') {
      throw new WrapperError('claude wrapper: the model list request failed');
    }
    const models = claudeModelsIn(recordOf(answer.response).models);
    // A list with no usable entry is a failure, so callers never get an empty one.
    if (models.length === 0) throw new WrapperError('claude wrapper: claude gave no models');
    return models;
  }
}

/** The sound entries of a list. */
export const claudeModelsIn = (list: unknown): ClaudeModel[] =>
  (Array.isArray(list) ? list : [])
    .map(recordOf)
    .map(({ value, displayName, description }) => ({
      value: textOf(value),
      displayName: textOf(displayName),
      description: textOf(description),
    }))
    .filter(({ value }) => value !== '');

/** Without the older versions of a family: "Alpha 4" goes when there is an "Alpha 4.1". */
export function newestClaudeModels<T extends { displayName: string }>(models: readonly T[]): T[] {
  // "Alpha 4.1" gives the family "Alpha" and the version "4.1". "Alpha Pro 4" does not match,
  // since a family has no spaces.
  const familyOf = ({ displayName }: T) => /^(\S+) (\d+(?:\.\d+)*)$/.exec(displayName);
  const newest = new Map<string, string>();
  for (const model of models) {
    const [, family, version] = familyOf(model) ?? [];
    if (family && version && compareVersions(version, newest.get(family) ?? '0') >= 0) {
      newest.set(family, version);
    }
  }
  return models.filter(model => {
    const [, family, version] = familyOf(model) ?? [];
    // Names that do not match stay, and so do several entries of the same newest version, all in
    // their old order. The first loop has set a version for every family met here, which is why
    // the `!` holds.
    return !family || compareVersions(version!, newest.get(family)!) === 0;
  });
}
