import type { Lessons } from './lessons.ts';

/** A server that is started anew may take these, and would never be asked again. */
const passing = new Set(['noImages', 'mostImages', 'mostBase64', 'mostTools']);
const passingMs = 10 * 60_000;

/** What the services at each place have refused: most of it holds for as long as the engine lives. */
const learnt = new Map<string, Map<string, { value: unknown; until: number }>>();

export function lessonsOf(place: string): Lessons {
  const known = [...(learnt.get(place) ?? [])].filter(([, { until }]) => Date.now() < until);
  return Object.fromEntries(known.map(([name, { value }]) => [name, value]));
}

export function learn(place: string, lessons: Lessons): void {
  const known = learnt.get(place) ?? new Map();
  for (const [name, value] of Object.entries(lessons)) {
    known.set(name, { value, until: passing.has(name) ? Date.now() + passingMs : Number.POSITIVE_INFINITY });
  }
  learnt.set(place, known);
}
