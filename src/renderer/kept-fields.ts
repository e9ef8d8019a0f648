import { isRecord } from '../shared/checks.ts';
import type { PageFacts } from './facts.ts';
import { LastingText } from './lasting-text.ts';

/** Whatever holds a text that somebody writes. */
export type Field = { value: string };

const saveMs = 2_000;

/**
 * What is half written in dialogs, by their session and name: it is there again at the next opening, also in the next
 * window. What was sent meanwhile is no longer in the fields.
 */
export class KeptFields {
  private readonly places = new Map<string, Field[]>();
  private readonly toForget = new Set<string>();
  private readonly lasting = new LastingText('oru.kept-fields');

  constructor({ sessions }: PageFacts) {
    void this.load();
    sessions.follow(list => {
      if (list) this.listed(list.map(({ id }) => id));
    });
    window.addEventListener('pagehide', () => this.save());
    window.setInterval(() => this.save(false), saveMs);
  }

  private async load(): Promise<void> {
    const { text } = await this.lasting.read();
    for (const [place, texts] of Object.entries(readStored(text))) {
      // A dialog may be open already.
      const open = this.places.get(place);
      this.places.set(
        place,
        texts.map(value => ({ value })),
      );
      if (open) this.keep(...(place.split(' ') as [string, string]), open);
    }
  }

  /** Puts into new fields what stood in those before. */
  keep(sessionId: string, name: string, fields: Field[]): void {
    const place = `${sessionId} ${name}`;
    for (const [at, { value }] of (this.places.get(place) ?? []).entries())
      if (fields[at]) fields[at].value = value;
    this.places.set(place, fields);
  }

  forget(sessionId: string, name: string): void {
    this.places.delete(`${sessionId} ${name}`);
  }

  /** Another session takes over from the one it was written in. */
  move(from: string, to: string): void {
    for (const [place, fields] of [...this.places]) {
      const [sessionId, name] = place.split(' ');
      if (sessionId !== from || from === to) continue;
      this.places.delete(place);
      this.places.set(`${to} ${name}`, fields);
    }
  }

  /** The user does not want the session any more. It may turn out that it stays. */
  deleted(sessionId: string): void {
    this.toForget.add(sessionId);
  }

  private listed(sessionIds: readonly string[]): void {
    const isGone = (id: string) => this.toForget.has(id) && !sessionIds.includes(id);
    for (const place of [...this.places.keys()]) if (isGone(place.split(' ')[0]!)) this.places.delete(place);
  }

  save(leaving = true): void {
    const written = [...this.places]
      .map(([place, fields]) => [place, fields.map(({ value }) => value)] as const)
      .filter(([, texts]) => texts.some(text => text.trim()));
    const text = written.length > 0 ? JSON.stringify(Object.fromEntries(written)) : '';
    this.lasting.write(text, leaving);
  }
}

function readStored(text: string): { [place: string]: string[] } {
  try {
    const stored: unknown = JSON.parse(text || '{}');
    return Object.fromEntries(
      Object.entries(isRecord(stored) ? stored : {}).flatMap(([place, texts]) =>
        Array.isArray(texts) && texts.every(value => typeof value === 'string') ? [[place, texts]] : [],
      ),
    );
  } catch {
    return {};
  }
}
