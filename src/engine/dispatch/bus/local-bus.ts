import type { McpTransport } from '../../mcp/transport/transport.ts';
import { type BusServerDeps, LocalBusServer } from './bus-server.ts';
import { LocalBusMcpServer } from './local-mcp.ts';
import { type Caller, LocalDispatchTools } from './local-tools.ts';
import { busRunDir } from './registrations.ts';

export type LocalBus = {
  bus: LocalBusServer;
  tools: LocalDispatchTools;
  /** The tools for models that have no service. */
  mcpServer: (caller: () => Caller | null) => McpTransport;
};

/** The door to this computer's other sessions; null where it cannot be opened. */
export async function startLocalBus(
  home: string,
  own: Pick<BusServerDeps, 'onWake' | 'onChange' | 'inboxes'>,
): Promise<LocalBus | null> {
  const folder = busRunDir(home);
  const tools: LocalDispatchTools = new LocalDispatchTools(folder, () => bus);
  const bus = new LocalBusServer({
    folder,
    keysOf: device => tools.keysOf(device),
    onRead: (id, readBy) => tools.noteRead(id, readBy),
    ...own,
  });
  try {
    await bus.start();
  } catch {
    return null;
  }
  return { bus, tools, mcpServer: caller => new LocalBusMcpServer(tools, caller) };
}
