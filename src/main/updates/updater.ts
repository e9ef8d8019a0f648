import type { UpdatePhase, UpdateView } from '../../shared/messages/update.ts';
import { catalogText } from '../../shared/texts/catalogue.ts';
import { parseVersion, type Version } from '../account/version.ts';
import type { UpdaterDeps } from './deps.ts';
import { Downloads } from './downloads.ts';
import { checkAgain, startInstaller, startInstallerAfterQuit } from './installer.ts';
import { UpdateFiles } from './kept-files.ts';
import { fetchLatestVersion } from './latest-version.ts';
import { latestUnasked, notifyOnce } from './notices.ts';
import type { PreparedUpdate } from './prepare.ts';
import { reasonOf, UpdateError } from './requests.ts';
import { chooseSource, type Found, type UpdateSource } from './source.ts';
import {
  formatVersion,
  isDevelopment,
  isOlderVersion,
  lineMoveText,
  lineName,
  worthInstalling,
} from './versions.ts';

const userCheckMs = 20_000;
const turnMs = 21_600_000;

/** Looks for new versions, tells the user of them, and installs one when he wants it. */
export class Updater {
  private readonly deps: UpdaterDeps;
  private readonly current: Version | null;
  private readonly development: boolean;
  private readonly files: UpdateFiles;
  private readonly downloads: Downloads;
  private phase: UpdatePhase = { kind: 'idle' };
  private notice: string | null = null;
  /** The notice tells of an installation that failed; news of a version must not take its place at once. */
  private incomplete = false;
  /** What the last check has found, and `install` would install. */
  private found: Found | null = null;
  /** What is downloaded without having been asked for. It never fails. */
  private ahead: Promise<void> | null = null;
  private installing = false;
  /** Counts the questions of the user: only the answer to the last one is shown. */
  private asked = 0;
  private toldOfIgnored = false;

  constructor(deps: UpdaterDeps) {
    this.deps = deps;
    this.current = parseVersion(deps.version);
    this.development = this.current !== null && isDevelopment(this.current);
    this.files = new UpdateFiles(deps.dataDir, this.development);
    this.downloads = new Downloads(deps);
  }

  view(): UpdateView {
    const moveLabel = this.current && `${lineName(!this.development)}으로 옮기기…`;
    return { current: this.deps.version, moveLabel, phase: this.phase, notice: this.notice };
  }

  /** Looks for a new version now and from time to time. */
  start(): void {
    const target = this.takePending();
    if (target && isOlderVersion(this.current!, target)) {
      this.deps.log('update: install on quit did not finish');
      this.notice = catalogText('desktop.win.update.installIncomplete');
      this.incomplete = true;
      this.show();
    }
    void this.downloads.removeOld();
    void this.look(true);
    setInterval(() => {
      this.incomplete = false;
      void this.look(false);
    }, turnMs).unref();
  }

  /** The user asks for the latest version. */
  async check(): Promise<void> {
    const { current, development } = this;
    if (this.installing) return this.show();
    if (!current) {
      return this.fail(catalogText('desktop.update.err.badBuildVersion', { v: this.deps.version }));
    }
    const source = this.source(current);
    if (source === 'none') {
      // Only development builds heed the settings.
      const key = development ? 'desktop.update.err.noSource' : 'desktop.update.err.noReleaseSource';
      return this.fail(catalogText(key));
    }
    if (source === 'insecure') return this.fail(catalogText('desktop.update.err.insecureOrgUrl'));
    await this.ask(
      { ...source, development },
      cause => `${catalogText('common.update.failed')} (${cause})`,
      latest => {
        const newer = isOlderVersion(current, latest);
        if (!newer) this.notice = null;
        return { kind: newer ? 'available' : 'upToDate', latest: formatVersion(latest) };
      },
    );
  }

  /** The user asks for the latest version of the other line of builds. */
  async moveCheck(): Promise<void> {
    const { current } = this;
    const source = current && this.source(current);
    if (this.installing || !source || typeof source === 'string') return this.check();
    const development = !source.development;
    await this.ask(
      { ...source, development },
      cause => catalogText('desktop.update.err.moveFailed', { name: lineName(development), cause }),
      latest => ({ kind: 'move', latest: formatVersion(latest), text: lineMoveText(current, latest) }),
    );
  }

  /** Installs what the last check has found, and ends the application. */
  async install(): Promise<void> {
    const { found, current, deps } = this;
    if (this.installing || !found || !current || !worthInstalling(current, found.latest)) return this.show();
    if (!deps.packaged) return this.fail(catalogText('desktop.win.update.err.notPackaged'));
    this.installing = true;
    this.asked += 1;
    const version = formatVersion(found.latest);
    const working = (text: string) => this.set({ kind: 'working', text });
    let prepared: PreparedUpdate | null = null;
    try {
      working(catalogText('desktop.update.downloading'));
      // It may be this very version that is on its way.
      await this.ahead;
      prepared = this.downloads.take(version) ?? (await this.downloads.prepare(found, working));
      working(catalogText('desktop.update.restarting', { v: version }));
      checkAgain(prepared);
      this.releaseJob();
    } catch (error) {
      this.installing = false;
      if (prepared) this.downloads.remove(prepared.work);
      // Some reasons end with the same sentence.
      const cause = reasonOf(error).replace(/\. 지금 버전은 그대로입니다\.$/, '');
      return this.fail(catalogText('desktop.update.err.downloadFailed', { cause }));
    }
    // There is no way back from here: without its engine the application is of no use.
    try {
      await deps.endWork();
      // That may have taken a while.
      checkAgain(prepared);
      await startInstaller(prepared.file, deps.spawn);
    } catch (error) {
      deps.log('update: installer not started', reasonOf(error));
      if (this.development) this.keepPending(version);
      deps.restart();
      return;
    }
    this.downloads.leave(prepared);
    deps.log('update: installer started', version);
    deps.quit();
  }

