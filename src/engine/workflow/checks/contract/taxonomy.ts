/*
 * Turns the lists of a parsed taxonomy object into lookup tables and id sets. The constructor
 * checks nothing; each call reads the raw object anew and ends at the first fault it meets.
 * Callers tell a fault code from a result by testing for a string.
 */
import { JsonObject, type JsonValue } from '../json/value.ts';

export type ActiveIssueTypes = {
  byId: ReadonlyMap<string, JsonObject>;
  prefixToType: ReadonlyMap<string, string>;
};

const isFilledText = (value: JsonValue): value is string => typeof value === 'string' && value !== '';

/** The pack's classification. Its methods give the code of what is wrong in place of an answer. */
export class IssueTaxonomy {
  readonly raw: JsonObject;

  constructor(raw: JsonObject) {
    this.raw = raw;
  }

  version(): JsonValue {
    return this.raw.value('taxonomy_version');
  }

  activeIssueTypes(): string | ActiveIssueTypes {
    // A list that is missing or no array becomes empty here and so ends in the same code as an
    // empty one.
    const entries = this.values('issue_types') ?? [];
    const isObject = (entry: JsonValue): entry is JsonObject => entry instanceof JsonObject;
    if (entries.length === 0 || !entries.every(isObject)) return 'invalid_taxonomy:issue_types';
    const active = entries.filter(entry => entry.value('status') === 'active');
    if (active.length === 0) return 'active_issue_types_required';

    const byId = new Map<string, JsonObject>();
    for (const entry of active) {
      const id = entry.value('id');
      if (typeof id !== 'string') return 'invalid_taxonomy:issue_types';
      byId.set(id, entry);
    }
    // The map keeps one entry per id, so active ids a, b, a leave size 2 against length 3. Entries
    // that are not active were filtered out before and may repeat an id.
    if (byId.size < active.length) return 'duplicate_registry_id:issue_types';

    const prefixToType = new Map<string, string>();
    for (const [id, entry] of byId) {
      const prefix = entry.value('title_prefix');
      if (!isFilledText(prefix)) return `invalid_title_prefix:${id}`;
      if (prefixToType.has(prefix)) return `duplicate_title_prefix:${prefix}`;
      prefixToType.set(prefix, id);
    }
    return { byId, prefixToType };
  }

  /** The ids of a list's entries, in their order. */
  ids(list: string): string | ReadonlySet<string> {
    const ids = new Set<string>();
    // Unlike activeIssueTypes, a missing list is no fault here: it gives an empty set.
    for (const entry of this.values(list) ?? []) {
      const id = entry instanceof JsonObject ? entry.value('id') : null;
      if (!isFilledText(id)) return `invalid_registry_id:${list}`;
      if (ids.has(id)) return `duplicate_registry_id:${list}`;
      ids.add(id);
    }
    return ids;
  }

  values(list: string): JsonValue[] | null {
    const values = this.raw.value(list);
    return Array.isArray(values) ? values : null;
  }
}
