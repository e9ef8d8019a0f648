/*
 * Decides whether, where and in how much detail the trace of a run is sent, and counts what became
 * of it. The route follows from the account first and from the layered settings and keys after
 * that. The run part asks for it when a run begins and again when it ends, so a change in between
 * takes effect. Sending goes on in the background, in a set of pending work that flushed can wait
 * for. The status line and the settings view are drawn from the same route, so they tell what a
 * run would meet.
 */
import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { hostname, userInfo } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { gitUserEmail } from '../../node/programs/git.ts';
import { setConfigKey } from '../../node/settings/edits.ts';
import { layerOf, loadLayeredConfig } from '../../node/settings/layers.ts';
import { settingsFile } from '../../node/settings/paths.ts';
import { isRecord } from '../../shared/checks.ts';
import { messageOf } from '../../shared/errors.ts';
import type { AccountModels } from '../../shared/messages/host-records.ts';
import type { TelemetryState, TelemetryView } from '../../shared/messages/views.ts';
import { telemetryKeyPath, telemetryKeys } from '../../shared/settings/telemetry-keys.ts';
import type { Answers } from '../answers.ts';
import type { EngineDeps } from '../deps.ts';
import type { RunPart } from '../runs/parts.ts';
import type { SettingChange } from '../settings/answers.ts';
import { savingProblem } from '../settings/saving.ts';
import {
  parseTelemetryConfig,
  type TelemetryConfig,
  telemetryDefaults,
  telemetryHostUrl,
  telemetryIdentity,
} from './config.ts';
import { appendUrlPath, exportSpans, type TelemetryExporter } from './export.ts';
import type { TraceSpan } from './otlp.ts';
import { tracePart } from './run-part.ts';
import { relayTraceOptions, type TraceOptions } from './run-trace.ts';

export type TelemetryRoute = {
  route: '' | 'oru-api' | 'Langfuse';
  /** Why nothing is sent although something should be. */
  problem: string | null;
  /**
   * Null exactly when the route is empty.
   */
  exporter: TelemetryExporter | null;
  /**
   * Null also for a Langfuse route that was worked out without an identity or a folder. Such a
   * route can be shown but not used for a trace.
   */
  options: TraceOptions | null;
  host: string | null;
};

type KeyKind = 'public' | 'secret';
type Account = Pick<AccountModels, 'server' | 'apiUrl'>;

const usageNotice =
  '로그인한 상태라 사용 기록을 oru 서비스로 보냅니다(프롬프트와 도구 출력은 잘라서 보내지만, 서버 기본 설정에서는 본문을 버리고 모델·토큰 수·시간·도구 이름·계정 이름만 남습니다). 끄려면 설정 > 사용 기록에서 끄세요. 이 안내는 한 번만 나옵니다.';

/** Where the traces of runs go, and what became of them. */
export class Telemetry {
  private readonly deps: EngineDeps;
  private readonly managedFile: string | null;
  /**
   * Holds promises rather than results, so that runs starting together in one folder share a
   * single git command.
   */
  private readonly emails = new Map<string, Promise<string | null>>();
  /**
   * Work leaves the set once it is counted, whether it arrived or not.
   */
  private readonly pending = new Set<Promise<void>>();
  private account: Account = { server: null, apiUrl: null };
  /**
   * Counts spans, not requests. The root that shows the beginning of a run is not among them.
   */
  private sent = 0;
  private dropped = 0;
  private lastFailure: Date | null = null;

  constructor(deps: EngineDeps, managedFile: string | null) {
    this.deps = deps;
    this.managedFile = managedFile;
  }

  setAccount({ server, apiUrl, signedIn }: AccountModels): void {
    // Signing out forgets the server too, which ends both account routes.
    this.account = signedIn ? { server, apiUrl } : { server: null, apiUrl: null };
  }

  /** Resolves when what is under way has arrived, or the time is over. */
  async flushed(waitMs: number): Promise<void> {
    // Waits for what is pending at this moment, not for work added later. The timer does not keep
    // the process alive by itself.
    await Promise.race([Promise.allSettled(this.pending), sleep(waitMs, undefined, { ref: false })]);
  }

