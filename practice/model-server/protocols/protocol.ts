import type { IncomingHttpHeaders } from 'node:http';
import type { PlainRecord } from '../../../src/shared/checks.ts';
import type { PracticeModel } from '../models.ts';
import type { Wire } from '../play.ts';
import type { Question, Refusal } from '../question.ts';

/** One of the services that the model server can pass for. */
export type Protocol = {
  /** Where model calls are posted. */
  calls: string[];
  /** The key a request brought, or null. */
  key(headers: IncomingHttpHeaders): string | null;
  keyNeeded: boolean;
  /** What a request for models gets, `loaded` being those called before; undefined for an unknown path. */
  models(
    route: string,
    body: PlainRecord,
    models: PracticeModel[],
    loaded: Map<string, PracticeModel>,
  ): unknown;
  /** Reads a model call and checks it; throws a `Refusal`. */
  read(body: PlainRecord, models: PracticeModel[], headers: IncomingHttpHeaders): Question;
  tooLong(tokens: number, window: number): Refusal;
  wire(question: Question, body: PlainRecord, tokens: number): Wire;
  error(refusal: Refusal): unknown;
};

export const bearer = ({ authorization }: IncomingHttpHeaders): string | null =>
  /^Bearer (.+)$/i.exec(authorization ?? '')?.[1] ?? null;
