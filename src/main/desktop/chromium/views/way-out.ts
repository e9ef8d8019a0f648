import { once } from 'node:events';
import { type AddressInfo, connect, createServer, type Socket } from 'node:net';

export type WayOut = { proxy: { server: string; bypass: string }; close(): void };

/**
 * The only way from a page to other machines, as a proxy (SOCKS 5). The web engine tells us of most that a page asks
 * for, but not where it is sent on to, and not what its workers and sockets do.
 */
export async function openWayOut(mayReach: (address: string) => boolean): Promise<WayOut> {
  const open = new Set<Socket>();
  const server = createServer(socket => {
    open.add(socket);
    socket.on('close', () => open.delete(socket));
    socket.on('error', () => socket.destroy());
    serve(socket, mayReach).catch(() => socket.destroy());
  });
  server.listen(0, '127.0.0.1');
  // Nobody waits for it when the application ends.
  server.unref();
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  return {
    proxy: { server: `socks5://127.0.0.1:${port}`, bypass: 'localhost,*.localhost,127.0.0.1,[::1]' },
    close() {
      server.close();
      for (const socket of open) socket.destroy();
    },
  };
}

const byName = 3;
const answers = { connected: 0, refused: 2, unreachable: 4 };

async function serve(socket: Socket, mayReach: (address: string) => boolean): Promise<void> {
  const answer = (code: number) => socket.write(Buffer.from([5, code, 0, 1, 0, 0, 0, 0, 0, 0]));
  const [, methods = 0] = await take(socket, 2);
  await take(socket, methods);
  socket.write(Buffer.from([5, 0]));
  // Chromium names addresses, too.
  const [, , , kind, length = 0] = await take(socket, 5);
  if (kind !== byName) throw new Error('not the way Chromium asks');
  const host = (await take(socket, length)).toString('latin1');
  const port = (await take(socket, 2)).readUInt16BE();
  if (!mayReach(`https://${host.includes(':') ? `[${host}]` : host}:${port}/`)) {
    answer(answers.refused);
    socket.end();
    return;
  }
  const other = connect({ host, port });
  socket.on('close', () => other.destroy());
  try {
    await once(other, 'connect');
  } catch {
    answer(answers.unreachable);
    socket.end();
    return;
  }
  other.on('error', () => other.destroy());
  other.on('close', () => socket.destroy());
  answer(answers.connected);
  socket.pipe(other).pipe(socket);
}

/** So many bytes, once they are there. */
async function take(socket: Socket, size: number): Promise<Buffer> {
  for (;;) {
    const bytes: Buffer | null = socket.read(size);
    if (bytes) return bytes;
    await once(socket, 'readable');
  }
}