  readonly part: RunPart = tracePart({
    targetOf: async (sessionId, folder) => {
      // Asks with the identity, since these options go into a real trace.
      const { route, exporter, options } = await this.routeOf(folder, true);
      if (!exporter || !options) return null;
      const personal = route === 'oru-api' && this.account.server === 'personal';
      // Nothing is sent before the user was told that it would be.
      if (personal && !this.noticed(sessionId)) return null;
      // The run part compares this text at both ends of a run. The prefix keeps a personal and an
      // organization account apart even at the same address, so a run begun under one is not
      // finished under the other.
      const to = `${personal ? 'personal ' : ''}${exporter.url}`;
      return { to, options, send: spans => this.export(exporter, spans) };
    },
    count: (arrived, spans) => this.count(arrived, spans),
  });

  settingChanged = ({ key, cwd, value, problem }: SettingChange): void => {
    if (key[0] !== 'telemetry') return;
    // A value of null means that the setting was removed. keepOff runs only if that removal was
    // saved; otherwise the problem is shown as it is.
    void this.send(cwd, value === null && problem === null ? this.keepOff() : problem);
  };

  /** Where nothing is said a personal account sends: removing the last setting must not turn that on. */
  private keepOff(): string | null {
    // As long as the user's own file still has a telemetry entry, even an empty one, the personal
    // default stays off and nothing needs writing.
    if (Object.hasOwn(this.layers(null).layers.user ?? {}, 'telemetry')) return null;
    const file = settingsFile(this.deps.dataDir);
    // Gives the reason if the file could not be saved, and this is then shown as the error of the
    // view.
    return savingProblem(() => setConfigKey(file, telemetryKeyPath('enabled'), false));
  }

  readonly answers: Answers<`telemetry.${'get' | 'setKey'}`> = {
    'telemetry.get': ({ cwd }) => void this.send(cwd, null),
    'telemetry.setKey': async ({ cwd, kind, key }) => {
      let problem: string | null = null;
      try {
        if (!this.deps.secrets) throw new Error('키를 저장할 곳이 없습니다');
        // A key of null removes the stored one. Blanks around a pasted key are cut off.
        await this.deps.secrets.set(`langfuse-${kind}`, key?.trim() ?? null);
      } catch (error) {
        problem = `${key === null ? '키를 지우지' : '키를 저장하지'} 못했습니다: ${messageOf(error)}`;
      }
      // Sent after a failure too, so that the page shows the keys as they now are beside the
      // problem.
      await this.send(cwd, problem);
    },
  };

  /** The line of the status report. */
  async state(folder: string | null): Promise<TelemetryState> {
    const { route, problem } = await this.routeOf(folder, false);
    const { sent, dropped } = this;
    // The time string begins with hours, minutes and seconds, so eight characters give a clock
    // such as 14:05:09.
    const clock = this.lastFailure?.toTimeString().slice(0, 8) ?? null;
    return { route, problem, sent, dropped, lastFailure: clock };
  }

