/*
 * Holds one switch for claude and one for each entry of `cliWrappers`, and joins them to the model
 * table, the models tab and the page's requests. The switches share one set of callbacks, which
 * read the catalog and the settings file when called, so they follow a change of either without
 * being rebuilt. Requests start work that nobody waits for here; its outcome reaches the page
 * through `tab.tell`, `tab.redraw` and `changed`. Started programs live in the common
 * `wrappedCliPool`, which both giving up a switch and closing shut down.
 */
import type { ModelsTabView } from '../../../../shared/messages/views.ts';
import { type PlatformKind, platformKind } from '../../../../shared/paths.ts';
import type { Answers } from '../../../answers.ts';
import type { EngineDeps } from '../../../deps.ts';
import type { ModelCatalog } from '../../catalog/model-catalog.ts';
import type { ListedModel } from '../../table/listed-models.ts';
import { modelBaseUrl, modelProtocol } from '../../table/model-row.ts';
import { listModelRows } from '../../table/model-table.ts';
import { claudeLoginCommand } from '../claude/identity.ts';
import { claudeWrapperTexts } from '../claude/texts.ts';
import { ollamaBase } from '../ollama-server.ts';
import { wrappedCliPool } from '../program-call.ts';
import { type CliWrapper, cliWrappers } from '../wrappers.ts';
import { type ClaudeSwitch, claudeSwitch, claudeView } from './claude-switch.ts';
import { type WrapperSwitch, wrapperSwitch, wrapperView } from './wrapper-switch.ts';

export type CodingProgramsDeps = Pick<EngineDeps, 'dataDir' | 'emit' | 'env' | 'platform'> & {
  models: () => ModelCatalog;
  /** The models tab: `selected` is what the page has selected in it. */
  tab: {
    select: (selected: string | null) => void;
    tell: (error: string | null, notice: string | null) => void;
    redraw: () => void;
  };
  changed: () => void;
};

/** The coding programs that the user has on this computer, as models among the others. */
export class CodingPrograms {
  private readonly deps: CodingProgramsDeps;
  private readonly env: NodeJS.ProcessEnv;
  private readonly claude: ClaudeSwitch;
  private readonly wrappers: { wrapper: CliWrapper; program: WrapperSwitch }[];

  constructor(deps: CodingProgramsDeps) {
    this.deps = deps;
    this.env = deps.env ?? process.env;
    const { dataDir, models, tab, changed } = deps;
    // The part of the dependencies that is the same for all switches. `models()` is called inside
    // the functions, not here, so that each use sees the present catalog.
    const place = {
      ...{ dataDir, changed },
      env: this.env,
      userFile: () => models().folders.userFile,
      personal: () => models().personal,
      tell: tab.tell,
      redraw: tab.redraw,
      // The shutdown is not told which program is given up: it concerns the pool that the switches
      // have in common. Nor is it waited for, so programs may still be ending when `forget`
      // returns.
      endPrograms: () => void wrappedCliPool.shutdown(),
    };
    this.claude = claudeSwitch({ ...place, typeLogin: path => this.typeLogin(path) });
    this.wrappers = cliWrappers.map(wrapper => ({
      wrapper,
      program: wrapperSwitch(wrapper, {
        ...place,
        fetcher: (input, init) => models().fetcher(input, init),
        // A function, because the table may change between looks: each call goes through the
        // getter and reads the rows again.
        server: () => this.server,
        keyOf: rowId => models().ollamaKey(rowId),
      }),
    }));
  }

  /** What can be chosen of them. */
  get listed(): ListedModel[] {
    // Claude's models come first, then those of the wrappers in the order of `cliWrappers`. A
    // program that is off, missing or in trouble adds an empty list.
    return [this.claude, ...this.wrappers.map(({ program }) => program)].flatMap(({ models }) => models);
  }

  get view(): Pick<ModelsTabView, 'claude' | 'wrappers'> {
    // Without a personal account the tab gets no programs at all, whatever the settings say about
    // them.
    if (!this.deps.models().personal) return { claude: null, wrappers: [] };
    return {
      claude: claudeView(this.claude, this.canType),
      wrappers: this.wrappers.map(({ wrapper, program }) => wrapperView(wrapper, program, this.server)),
    };
  }

  accountChanged(): void {
    for (const program of [this.claude, ...this.wrappers.map(each => each.program)]) {
      // Not awaited, so the looks at the programs run side by side and a slow one does not hold up
      // the next.
      void program.accountChanged();
    }
  }

  /** Settles when none of them is left. */
  close(): Promise<void> {
    return wrappedCliPool.shutdown();
  }

  /**
   * The selection is passed on before any work starts, because a look redraws the tab at once and
   * should find the new selection there. The functions read `this.claude` and `this.wrappers` when
   * called, which matters as the constructor fills those after this field is set.
   */
  readonly answers: Answers<`claude.${'set' | 'refresh'}` | `wrapper.${'set' | 'refresh'}`> = {
    'claude.set': ({ on, selected }) => {
      this.deps.tab.select(selected);
      void this.claude.set(on);
    },
    'claude.refresh': ({ login, selected }) => {
      this.deps.tab.select(selected);
      const { path } = this.claude.state;
      // A sign-in request does not look at the program again; that takes another refresh, without
      // `login`. With no path known, or where the command cannot be typed, nothing is told.
      if (!login) void this.claude.refresh(true);
      else if (path !== null && this.typeLogin(path)) {
        this.deps.tab.tell(null, claudeWrapperTexts.loginTyped);
      }
    },
    'wrapper.set': ({ name, on, selected }) => {
      this.deps.tab.select(selected);
      // A name that no wrapper has is ignored, apart from the selection.
      void this.named(name)?.set(on);
    },
    'wrapper.refresh': ({ name, selected }) => {
      this.deps.tab.select(selected);
      void this.named(name)?.refresh(true);
    },
  };

  private named(name: string): WrapperSwitch | undefined {
    return this.wrappers.find(({ wrapper }) => wrapper.name === name)?.program;
  }

  /** The server whose models the programs run. */
  private get server() {
    const rows = listModelRows(this.deps.models().folders.userFile).rows;
    // Rows of other protocols are left out, and the rest keep the order of the table. With no
    // OLLAMA_HOST set and two such rows, the first one's address is used; once that row is
    // removed, the second's.
    const served = rows.filter(row => modelProtocol(row) === 'ollama');
    return ollamaBase(
      this.env,
      served.map(row => ({ id: row.id, base: modelBaseUrl(row) })),
    );
  }

  /** The sign-in command is one of PowerShell. */
  private get canType(): boolean {
    const platform: PlatformKind = this.deps.platform ?? platformKind();
    return platform === 'win32';
  }

  /**
   * The result says whether the command was sent to the page, not whether the user has signed in.
   */
  private typeLogin(path: string): boolean {
    if (this.canType) this.deps.emit({ type: 'claude.login', command: claudeLoginCommand(path) });
    return this.canType;
  }
}
