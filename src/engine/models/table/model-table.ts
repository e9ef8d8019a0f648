import {
  McpConfigError,
  readSettingsFile,
  settingsInForce,
  settingsUnreadableText,
  writeSettingsRecord,
} from '../../../node/settings/files.ts';
import { isRecord, type PlainRecord } from '../../../shared/checks.ts';
import {
  isAtAddress,
  type ModelRow,
  modelBaseUrl,
  modelProtocol,
  normalizeBaseUrl,
  parseModelRow,
  serializeModelRow,
} from './model-row.ts';

/** The rows that can be used, and what is wrong with the others. Never fails. */
export function listModelRows(file: string): { rows: ModelRow[]; problems: string[] } {
  const problems: string[] = [];
  const rows = new Map<string, ModelRow>();
  for (const item of itemsOf(file, problems)) {
    try {
      const row = parseModelRow(item);
      if (rows.has(row.id)) problems.push(`model ${row.id}: listed twice, the first is used`);
      else rows.set(row.id, row);
    } catch (error) {
      problems.push((error as Error).message);
    }
  }
  return { rows: [...rows.values()], problems };
}

function itemsOf(file: string, problems: string[]): unknown[] {
  try {
    return readModelList(file, settingsInForce(file) ?? {}).list;
  } catch (error) {
    const isUnreadable = error instanceof McpConfigError;
    problems.push(isUnreadable ? settingsUnreadableText(file) : (error as Error).message);
    return [];
  }
}

/** The whole settings file, and a copy of its `models`. */
function readModelList(file: string, all = readSettingsFile(file)): { all: PlainRecord; list: unknown[] } {
  const list = all.models ?? [];
  if (!Array.isArray(list)) throw new Error('settings.json: "models" must be a list');
  return { all, list: [...list] };
}

function writeModelList(file: string, all: PlainRecord, list: unknown[]): void {
  writeSettingsRecord(file, { ...all, models: list });
}

const hasId = (id: string) => (item: unknown) => isRecord(item) && item.id === id;

/** Adds the row, or lays it over the one with its id: members it does not set stay, unknown ones too. */
export function upsertModelRow(file: string, row: ModelRow): void {
  edit(file, row, before => ({ ...before, ...serializeModelRow(row) }));
}

/** Adds the row, or puts it in the place of the one with its id: nothing of the old one stays. */
export function replaceModelRow(file: string, row: ModelRow): void {
  edit(file, row, () => serializeModelRow(row));
}

function edit(file: string, row: ModelRow, change: (before: PlainRecord) => PlainRecord): void {
  const { all, list } = readModelList(file);
  const index = list.findIndex(hasId(row.id));
  if (index < 0) list.push(serializeModelRow(row));
  else list[index] = change(list[index] as PlainRecord);
  writeModelList(file, all, list);
}

export function deleteModelRow(file: string, id: string): void {
  const { all, list } = readModelList(file);
  const isWanted = hasId(id);
  const kept = list.filter(item => !isWanted(item));
  if (kept.length < list.length) writeModelList(file, all, kept);
}

/** Every row at the address gets its key from `name`, or loses its variable for null. */
export function setRowsEnvKey(file: string, address: string, name: string | null): void {
  const { all, list } = readModelList(file);
  const changed = list.map(item => {
    if (!isRecord(item) || !isAt(item, address)) return item;
    const { env_key: _, ...rest } = item;
    return name === null ? rest : { ...item, env_key: name };
  });
  writeModelList(file, all, changed);
}

function isAt(item: PlainRecord, address: string): boolean {
  try {
    return isAtAddress(parseModelRow(item), address);
  } catch {
    return false;
  }
}

export type RowGroup = { baseUrl: string; protocol: ReturnType<typeof modelProtocol>; rows: ModelRow[] };

/** Rows that are spoken to in the same way at the same address, groups in the order of their first row. */
export function groupRowsByAddress(rows: ModelRow[]): RowGroup[] {
  const groups = new Map<string, RowGroup>();
  for (const row of rows) {
    const baseUrl = modelBaseUrl(row);
    const protocol = modelProtocol(row);
    const name = `${protocol} ${normalizeBaseUrl(baseUrl)}`;
    const group = groups.get(name) ?? { baseUrl, protocol, rows: [] };
    group.rows.push(row);
    groups.set(name, group);
  }
  return [...groups.values()];
}