  /** Worked out anew each time. The user's identity costs a git command and is only wanted for a trace. */
  async routeOf(folder: string | null, withIdentity: boolean): Promise<TelemetryRoute> {
    // The order decides who has the say: an organization's account overrides all settings, a
    // personal one counts only while no layer mentions telemetry, and the settings are read last.
    const { server } = this.account;
    if (server === 'organization') return this.accountRoute('조직 계정의 oru-api 주소를 모릅니다');
    if (this.personalDefault(folder)) return this.accountRoute('개인 계정의 oru-api 주소를 모릅니다');
    let config: TelemetryConfig;
    try {
      config = parseTelemetryConfig(this.layers(folder).merged.telemetry);
    } catch (error) {
      return noRoute(messageOf(error));
    }
    // Switched off on purpose is no problem, so no reason is given.
    if (!config.enabled) return noRoute(null);
    const host = telemetryHostUrl(config);
    if (!host) return noRoute('telemetry.langfuse.host가 http(s) 주소가 아닙니다');
    const [publicKey, secretKey] = await Promise.all([
      this.key('public', config),
      this.key('secret', config),
    ]);
    // Both keys are needed. The message names just those that are absent, each with the places
    // where it may be put.
    if (!publicKey || !secretKey) {
      const missing = [
        publicKey ? null : `공개 키(환경 변수 ${config.publicKeyEnv} 또는 자격 증명 관리자)`,
        secretKey ? null : `비밀 키(환경 변수 ${config.secretKeyEnv} 또는 자격 증명 관리자)`,
      ];
      return noRoute(`Langfuse 키가 없습니다: ${missing.filter(Boolean).join(', ')}`);
    }
    const credentials = Buffer.from(`${publicKey.key}:${secretKey.key}`).toString('base64');
    return {
      route: 'Langfuse',
      problem: null,
      exporter: {
        url: appendUrlPath(host.href, 'api/public/otel/v1/traces'),
        authorization: async () => `Basic ${credentials}`,
      },
      options: withIdentity && folder !== null ? await this.langfuseOptions(config, folder) : null,
      host: host.href,
    };
  }

  private accountRoute(problem: string): TelemetryRoute {
    const { apiUrl } = this.account;
    const { requestToken } = this.deps;
    // Without a usable address or a way to get a token there is no account route, and the caller's
    // text says so.
    if (!apiUrl || !URL.canParse(apiUrl) || !requestToken) return noRoute(problem);
    return {
      route: 'oru-api',
      problem: null,
      exporter: {
        url: appendUrlPath(apiUrl, 'api/cli/otel/v1/traces'),
        // The token is asked for at each call and not kept in the route, as it may change while a
        // run goes on.
        authorization: async () => `Bearer ${await requestToken()}`,
      },
      options: relayTraceOptions,
      host: null,
    };
  }

  private async langfuseOptions(config: TelemetryConfig, folder: string): Promise<TraceOptions> {
    // Looking up the user can throw when the system has no entry for it; the name then stays null
    // and the trace goes on.
    let userName: string | null = null;
    try {
      userName = userInfo().username;
    } catch {}
    let email = this.emails.get(folder);
    if (!email) {
      email = gitUserEmail(folder);
      // Stored before it is awaited, or a second run could start the same command meanwhile.
      this.emails.set(folder, email);
    }
    const { sendPrompts, redactToolOutput, maxOutputChars } = config;
    // Of the path only the last part is told: C:\work\app\ becomes app. These options are compared
    // field by field at the end of a run, so equal settings have to give equal values.
    return {
      shape: 'langfuse',
      sendPrompts,
      redactToolOutput,
      maxOutputChars,
      identity: telemetryIdentity(config.identity, await email, userName, hostname()),
      folder: folder.split(/[\\/]/).filter(Boolean).at(-1) ?? '',
    };
  }

  /** A personal account sends to its service as long as no settings say anything about it. */
  private personalDefault(folder: string | null): boolean {
    if (this.account.server !== 'personal') return false;
    try {
      const { layers } = this.layers(folder);
      // A mention in any layer is enough, be it the folder's or a managed one, and whatever it
      // says.
      return Object.values(layers).every(layer => !isRecord(layer) || !Object.hasOwn(layer, 'telemetry'));
    } catch {
      // Settings that cannot be read may hold a refusal, so the default does not apply. routeOf
      // then meets the same failure and reports it.
      return false;
    }
  }

  private layers(folder: string | null) {
    return loadLayeredConfig(settingsFile(this.deps.dataDir), folder, this.managedFile);
  }

  /** False when the user could not be told. */
  private noticed(sessionId: string): boolean {
    // The file makes the notice a matter of once per data folder, across sessions and restarts.
    const marker = join(this.deps.dataDir, 'telemetry-notice');
    if (existsSync(marker)) return true;
    try {
      mkdirSync(this.deps.dataDir, { recursive: true });
      // Written before the notice is shown: if it cannot be kept, the trace is not sent either,
      // rather than telling the user anew with each run.
      writeFileSync(marker, '1\n', { mode: 0o600 });
    } catch {
      return false;
    }
    this.deps.emit({ type: 'session.notice', sessionId, text: usageNotice, untilSeen: true });
    return true;
  }

