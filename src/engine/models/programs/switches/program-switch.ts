import { setConfigKey } from '../../../../node/settings/edits.ts';
import { settingsInForce } from '../../../../node/settings/files.ts';
import { messageOf } from '../../../../shared/errors.ts';
import { recordOf } from '../../../../shared/loose-json.ts';
import { savingProblem } from '../../../settings/saving.ts';
import { WrapperError } from '../../errors.ts';
import type { ListedModel } from '../../table/listed-models.ts';
import type { Known } from '../process/cli-files.ts';
import { exitingText } from '../sessions/session-lives.ts';

/** Whether a program can be used; `problem` says why not. */
export type ProgramState = { path: string | null; problem: string | null };

/** What a switch needs to know of its program. */
export type SwitchedProgram<S extends ProgramState> = {
  /** Its key under `wrappers` in the user's settings. */
  name: string;
  title: string;
  empty: S;
  /** What the user reads once it is on. */
  onNotice: string;
  /** What is known from before, to be offered until the program was looked at. */
  known(): Known<S> | null;
  /** `fresh` asks for its models anew. A program that is being switched on has to be signed in, too. */
  check(options: { fresh: boolean; switching: boolean }): Promise<{ state: S; notice: string | null }>;
  /** Whoever starts the program waits for `ready`. */
  models(state: S, ready: () => Promise<void>): ListedModel[];
};

export type SwitchPlace = {
  userFile: () => string;
  /** The account lets the user have programs of his own. */
  personal: () => boolean;
  tell: (error: string | null, notice: string | null) => void;
  /** The models tab, if it was ever open, shows how things are. */
  redraw: () => void;
  /** Other models can be chosen than before. */
  changed: () => void;
  endPrograms: () => void;
};

/** One coding program as the user's model: found, checked, switched on and off. */
export class ProgramSwitch<S extends ProgramState> {
  state: S;
  loading = false;
  private loaded = false;
  /** The look that tells whether an updated program can still be used. */
  private confirming: Promise<unknown> | null = null;
  /** Rises when the program is given up: what a look then finds is of no use any more. */
  private given = 0;
  private readonly program: SwitchedProgram<S>;
  private readonly place: SwitchPlace;

  constructor(program: SwitchedProgram<S>, place: SwitchPlace) {
    this.program = program;
    this.place = place;
    this.state = program.empty;
  }

  get on(): boolean {
    try {
      const { wrappers } = settingsInForce(this.place.userFile()) ?? {};
      return recordOf(wrappers)[this.program.name] === true;
    } catch {
      return false;
    }
  }

  /** What can be chosen while it is on and works. */
  get models(): ListedModel[] {
    const { path, problem } = this.state;
    return path !== null && problem === null && this.on ? this.program.models(this.state, this.ready) : [];
  }

  /** Settles when the program was looked at, and fails when it cannot be used, or no longer. */
  private readonly ready = async (): Promise<void> => {
    await this.confirming;
    const { path, problem } = this.state;
    if (path === null || problem !== null) throw new WrapperError(problem ?? exitingText);
  };

  async set(on: boolean): Promise<void> {
    const { tell, personal, changed } = this.place;
    if (on && !personal()) {
      return tell(`개인 계정으로 로그인해야 ${this.program.title} CLI 래퍼를 켤 수 있습니다`, null);
    }
    if (on && this.loading) return;
    if (on) {
      const seen = await this.look({ fresh: true, switching: true });
      if (!seen || this.state.problem !== null) return tell(null, seen?.notice ?? null);
    }
    const problem = this.write(on || null);
    if (problem !== null) return tell(problem, null);
    if (!on) this.forget();
    tell(null, on ? this.program.onNotice : null);
    changed();
  }

  /** Looks again, while it is on. */
  async refresh(fresh: boolean): Promise<void> {
    if (!this.place.personal() || !this.on || this.loading) return;
    const known = this.loaded ? null : this.program.known();
    if (known) this.state = known.state;
    const looked = this.look({ fresh, switching: false });
    this.confirming = known?.isSame === false ? looked : null;
    await looked;
    this.confirming = null;
    this.place.redraw();
    this.place.changed();
  }

  /** The account has changed, or was told again. */
  async accountChanged(): Promise<void> {
    if (!this.place.personal()) this.forget();
    else if (!this.loaded) await this.refresh(false);
  }

  private forget(): void {
    this.given += 1;
    this.place.endPrograms();
    this.state = this.program.empty;
    this.loaded = false;
  }

  /** Null when it was switched off, or the account changed, before the look was over. */
  private async look(options: {
    fresh: boolean;
    switching: boolean;
  }): Promise<{ notice: string | null } | null> {
    const { program, place, given } = this;
    this.loading = true;
    place.redraw();
    const found = await program.check(options).catch((error: unknown) => {
      const problem = `${program.title} CLI를 확인하지 못했습니다 (${program.name} wrapper: ${messageOf(error)})`;
      return { state: { ...program.empty, problem }, notice: null };
    });
    this.loading = false;
    if (given !== this.given) return null;
    this.loaded = true;
    this.state = found.state;
    return found;
  }

  private write(value: true | null): string | null {
    const { place, program } = this;
    return savingProblem(() => setConfigKey(place.userFile(), ['wrappers', program.name], value));
  }
}
