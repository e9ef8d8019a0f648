import { isRecord, type PlainRecord } from '../../../shared/checks.ts';
import { contextWindowOf, visionOf } from '../../../shared/listed-model.ts';
import type { ProbedModel } from '../../../shared/messages/views.ts';

/** How a server is asked which models it has. */
export type ModelList = {
  path: string;
  keyHeaders: (key: string | null) => { [name: string]: string };
  models: (list: PlainRecord) => ProbedModel[];
  /** Asks for as many models at once as there may be. */
  query?: { [name: string]: string };
};

export function bearer(key: string | null): { [name: string]: string } {
  return key ? { authorization: `Bearer ${key}` } : {};
}

/** The records of a list, whatever else stands in it. */
export function recordsOf(value: unknown): PlainRecord[] {
  return Array.isArray(value) ? value.filter(isRecord) : [];
}

export function isCount(value: unknown): value is number {
  return typeof value === 'number' && Number.isFinite(value) && value > 0;
}

export const isName = (value: unknown): value is string => typeof value === 'string' && value !== '';

/** The list that most services give. */
export function dataModels({ data }: PlainRecord): ProbedModel[] {
  return recordsOf(data).flatMap(model =>
    isName(model.id)
      ? [{ id: model.id, contextWindow: contextWindowOf(model), vision: visionOf(model) }]
      : [],
  );
}