  private async key(kind: KeyKind, config: TelemetryConfig): Promise<{ key: string; label: string } | null> {
    const variable = kind === 'public' ? config.publicKeyEnv : config.secretKeyEnv;
    const fromEnv = (this.deps.env ?? process.env)[variable];
    // The environment goes before the store, and an empty variable counts as none. The label says
    // where the key was found without showing it.
    if (fromEnv) return { key: fromEnv, label: `환경 변수 ${variable}` };
    const stored = await this.stored(kind);
    return stored ? { key: stored, label: '자격 증명 관리자' } : null;
  }

  private async stored(kind: KeyKind): Promise<string | null> {
    // A store that is absent or fails counts as one without the key.
    return (await this.deps.secrets?.get(`langfuse-${kind}`).catch(() => null)) ?? null;
  }

  private export(exporter: TelemetryExporter, spans: TraceSpan[]): Promise<boolean> {
    const { appVersion: version, telemetryFetch, telemetryRetryMs } = this.deps;
    // The optional values are passed only if they are set. A retry time of 0 is one of them, hence
    // the comparison with undefined.
    return exportSpans(exporter, spans, {
      version,
      ...(telemetryFetch ? { fetch: telemetryFetch } : {}),
      ...(telemetryRetryMs === undefined ? {} : { retryMs: telemetryRetryMs }),
    });
  }

  private count(arrived: Promise<boolean>, spans: () => number): void {
    // The number of spans is read after the outcome is known, because the run part fills its list
    // on the way there. A run that was not sent on purpose resolves to true with 0 spans and so
    // changes neither count.
    const work = arrived
      .catch(() => false)
      .then(ok => {
        if (ok) this.sent += spans();
        else {
          this.dropped += spans();
          this.lastFailure = new Date();
        }
      });
    this.pending.add(work);
    void work.finally(() => this.pending.delete(work));
  }

  private async send(cwd: string | null, error: string | null): Promise<void> {
    const layered = this.layers(cwd);
    // The defaults stand in when the settings cannot be parsed, so that the view still has a value
    // for every field.
    let config: TelemetryConfig = { ...telemetryDefaults };
    let problem: string | null = null;
    try {
      config = parseTelemetryConfig(layered.merged.telemetry);
    } catch (failure) {
      problem = messageOf(failure);
    }
    // The label names the source that is in use, while stored tells of the store alone: a key may
    // lie there and yet be outdone by the environment.
    const keyRow = async (kind: KeyKind) => ({
      label: (await this.key(kind, config))?.label ?? '없음',
      stored: (await this.stored(kind)) !== null,
    });
    // The problem here is that of the settings themselves. What went wrong with the user's last
    // action travels beside the view as its error.
    const view: TelemetryView = {
      cwd,
      org: this.account.server === 'organization',
      service: this.personalDefault(cwd),
      now: telemetryRouteText(await this.routeOf(cwd, false)),
      problem,
      ...config,
      layers: Object.fromEntries(telemetryKeys.map(key => [key, layerOf(layered, telemetryKeyPath(key))])),
      keys: { public: await keyRow('public'), secret: await keyRow('secret') },
    };
    this.deps.emit({ type: 'telemetry.view', view, error });
  }
}

const noRoute = (problem: string | null): TelemetryRoute => ({
  route: '',
  problem,
  exporter: null,
  options: null,
  host: null,
});

function telemetryRouteText({ route, host, problem }: TelemetryRoute): string {
  if (route === 'oru-api') return 'oru-api로 보냄';
  if (route === 'Langfuse') return `Langfuse(${host ?? ''})로 보냄`;
  // A bare line means that it is switched off; a reason follows when something stands in the way.
  return problem ? `보내지 않음 — ${problem}` : '보내지 않음';
}
