/*
 * Sets up a `ProgramSwitch` for a wrapped program that runs the models of an Ollama server, and
 * turns its state into model rows and a view for the tab. The server is asked for anew at each
 * look, and its address and row are then kept in the state beside the path and the models. Rows
 * are built from that state, so a program goes on with the server it was last looked at with, even
 * after the table has changed.
 */
import { join } from 'node:path';
import type { WrapperView } from '../../../../shared/messages/views.ts';
import type { ListedModel } from '../../table/listed-models.ts';
import type { OllamaServer } from '../ollama-server.ts';
import {
  type CliWrapper,
  emptyWrapperState,
  knownWrapperState,
  loadWrapperState,
  type WrapperState,
  wrapperOnNotice,
} from '../wrappers.ts';
import { ProgramSwitch, type SwitchPlace } from './program-switch.ts';

export type WrapperSwitchDeps = SwitchPlace & {
  dataDir: string;
  env: NodeJS.ProcessEnv;
  fetcher: typeof fetch;
  server: () => OllamaServer;
  keyOf: (rowId: string | null) => Promise<string | null>;
};

export type WrapperSwitch = ProgramSwitch<WrapperState>;

export function wrapperSwitch(wrapper: CliWrapper, deps: WrapperSwitchDeps): WrapperSwitch {
  const { dataDir, env, fetcher, server, keyOf } = deps;
  // One file for each wrapper, such as `codex-wrapper.json`, so that they do not overwrite what is
  // known of one another.
  const cacheFile = join(dataDir, `${wrapper.name}-wrapper.json`);
  return new ProgramSwitch<WrapperState>(
    {
      name: wrapper.name,
      title: wrapper.title,
      empty: emptyWrapperState,
      onNotice: wrapperOnNotice(wrapper),
      known: () => knownWrapperState(wrapper, { env, cacheFile, server: server() }),
      async check({ fresh }) {
        // Read once, so that the address, the row and the key asked for by that row belong
        // together even if the table changes during the look.
        const { base, rowId } = server();
        const { state } = await loadWrapperState(wrapper, {
          env,
          cacheFile,
          server: { base, rowId, key: () => keyOf(rowId) },
          fetch: fetcher,
          fresh,
        });
        // `switching` plays no part here: unlike claude, these programs are not checked for a
        // sign-in, so there is no notice to give.
        return { state, notice: null };
      },
      models: (state, ready) => wrapperRows(wrapper, state, ready),
    },
    deps,
  );
}

const wrapperRows = (
  { name, prefix }: CliWrapper,
  { path, base, rowId, models }: WrapperState,
  ready: () => Promise<void>,
): ListedModel[] =>
  [...new Set(models)].map(model => ({
    id: prefix + model,
    row: null,
    baseUrl: '',
    protocol: 'ollama',
    vision: false,
    wrapper: { name, path: path!, model, base: base!, rowId, ready },
  }));

/**
 * The rows come from `program.models`, so they are empty while the program is off or has a
 * problem, though its path and problem are still shown.
 */
export function wrapperView(wrapper: CliWrapper, program: WrapperSwitch, server: OllamaServer): WrapperView {
  const { name, title, account, cli } = wrapper;
  const { path, problem, base } = program.state;
  const { on, loading, models } = program;
  return {
    ...{ name, title, account, cli, on, loading, path, problem },
    // Another row of the table may be the first by now: that counts from the next look on.
    server: base ?? server.base,
    rows: models.map(({ id }) => id),
  };
}
