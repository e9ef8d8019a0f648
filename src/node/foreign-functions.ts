import { createRequire } from 'node:module';

const load = createRequire(__filename);

type ForeignFunctions = typeof import('koffi');

/** Functions of the operating system's libraries, bound on first use and then kept. */
export function bindOnce<T>(bind: (koffi: ForeignFunctions) => T): () => T {
  let bound: T | null = null;
  return () => {
    bound ??= bind(load('koffi') as ForeignFunctions);
    return bound;
  };
}
