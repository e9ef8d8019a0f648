/*
 * Sets up the claude command line program as a `ProgramSwitch`, and turns what that switch holds
 * into rows for the model table and a view for the models tab. The switch calls `check` for each
 * look, keeps the state it returns, and builds model rows from that state while the program is on
 * and free of problems. Sign-in is asked about when the user switches the program on, not on later
 * looks. The view goes through the same `models` getter, so its rows and the table's agree.
 */
import { join } from 'node:path';
import { messageOf } from '../../../../shared/errors.ts';
import type { ClaudeWrapperView } from '../../../../shared/messages/views.ts';
import type { ListedModel } from '../../table/listed-models.ts';
import { claudeAlias, claudeContextWindow, claudeModelId } from '../claude/identity.ts';
import { claudeLoggedIn, newestClaudeModels } from '../claude/models.ts';
import { type ClaudeProbe, knownClaudeCli, probeClaudeCli } from '../claude/probe.ts';
import { claudeWrapperTexts } from '../claude/texts.ts';
import { ProgramSwitch, type SwitchPlace } from './program-switch.ts';

export type ClaudeSwitchDeps = SwitchPlace & {
  dataDir: string;
  env: NodeJS.ProcessEnv;
  /** Has the page type the sign-in command into a shell; false where there is no way to. */
  typeLogin: (path: string) => boolean;
};

export type ClaudeSwitch = ProgramSwitch<ClaudeProbe>;

export function claudeSwitch(deps: ClaudeSwitchDeps): ClaudeSwitch {
  const { dataDir, env, typeLogin } = deps;
  const cacheFile = join(dataDir, 'claude-wrapper.json');
  return new ProgramSwitch<ClaudeProbe>(
    {
      name: 'claude',
      title: 'claude',
      empty: { path: null, models: [], problem: null },
      onNotice: claudeWrapperTexts.on,
      known: () => knownClaudeCli(env, cacheFile),
      async check({ fresh, switching }) {
        // Switching on comes with `fresh: true`, yet the probe gets `refresh: false` then; a
        // refresh the user asks for passes true.
        const state = await probeClaudeCli(env, cacheFile, { refresh: fresh && !switching });
        if (!switching || state.path === null) return { state, notice: null };
        // The path is kept, since the view needs it to offer the sign-in. A problem that is not
        // null makes `ProgramSwitch.set` stop before it saves the setting.
        const fails = (problem: string) => ({ ...state, models: [], problem });
        try {
          if (await claudeLoggedIn(state.path, env)) return { state, notice: null };
        } catch (error) {
          return { state: fails(messageOf(error)), notice: null };
        }
        const notice = typeLogin(state.path) ? claudeWrapperTexts.loginTyped : null;
        return { state: fails(claudeWrapperTexts.signedOut), notice };
      },
      models: claudeRows,
    },
    deps,
  );
}

/** The program's own choice first, then each of its models. */
function claudeRows({ path, models }: ClaudeProbe, ready: () => Promise<void>): ListedModel[] {
  // Keyed by id, so a repeated id replaces the earlier row but keeps its place: a listed model
  // with the default's id would stay first and bring its own label.
  const rows = new Map<string, ListedModel>();
  const add = (id: string, label: string | null, note: string | null) =>
    rows.set(id, {
      id,
      row: null,
      baseUrl: '',
      protocol: 'anthropic',
      contextWindow: claudeContextWindow,
      windowSource: 'claudeCli',
      vision: false,
      cli: { path: path!, alias: claudeAlias(id), label, note, ready },
    });
  add(claudeModelId('default'), null, null);
  for (const { value, displayName, description } of newestClaudeModels(models)) {
    // Empty texts become null, the same as for the default row, which has neither label nor note.
    add(claudeModelId(value), displayName || null, description || null);
  }
  return [...rows.values()];
}

export function claudeView(claude: ClaudeSwitch, canTypeLogin: boolean): ClaudeWrapperView {
  const { path, problem } = claude.state;
  return {
    on: claude.on,
    loading: claude.loading,
    path,
    problem,
    needsLogin: problem === claudeWrapperTexts.signedOut && path !== null && canTypeLogin,
    rows: claude.models.map(({ id, cli }) => ({ id, label: cli!.label, note: cli!.note })),
  };
}
