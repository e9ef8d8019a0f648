import {
  comparablePath,
  isInside,
  type PlatformKind,
  platformKind,
  resolvePath,
} from '../../shared/paths.ts';
import { isHardLinkedFile, otherMachine, realPathThroughAncestor } from '../places/paths.ts';
import type { ToolInput } from '../tools/types.ts';
import { isRunBy } from './own-commands.ts';
import {
  closedSpellings,
  isDevicePath,
  isGitInternalsPath,
  isPlantName,
  isProgramPlace,
  isSettingsPath,
} from './rules/protected-names.ts';
import { placesOf } from './shell/path-places.ts';

/** What the permission checker knows of a session beside its rules. */
export type PermissionContext = {
  cwd: string;
  home: string;
  platform?: PlatformKind;
  /** Folders in which everything counts as a settings file. */
  protectedFolders?: string[];
  /** The folder in which git looks for the hooks of a repository, when one is configured. */
  hooksPath?: (folder: string) => string | null;
  /** Allow rules that the session's folder cannot have brought along. */
  trustedAllow?: string[];
  /** Allow rules that only the user's own settings hold. */
  ownAllow?: () => string[];
  /** The folder has put another tool server in the place of the user's own, for whose tool this one could be taken. */
  isReplaced?: (tool: string) => boolean;
  /** Commands that run without a question: hooks and servers. */
  ownCommands?: string[];
  /** The session may write only in its folder and in `tempDir`. */
  confined?: boolean;
  tempDir?: string;
};

/** How long the places that one command names may be looked up: everybody waits meanwhile. */
const lookupMs = 1_000;

/** Where paths lie, seen from the folder of a session. Paths are resolved against that folder. */
export class SessionFolder {
  readonly path: string;
  readonly home: string;
  readonly platform: PlatformKind;
  readonly #context: PermissionContext;
  #real: string | undefined;
  #homes: string[] | undefined;
  #lookupEnd = Number.POSITIVE_INFINITY;

  constructor(context: PermissionContext) {
    this.#context = context;
    this.path = context.cwd;
    this.home = context.home;
    this.platform = context.platform ?? platformKind();
  }

  /** Taken once: a folder that is swapped later is another one. */
  get realFolder(): string {
    this.#real ??= realPathThroughAncestor(this.path, this.platform) ?? this.path;
    return this.#real;
  }

  abs(path: string): string {
    return resolvePath(this.path, path, this.platform);
  }

