/*
 * Picks a logger by the type of each output and writes a short summary; types without a logger
 * pass silently. It logs counts and flags rather than whole records.
 */
import { isRecord, type PlainRecord } from '../../shared/checks.ts';
import type { PageOutput, PageOutputType } from '../../shared/messages/engine-outputs.ts';
import type { LaunchMark } from '../launch-marks.ts';
import type { Log } from '../log.ts';

type OutputLoggers = { [K in PageOutputType]?: (output: PageOutput<K>) => void };

/** Writes down the few outputs on their way to the page that tell what the engine is doing. */
export function outputLog(log: Log, mark: (name: LaunchMark) => void): (output: PageOutput) => void {
  const loggers: OutputLoggers = {
    'dispatch.state': ({ state }) => {
      // `session` and `problem` are logged just as present or not, their contents left out.
      const { configured, signedIn, session, link, unread, problem } = state as PlainRecord;
      log('dispatch', {
        configured,
        signedIn,
        session: isSet(session),
        link,
        unread,
        problem: isSet(problem),
      });
    },
    'sessions.rows': ({ sessions }) => log('sessions', sessions.length),
    'session.view': ({ view, error }) =>
      log('session view', { items: view?.items?.length ?? null, error: error !== null }),
    'mcp.view': ({ state }) => {
      const servers = (state.servers as unknown[]).filter(isRecord);
      // A connected server 'voice' with two tools becomes 'voice:connected:2'; a tool list that is
      // no array counts as 0.
      const rows = servers.map(({ name, state, tools }) =>
        [name, state, Array.isArray(tools) ? tools.length : 0].join(':'),
      );
      log('mcp', { configError: isSet(state.configError), servers: rows });
      // Called for every view with a connected server, so `mark` may get the same name repeatedly.
      if (servers.some(server => server.state === 'connected')) mark('mcp');
    },
  };
  // The cast is needed because TypeScript cannot tie the looked-up logger to this output's type.
  return output => (loggers[output.type] as ((output: PageOutput) => void) | undefined)?.(output);
}

function isSet(value: unknown): boolean {
  return value !== null && value !== undefined;
}
