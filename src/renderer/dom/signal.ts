/** A fact that several rooms follow. */
export type Signal<T> = {
  readonly value: T;
  /** A value with the same content as the one before tells nobody. */
  set(value: T): void;
  /** Tells the fact at once and whenever it changes, until the returned function is called. */
  follow(listener: (value: T) => void): () => void;
};

export function signal<T>(first: T, same: (a: T, b: T) => boolean = Object.is): Signal<T> {
  const listeners = new Set<(value: T) => void>();
  let value = first;
  return {
    get value() {
      return value;
    },
    set(next) {
      if (same(value, next)) return;
      value = next;
      // A listener may set the fact again: nobody is told the older value after the newer one.
      for (const listener of listeners) listener(value);
    },
    follow(listener) {
      listeners.add(listener);
      listener(value);
      return () => listeners.delete(listener);
    },
  };
}

/** For small plain records that are made anew each time. */
export const sameContent = (a: unknown, b: unknown): boolean => JSON.stringify(a) === JSON.stringify(b);