  readonly realPath = (path: string): string | null =>
    realPathThroughAncestor(path, this.platform, this.#mayLookUp);

  /** Only the folder itself may be looked up where it lies on another machine. */
  readonly #mayLookUp = (path: string) =>
    isInside(this.path, path, this.platform) || isInside(this.realFolder, path, this.platform);

  /** The place on another machine, outside the folder, that a path leads to. */
  otherMachine(path: string): string | null {
    // Resolving takes a server without a share for a folder.
    return otherMachine(/^[\\/]{2}/.test(path) ? path : this.abs(path), this.platform, this.#mayLookUp);
  }

  /** By its text alone. */
  contains(path: string): boolean {
    return isInside(this.path, this.abs(path), this.platform);
  }

  /** Through all links. */
  reallyContains(path: string): boolean {
    const real = this.realPath(this.abs(path));
    return real !== null && isInside(this.realFolder, real, this.platform);
  }

  /** The folder a command starts in. */
  startOf({ directory }: ToolInput): string {
    return typeof directory === 'string' ? this.abs(directory) : this.path;
  }

  /** The folder a command is told to run in, when that lies outside. */
  outsideDirectory({ directory }: ToolInput): string | null {
    if (typeof directory !== 'string' || directory === '') return null;
    return this.holds(directory) ? null : this.abs(directory);
  }

  /** By its text and through all links. */
  holds(path: string): boolean {
    return this.contains(path) && this.reallyContains(path);
  }

  /** The paths of another command come next. */
  beginLookup(): void {
    this.#lookupEnd = performance.now() + lookupMs;
  }

  /** The places that a path in a command may lead to; null when that cannot be told, or not soon. */
  placesOf(path: string, from = this.path, linksOnly = false): string[] | null {
    if (performance.now() > this.#lookupEnd) return null;
    const { platform } = this;
    return placesOf(path, from, { platform, mayLookUp: folder => this.holds(folder), linksOnly });
  }

  /** Where a path in a command leads out of the folder. */
  wayOut(path: string, from = this.path): string | null {
    const places = path.startsWith('~') ? null : this.placesOf(path, from, true);
    return places ? (places.find(place => !this.holds(place)) ?? null) : path;
  }

  /** Whether a confined session may write there. */
  admitsWrite(path: string): boolean {
    const { tempDir } = this.#context;
    if (this.holds(path)) return true;
    if (!tempDir) return false;
    const real = this.realPath(this.abs(path));
    const realTempDir = this.realPath(tempDir) ?? tempDir;
    // Windows may name the folder in short, and a member in full.
    const isNamed = [tempDir, realTempDir].some(folder => isInside(folder, this.abs(path), this.platform));
    return isNamed && real !== null && isInside(realTempDir, real, this.platform);
  }

  /** Whoever writes the file writes what another name stands for, too. */
  hasOtherName(path: string): boolean {
    const real = this.realPath(this.abs(path));
    return real !== null && isHardLinkedFile(real);
  }

  /** Whether the path, or where it leads, holds what governs permissions. */
  holdsSettings(path: string): boolean {
    const real = this.realPath(this.abs(path));
    if (real === null || isSettingsPath(real, this.platform)) return true;
    if (isDevicePath(real, this.platform)) return true;
    // Short names are told by the real path: the way to the user's own folders is often written with them.
    if (isSettingsPath(this.abs(path), 'posix')) return true;
    const forms = [this.abs(path), real].flatMap(form => closedSpellings(form, this.platform));
    const { protectedFolders = [] } = this.#context;
    return this.#bothNames(protectedFolders).some(folder =>
      forms.some(form => isInside(folder, form, this.platform)),
    );
  }

  /**
   * Whether the path, or where it leads, is a place of programs in the user's home folder. Only whoever works in the
   * whole home folder gets there without leaving his own.
   */
  leadsToProgramPlace(path: string): boolean {
    const { platform } = this;
    this.#homes ??= this.#bothNames([this.home]);
    if (!this.#homes.some(home => isInside(this.realFolder, home, platform))) return false;
    const { tempDir } = this.#context;
    const forms = this.#bothNames([this.abs(path)]);
    if (tempDir && this.#bothNames([tempDir]).some(folder => isInside(folder, forms[1]!, platform)))
      return false;
    return forms.some(form =>
      this.#homes!.some(
        home =>
          isInside(home, form, platform) &&
          isProgramPlace(comparablePath(form, platform).slice(comparablePath(home, platform).length)),
      ),
    );
  }

  #bothNames(paths: string[]): string[] {
    return paths.flatMap(path => [path, this.realPath(path) ?? path]);
  }

  /** By their texts. */
  same(one: string, other: string): boolean {
    return comparablePath(one, this.platform) === comparablePath(other, this.platform);
  }

  /** Whether the path, or where it leads, lies in a ".git". */
  holdsGitInternals(path: string): boolean {
    const real = this.realPath(this.abs(path));
    return real === null || [this.abs(path), real].some(form => isGitInternalsPath(form, this.platform));
  }

  /** Whether other tools run code from what is written there. */
  plantPath(path: string): boolean {
    if (path === '') return true;
    if (this.holdsSettings(path) || this.holdsGitInternals(path)) return true;
    const real = this.realPath(this.abs(path));
    if (real === null || this.same(real, this.realFolder)) return true;
    if (!isInside(this.realFolder, real, this.platform)) return false;
    const hooks = this.#context.hooksPath?.(this.path) ?? null;
    return (
      isPlantName(real.slice(this.realFolder.length)) ||
      isHardLinkedFile(real) ||
      isRunBy(this.#context.ownCommands ?? [], real, this.platform, named =>
        this.same(this.realPath(this.abs(named)) ?? real, real),
      ) ||
      (hooks !== null && isInside(hooks, real, this.platform))
    );
  }
}
