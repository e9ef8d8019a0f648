/** Tells the program that has started this one to start it again. */
export const restartMessage = 'restart';

/** Whoever has started the application and listens keeps what it works with, and starts it again. False without one. */
export function starterRestarts(): boolean {
  if (!process.connected) return false;
  process.send?.(restartMessage);
  return true;
}
