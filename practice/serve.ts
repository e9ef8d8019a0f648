import type { IncomingMessage, Server } from 'node:http';
import type { AddressInfo } from 'node:net';

export type Served = { port: number; close(): Promise<void> };

/** Listens on this machine only; port 0 is any free one. `close` ends open connections too. */
export async function serve(server: Server, port = 0): Promise<Served> {
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject);
    server.listen(port, '127.0.0.1', resolve);
  });
  return {
    port: (server.address() as AddressInfo).port,
    close: () =>
      new Promise(resolve => {
        server.close(() => resolve());
        server.closeAllConnections();
      }),
  };
}

/** On the port it had before, so that those who know it find it again; on another one only when that is taken. */
export async function serveAgain(make: () => Server, port: number): Promise<Served> {
  try {
    return await serve(make(), port);
  } catch (error) {
    if (port === 0) throw error;
    return serve(make());
  }
}

export async function readBody(request: IncomingMessage): Promise<string> {
  const chunks: Buffer[] = [];
  for await (const chunk of request) chunks.push(chunk);
  return Buffer.concat(chunks).toString('utf8');
}