  /** The application ends now, so nothing here may wait. Installs what is ready, if the user has chosen that. */
  end(mayInstall: boolean): void {
    const { deps, downloads } = this;
    const { staged } = downloads;
    if (staged && mayInstall && !this.installing && this.development && deps.settings().install) {
      try {
        checkAgain(staged);
        deps.releaseJob();
        this.keepPending(staged.version);
        startInstallerAfterQuit(staged.file, deps.env, deps.spawn);
        downloads.leave(staged);
        deps.log('update: installer started on quit', staged.version);
      } catch (error) {
        deps.log('update: installer not started on quit', error);
      }
    }
    downloads.removeAll();
  }

  readonly show = (): void => this.deps.show(this.view());

  private set(phase: UpdatePhase): void {
    this.phase = phase;
    if (phase.kind !== 'working') this.deps.log('update state', phase);
    this.show();
  }

  private fail(text: string): void {
    this.set({ kind: 'failed', text });
  }

  private source(version: Version): ReturnType<typeof chooseSource> {
    const { deps, toldOfIgnored } = this;
    const named = [...deps.settings().servers, deps.env.ORU_NEXUS_URL];
    if (
      !this.development &&
      !toldOfIgnored &&
      named.some(server => typeof server === 'string' && server.trim())
    ) {
      this.toldOfIgnored = true;
      deps.log('update: release build ignores ORU_NEXUS_URL and update.nexusURL');
    }
    return chooseSource({ version, named, organization: deps.organization(), build: deps.buildUrl });
  }

  private async ask(
    source: UpdateSource,
    failed: (cause: string) => string,
    known: (latest: Version) => UpdatePhase,
  ): Promise<void> {
    this.asked += 1;
    const turn = this.asked;
    this.found = null;
    this.set({ kind: 'checking' });
    try {
      const latest = await fetchLatestVersion(this.deps.fetch, source, userCheckMs);
      if (turn !== this.asked) return;
      this.found = { source, latest };
      this.set(known(latest));
    } catch (error) {
      if (turn === this.asked) this.fail(failed(reasonOf(error)));
    }
  }

  /** Looks for a new version without having been asked. At the start an answer of the last hours will do. */
  private async look(first: boolean): Promise<void> {
    const { current, deps } = this;
    const settings = deps.settings();
    if (!current || !settings.notice || this.installing || this.ahead) return;
    const source = this.source(current);
    if (source === 'insecure') {
      deps.log('update notice: organization update address is http and not allowed by the key file');
    }
    if (typeof source === 'string') return;
    const latest =
      (first && this.files.latest(Date.now())) || (await latestUnasked(deps, this.files, source));
    deps.log('update notice', latest && formatVersion(latest));
    if (!latest || isDevelopment(latest) !== source.development || !isOlderVersion(current, latest)) return;
    const found = { source, latest };
    const text = this.noticeOf(formatVersion(latest));
    this.announce(text);
    notifyOnce(deps, this.files, found, text);
    if (!this.development || !settings.download || this.installing) return;
    this.ahead = this.download(found);
    await this.ahead;
    this.ahead = null;
  }

  private noticeOf(version: string): string {
    const text = catalogText('common.update.available', { v: version });
    const ready = this.downloads.staged?.version === version;
    const key = ready ? 'desktop.win.update.noticeDownloaded' : 'desktop.update.notice';
    return catalogText(key, { text, current: this.deps.version });
  }

  private announce(text: string): void {
    if (!this.incomplete) this.notice = text;
    this.show();
  }

  private async download(found: Found): Promise<void> {
    const version = formatVersion(found.latest);
    if (!this.deps.packaged || this.downloads.staged?.version === version) return;
    try {
      this.downloads.stage(await this.downloads.prepare(found, () => {}));
      this.deps.log('update: downloaded ahead', version);
      this.announce(this.noticeOf(version));
    } catch (error) {
      this.deps.log('update: background download failed', reasonOf(error));
    }
  }

  private releaseJob(): void {
    try {
      this.deps.releaseJob();
    } catch (error) {
      this.deps.log('update: job release failed, install not started:', error);
      throw new UpdateError(catalogText('desktop.win.update.err.installerNotReady'));
    }
  }

  /** Somebody else may hold the file, or own it. */
  private takePending(): Version | null {
    if (!this.development) return null;
    try {
      return this.files.takePending();
    } catch (error) {
      this.deps.log('update: pending record not removed', error);
      return null;
    }
  }

  private keepPending(version: string): void {
    try {
      this.files.keepPending(version);
    } catch (error) {
      this.deps.log('update: pending record not written', error);
    }
  }
}
