import { lstat, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { messageOf } from '../../../../shared/errors.ts';
import { parseStrictJson } from '../json/parse.ts';
import { JsonObject } from '../json/value.ts';
import type { CheckFinding } from '../results.ts';
import { type BootstrapInputs, bindingPath, checkSeals, lockPath } from './seals.ts';

export type GateState =
  'uninitialized-target' | 'bootstrap-required' | 'partial' | 'invalid' | 'bootstrap-complete';

export type BootstrapGateReport = {
  state: GateState;
  /** Whether the seals are there, whatever they are. */
  binding: boolean;
  lock: boolean;
  project_initialization: boolean;
  /** Of any binding that names one, also of one that does not pass. */
  project_id?: string;
  findings: CheckFinding[];
};

type Seal = { present: false } | { present: true; bytes: Uint8Array } | { present: true; problem: string };

/** A seal holds a few thousand bytes; whatever is much larger is none, and reading it would hold everybody up. */
const largestSeal = 4 * 1024 * 1024;

/**
 * How far a repository has come on the way to a sealed workflow project. What it finds in the folder never makes
 * it fail. The inputs are asked for only when both seals can be read.
 */
export const bootstrapGate = async (
  folder: string,
  inputs: () => BootstrapInputs,
): Promise<BootstrapGateReport> => {
  const initialization = await entryAt(join(folder, 'PROJECT-INITIALIZATION.md'));
  const binding = await readSeal(folder, bindingPath);
  const lock = await readSeal(folder, lockPath);
  const projectId = 'bytes' in binding ? projectIdOf(binding.bytes) : null;
  return {
    ...judge(binding, lock, initialization !== null, inputs),
    binding: binding.present,
    lock: lock.present,
    project_initialization: initialization !== null,
    ...(projectId !== null && { project_id: projectId }),
  };
};

const judge = (
  binding: Seal,
  lock: Seal,
  canInitialize: boolean,
  inputs: () => BootstrapInputs,
): Pick<BootstrapGateReport, 'state' | 'findings'> => {
  if (!binding.present && !lock.present) {
    return { state: canInitialize ? 'uninitialized-target' : 'bootstrap-required', findings: [] };
  }
  if (!binding.present || !lock.present) {
    const path = binding.present ? lockPath : bindingPath;
    const message = '하나만 있다(partial bootstrap은 bootstrap-complete가 아니다)';
    return { state: 'partial', findings: [{ code: 'missing', path, message }] };
  }
  if ('problem' in binding || 'problem' in lock) {
    const findings = [
      { path: bindingPath, seal: binding },
      { path: lockPath, seal: lock },
    ].flatMap(({ path, seal }) =>
      'problem' in seal ? [{ code: 'unreadable', path, message: seal.problem }] : [],
    );
    return { state: 'invalid', findings };
  }
  let findings: CheckFinding[];
  try {
    findings = checkSeals(inputs(), binding.bytes, lock.bytes);
  } catch (error) {
    const message = `bootstrap 입력을 읽지 못해 검증하지 못했다: ${messageOf(error)}`;
    findings = [{ code: 'inputs_unavailable', message }];
  }
  return { state: findings.length > 0 ? 'invalid' : 'bootstrap-complete', findings };
};

/** What lies at a path, without following a link; null when nothing does, "unknown" when it cannot be told. */
const entryAt = async (path: string) => {
  try {
    return await lstat(path);
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException;
    return code === 'ENOENT' || code === 'ENOTDIR' ? null : 'unknown';
  }
};

const readSeal = async (folder: string, path: string): Promise<Seal> => {
  const notPlain = { present: true, problem: '일반 파일이 아니다(심볼릭 링크·폴더 등)' } as const;
  const unread = { present: true, problem: '읽지 못했다' } as const;
  // Also when nothing lies behind a link: a seal written there would land elsewhere, and below a file nowhere.
  const parent = await entryAt(join(folder, '.agent-workflow'));
  if (parent !== null && parent !== 'unknown' && !parent.isDirectory()) return notPlain;

  const file = join(folder, path);
  const entry = await entryAt(file);
  if (entry === null) return { present: false };
  if (entry === 'unknown') return unread;
  if (!entry.isFile()) return notPlain;
  if (entry.size > largestSeal) return unread;
  try {
    return { present: true, bytes: await readFile(file) };
  } catch {
    return unread;
  }
};

const projectIdOf = (bytes: Uint8Array): string | null => {
  try {
    const binding = parseStrictJson(bytes);
    const id = binding instanceof JsonObject ? binding.value('project_id') : null;
    return typeof id === 'string' ? id : null;
  } catch {
    return null;
  }
};
