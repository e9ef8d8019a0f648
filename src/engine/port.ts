/** The engine's only channel: structured records to and from the program that started it. */
export type EnginePort = {
  post(record: unknown): void;
  listen(listener: (record: unknown) => void): void;
};

type ElectronParentPort = {
  postMessage(record: unknown): void;
  on(event: 'message', listener: (event: { data: unknown }) => void): void;
};

/** A utility process of Electron has a parent port; a forked Node program has `process.send`. */
export function enginePort(): EnginePort {
  const parentPort = (process as { parentPort?: ElectronParentPort }).parentPort;
  if (parentPort) {
    return {
      post: record => parentPort.postMessage(record),
      listen: listener => parentPort.on('message', event => listener(event.data)),
    };
  }
  if (!process.send) throw new Error('The engine is started by the application, not by hand.');
  // Nothing can reach an engine whose host is gone.
  process.on('disconnect', () => process.exit(0));
  return {
    post: record => {
      if (process.connected) process.send?.(record);
    },
    listen: listener => process.on('message', listener),
  };
}
