/*
 * Runs the updater against a local update repository, with shell scripts in the place of Windows
 * programs, so /bin/sh has to exist. Every test gets a new root folder and new lists. What
 * happened is read from `views`, which collects what the window would show, from `steps`, which
 * collects what was done to the application, and from the file `started`, into which a script
 * writes the arguments it was given. Tests drive the updater through its public methods and then
 * compare these traces.
 */
import { spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import {
  appendFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { makeCertificate } from '../../../practice/account-service/certificate.ts';
import { fetchTrusting } from '../../../practice/account-service/trusting-fetch.ts';
import { startUpdateRepository, type UpdateRepository } from '../../../practice/update-repository/server.ts';
import type { UpdateView } from '../../shared/messages/update.ts';
import { catalogText } from '../../shared/texts/catalogue.ts';
import type { UpdaterDeps } from './deps.ts';
import { downloadFile } from './download.ts';
import { UpdateError } from './requests.ts';
import { Updater } from './updater.ts';

const certificate = makeCertificate();
let root: string;
let repository: UpdateRepository;
/** What happened to the application, in its order. */
let steps: string[];
let views: UpdateView[];

const path = (...names: string[]) => join(root, ...names);
/**
 * A missing file gives an empty text, which means that no script has noted its arguments.
 */
const started = () => (existsSync(path('started')) ? readFileSync(path('started'), 'utf8').trim() : '');
const lastView = () => views.at(-1)!;
const leftDownloads = () => readdirSync(path('temp'));

/** Runs here in place of a Windows program. */
function program(file: string, lines: string) {
  mkdirSync(join(file, '..'), { recursive: true });
  writeFileSync(file, `#!/bin/sh\n${lines}\n`, { mode: 0o755 });
}
/**
 * The script notes its arguments before it runs `lines`. With sleep 1 it outlasts the 200 ms that
 * startInstaller waits, with exit 2 it is meant to end before they are over.
 */
const installer = (lines = 'sleep 1') => `#!/bin/sh\necho "$@" > '${path('started')}'\n${lines}\n`;

/** PowerShell answers with the state and the publisher of the application, then with those of the installer. */
function signatures(own: string, theirs: string) {
  // Lies below the folder that updater() sets as SystemRoot, so the script is found where Windows
  // keeps the real program.
  const powerShell = path('windows', 'System32', 'WindowsPowerShell', 'v1.0', 'powershell.exe');
  // The two files are told apart by name, as the installer's contains "setup". printf turns \n
  // into a line break, which puts the state on the first line and the publisher on the second.
  const lines = `case "$ORU_UPDATE_FILE" in *setup*) printf '${theirs}';; *) printf '${own}';; esac`;
  program(powerShell, lines);
}

/**
 * An updater for a development build whose effects on the application just leave their names in
 * `steps`. A test overrides single dependencies through `changes`.
 */
function updater(changes: Partial<UpdaterDeps> = {}) {
  const step = (name: string) => () => void steps.push(name);
  return new Updater({
    version: '1.4.0-dev.8',
    packaged: true,
    dataDir: path('data'),
    temp: path('temp'),
    program: path('oru.exe'),
    arch: 'x64',
    env: { ...process.env, SystemRoot: path('windows') },
    keys: [repository.publicKey],
    buildUrl: undefined,
    fetch: fetchTrusting(certificate.cert),
    spawn,
    waits: [],
    log: () => {},
    organization: () => null,
    settings: () => ({ servers: [repository.url], notice: true, download: true, install: true }),
    show: view => void views.push(view),
    // push returns the new length, so this is true and the notification counts as shown.
    notify: text => steps.push(text) > 0,
    openScreen: step('screen'),
    releaseJob: step('release'),
    endWork: async () => void steps.push('end'),
    quit: step('quit'),
    restart: step('restart'),
    ...changes,
  });
}

beforeEach(async () => {
  // The root comes first, because path() builds on it.
  root = mkdtempSync(join(tmpdir(), 'oru-updates-'));
  for (const name of ['data', 'temp']) mkdirSync(path(name));
  [steps, views] = [[], []];
  repository = await startUpdateRepository(certificate);
  // Both files count as unsigned unless a test calls this again.
  signatures('NotSigned', 'NotSigned');
});
afterEach(async () => {
  await repository.close();
  rmSync(root, { recursive: true, force: true });
});

test('a new version is found, proven and started', async () => {
  repository.publish('1.4.0-dev.12', installer(), 'x64');
  const it = updater();
  await it.check();
  expect(lastView().phase).toEqual({ kind: 'available', latest: '1.4.0-dev.12' });
  await it.install();
  expect(started()).toBe('--updated /S --force-run');
  // The job is released before the work is ended, so a failure to release it still leaves the
  // application at work.
  expect(steps).toEqual(['release', 'end', 'quit']);
  expect(lastView().phase).toEqual({ kind: 'working', text: '1.4.0-dev.12 버전으로 다시 시작합니다…' });
});

/**
 * These addresses must agree with what versionFolder and pickInstaller build, or a case would
 * spoil a file that nobody asks for.
 */
const folder = '/repository/oru-bin-dev/oru-windows/dev/1.4.0-dev.12';
const list = `${folder}/sha256sums.txt`;
const setup = `${folder}/oru-windows-1.4.0-dev.12-x64-setup-unsigned.exe`;

// Each case spoils one thing, either in the repository or in what PowerShell answers, and `cause`
// is the part of the message that tells them apart. One added blank is enough to break the
// signature of the list. In the case of HashMismatch the digest still fits the list, so the
// Authenticode state alone leads to the refusal.
test.each<[what: string, spoil: () => unknown, cause: string]>([
  [
    'another installer than the list says',
    () => repository.files.set(setup, 'x'),
    '내려받은 파일의 SHA-256이 맞지 않습니다',
  ],
  [
    'a list that was changed after it was signed',
    () => repository.files.set(list, `${repository.files.get(list)} `),
    '설치 파일 목록의 서명이 올바르지 않아 설치하지 않습니다',
  ],
  [
    'no signature',
    () => repository.files.delete(`${list}.sig`),
    '서명 파일(sha256sums.txt.sig)이 없어 설치하지 않습니다',
  ],
  [
    'a redirect from https to http',
    () => repository.files.set(setup, { redirect: repository.url.replace('https', 'http') }),
    '업데이트 서버가 https에서 http로 넘기려 해서 거부했습니다',
  ],
  [
    'a list without an end',
    () => repository.files.set(list, { endless: 'x'.repeat(65_536) }),
    'sha256sums.txt 파일이 너무 큽니다',
  ],
  [
    'a download that breaks off',
    () => repository.files.set(setup, { cut: Buffer.alloc(1_000_000) }),
    'oru-windows-1.4.0-dev.12-x64-setup-unsigned.exe 파일을 받는 중 서버가 답하지 않았습니다',
  ],
  [
    'a signed application, and no signed installer',
    () => signatures('Valid\\nCN=Maker\\n', 'Valid\\nCN=Maker\\n'),
    'sha256sums.txt에 서명된 x64 설치 파일이 없습니다',
  ],
  [
    'an installer that was changed after its maker had signed it',
    () => signatures('NotSigned', 'HashMismatch'),
    '설치 파일의 서명이 올바르지 않습니다 (HashMismatch)',
  ],
  [
    'no answer about the application',
    () => signatures('', ''),
    '이 앱의 서명을 확인하지 못했습니다 (Unknown)',
  ],
])('refused: %s', async (_what, spoil, cause) => {
  repository.publish('1.4.0-dev.12', installer(), 'x64');
  const it = updater();
  await it.check();
  // Spoiled after the version was found, so that the failure comes from install() and not from the
  // search.
  spoil();
  await it.install();
  const text = `내려받지 못했습니다: ${cause}. 지금 버전은 그대로입니다.`;
  expect(lastView().phase).toEqual({ kind: 'failed', text });
  // No installer has run and no step was taken: a refusal comes before the application is touched.
  expect([started(), steps]).toEqual(['', []]);
  // The folder may outlast install() for a moment, hence the wait.
  await vi.waitFor(() => expect(leftDownloads()).toEqual([]));
});

// `failed` is null where no message is compared and the steps alone tell the outcome.
test.each<[what: string, changes: () => Partial<UpdaterDeps>, failed: string | null, happened: string[]]>([
  [
    'a build without keys',
    () => ({ keys: [] }),
    '내려받지 못했습니다: 설치 파일 목록의 서명이 올바르지 않아 설치하지 않습니다. 지금 버전은 그대로입니다.',
    [],
  ],
  [
    'a copy that was not installed',
    () => ({ packaged: false }),
    '설치본으로 실행할 때만 업데이트할 수 있습니다.',
    [],
  ],
  [
    'a job that cannot be released',
    () => ({
      // Throws without noting a step, so the empty list also shows that endWork was not reached.
      releaseJob() {
        throw new Error('error 5');
      },
    }),
    '내려받지 못했습니다: 설치 프로그램을 시작할 준비를 하지 못했습니다. 지금 버전은 그대로입니다.',
    [],
  ],
  // The engine has ended by then.
  ['an installer that ends at once', () => ({}), null, ['release', 'end', 'restart']],
])('not installed: %s', async (_what, changes, failed, happened) => {
  // An exit code of 2 makes startInstaller reject. As the work has been ended by then, the
  // application restarts instead of going on.
  repository.publish('1.4.0-dev.12', installer('exit 2'), 'x64');
  const it = updater(changes());
  await it.check();
  await it.install();
  if (failed) expect(lastView().phase).toEqual({ kind: 'failed', text: failed });
  expect(steps).toEqual(happened);
});

test('an installer that changes while the application ends its work is not started', async () => {
  repository.publish('1.4.0-dev.12', installer(), 'x64');
  // Changes the file in the gap between its proof and its start, where just a second look at the
  // digest can notice it.
  const endWork = async () => {
    const [folder] = leftDownloads();
    const name = readdirSync(path('temp', folder!)).find(file => file.includes('setup'))!;
    appendFileSync(path('temp', folder!, name), 'more');
  };
  const it = updater({ endWork });
  await it.check();
  await it.install();
  // `end` is missing because this test has replaced endWork. The restart is needed since the work
  // is over although nothing was installed.
  expect([started(), steps]).toEqual(['', ['release', 'restart']]);
});

test('a server that sends a byte now and then counts as silent', async () => {
  // Only these two are faked: setImmediate and the file system must stay real for the loop below.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  // Delivers one byte for every ten faked seconds. desiredSize is null once the stream has failed,
  // and enqueue would throw then.
  const pull = (body: ReadableStreamDefaultController) =>
    new Promise<void>(resolve => {
      setTimeout(() => {
        if (body.desiredSize !== null) body.enqueue(new Uint8Array(1));
        resolve();
      }, 10_000);
    });
  const send: typeof fetch = async (_address, init) => {
    // This response comes from no real fetch, so the abort signal has to be tied to its body by
    // hand.
    const start = (body: ReadableStreamDefaultController) =>
      init!.signal!.addEventListener('abort', () => body.error(new Error('aborted')));
    return new Response(new ReadableStream({ start, pull }));
  };
  let error: unknown = null;
  // At one byte in ten seconds the limit of 50 is reached after about 500 seconds. The stall has
  // to be noticed earlier, or the error would be a different one.
  const download = { address: 'https://a.test/a', file: path('a'), limit: 50 };
  downloadFile(send, download).catch(reason => {
    error = reason;
  });
  while (!error) {
    await vi.advanceTimersByTimeAsync(1_000);
    // The bytes go to a real file.
    await new Promise(setImmediate);
  }
  expect(error).toEqual(new UpdateError(catalogText('desktop.win.update.err.fileStalled', { name: 'a' })));
});

const readyNotice = '새 버전이 있습니다: 1.4.0-dev.12 (지금 1.4.0-dev.8) — 내려받아 두었습니다';

// `mayInstall` is handed to end(). An empty `command` means that cmd must not run and that the
// download has to be gone.
test.each<[what: string, mayInstall: boolean, changed: boolean, command: string]>([
  ['quit', true, false, '/d /s /c'],
  ['restart', false, false, ''],
  ['quit, with an installer that somebody has changed', true, true, ''],
])('what was downloaded ahead is installed or removed: %s', async (_what, mayInstall, changed, command) => {
  // This cmd notes its command line and does not carry it out, so the installer does not run and
  // the next start finds an unfinished update.
  program(path('windows', 'System32', 'cmd.exe'), `echo "$@" > '${path('started')}'`);
  repository.publish('1.4.0-dev.12', installer(), 'x64');
  const it = updater();
  it.start();
  // Asked while it downloads, it answers all the same.
  await it.check();
  expect(lastView().phase.kind).toBe('available');
  // The notice says that the download is ready; before that, end() would have nothing to install.
  await vi.waitFor(() => expect(lastView().notice).toBe(readyNotice));
  const [work = ''] = leftDownloads();
  if (changed) appendFileSync(path('temp', work, setup.split('/').at(-1)!), ' ');
  it.end(mayInstall);
  if (command) await vi.waitFor(() => expect(started()).toContain(command));
  // The folder must stay for an installer that is still to run from it. Otherwise it is already
  // gone when end() returns, as there is no later moment to remove it.
  expect(leftDownloads()).toEqual(command ? [work] : []);
  expect(existsSync(path('data', 'update-pending.json'))).toBe(command !== '');

  if (!command) return;
  // It did not finish: the same version starts again, and says so once.
  updater().start();
  const incomplete =
    '지난번 종료 때 시작한 자동 설치가 끝나지 않았습니다. 업데이트 창에서 다시 설치해 주세요.';
  expect(lastView().notice).toBe(incomplete);
  // takePending deletes the record while reading it, so a further start would not repeat the
  // message.
  expect(existsSync(path('data', 'update-pending.json'))).toBe(false);
});

test('the latest version is asked for again only after hours, and a failed question is no answer', async () => {
  const release = { version: '1.4.0', buildUrl: `${repository.url}/repository/oru-bin/oru-windows` };
  const kept = path('data', 'update-check.json');
  // Plays one run of a release and returns its notice. It waits for the exact line "update
  // notice", which comes even if nothing was found; a line such as "update notice: check failed"
  // does not end the wait.
  const look = async () => {
    [steps, views] = [[], []];
    const logged: unknown[] = [];
    updater({ ...release, log: (...line) => void logged.push(line[0]) }).start();
    await vi.waitFor(() => expect(logged).toContain('update notice'));
    return lastView()?.notice ?? null;
  };
  expect(await look()).toBeNull();
  expect(existsSync(kept)).toBe(false);
  const published = repository.publish('1.5.0');
  const notice = '새 버전이 있습니다: 1.5.0 (지금 1.4.0)';
  // The failed question before left no record, so the server is asked again at once.
  expect(await look()).toBe(notice);
  expect(steps).toEqual([notice]);
  repository.publish('1.6.0');
  const hour = 3_600_000;
  // The record says 1.5.0 and the server 1.6.0, so the version in the notice shows which was used.
  // The limit of 21,600,000 ms is six hours: five are within it, seven are not, and an age of
  // minus one hour belongs to a record from the future, which is ignored.
  const cases: [age: number, version: string][] = [
    [5 * hour, '1.5.0'],
    [-hour, '1.6.0'],
    [7 * hour, '1.6.0'],
  ];
  for (const [age, version] of cases) {
    const checked_at = new Date(Date.now() - age).toISOString();
    // Written anew for each case, because an answer from the server replaces it.
    writeFileSync(kept, JSON.stringify({ checked_at, latest: '1.5.0' }));
    expect(await look()).toContain(version);
  }
  expect(published).toContain('/release/1.5.0');
});

test.each([
  ['a release', '1.4.0'],
  ['a development build', '1.4.0-dev.8'],
])('a click on the notice of %s opens the update screen', async (_what, version) => {
  // 1.4.0 becomes 1.5.0 and 1.4.0-dev.8 becomes 1.5.0-dev.8. The answer thus stays in the line
  // that asks; readVersion would refuse the other.
  const latest = version.replace('1.4', '1.5');
  // Clicks as soon as the notification is shown, and returns true to report it as shown.
  const click = vi.fn((_text: string, onClick: () => void) => {
    onClick();
    return true;
  });
  const settings = () => ({ servers: [], notice: true, download: false, install: false });
  // A repository lists no folders: a page of the release would be none.
  const buildUrl = 'https://build.test/oru';
  updater({ version, buildUrl, settings, notify: click, fetch: async () => new Response(latest) }).start();
  await vi.waitFor(() => expect(click).toHaveBeenCalled());
  expect(steps).toEqual(['screen']);
});

// Just the development build is pointed to update.nexusURL, because chooseSource passes over named
// servers for a release.
test.each([
  ['1.4.0', '업데이트 주소가 없는 빌드입니다.'],
  ['1.4.0-dev.8', '업데이트 주소가 없는 빌드입니다. 설정 파일의 update.nexusURL에 Nexus 주소를 적으세요.'],
])('%s without an address gives advice that it heeds', async (version, text) => {
  const settings = () => ({ servers: [], notice: true, download: true, install: true });
  await updater({ version, settings }).check();
  expect(lastView().phase).toEqual({ kind: 'failed', text });
});

test('the other line of builds can be looked at, and left alone again', async () => {
  const latest = '/repository/oru-bin/oru-windows/release/latest';
  // Fills the second address of latestVersionFiles and not the first, so the search has to go on
  // after a 404. The leading v and the line break must not disturb the parsing.
  repository.files.set(latest, 'v1.3.0\n');
  repository.publish('1.4.0-dev.8');
  const it = updater();
  expect(it.view().moveLabel).toBe('정식판으로 옮기기…');
  await it.moveCheck();
  expect(lastView().phase).toEqual({
    kind: 'move',
    latest: '1.3.0',
    text: '정식판 1.3.0으로 옮깁니다 (지금 개발판 1.4.0-dev.8). 지금보다 낮은 버전입니다. 지금 버전에만 있는 기능은 쓸 수 없게 됩니다. 앞으로는 정식판 업데이트만 받습니다. 세션과 설정은 그대로 둡니다. 설치하면 이 앱을 바꾸고 다시 시작합니다.',
  });
  // Looking at the other line changes nothing for good: the next check asks the development line
  // again.
  await it.check();
  expect(lastView().phase).toEqual({ kind: 'upToDate', latest: '1.4.0-dev.8' });
  repository.files.set(latest, '1.5.0-dev.3');
  await it.moveCheck();
  const text =
    '정식판으로 옮길 수 없습니다: 업데이트 서버의 버전을 읽을 수 없습니다 (정식판 버전이 아닙니다: "1.5.0-dev.3")';
  expect(lastView().phase).toEqual({ kind: 'failed', text });
  // What a server sends can neither turn the text around nor hide in it.
  repository.files.set(latest, `1.5.0\u202e\n${'😀'.repeat(40)}`);
  // readVersion shows 40 code points: five for 1.5.0, one for the character that turns the text,
  // one for the line break, which leaves 33 of the 40 faces.
  await it.moveCheck();
  expect(lastView().phase).toMatchObject({
    text: expect.stringContaining(`"1.5.0\\u202e ⏎ ${'😀'.repeat(33)}…"`),
  });
});

test('what killed runs have downloaded is removed a day later', async () => {
  const [old, young] = [`oru-update-${randomUUID()}`, `oru-update-${randomUUID()}`];
  // Begins like a work folder but has no UUID after it, so it must stay however old it is.
  const others = 'oru-update-notes';
  for (const name of [old, young, others]) mkdirSync(path('temp', name));
  // utimesSync takes seconds, and 90,000 of them are 25 hours, one more than a day.
  const before = Date.now() / 1_000 - 90_000;
  for (const name of [old, others]) utimesSync(path('temp', name), before, before);
  // Notice, download and install are all off, which shows that the removal does not depend on
  // them.
  updater({ settings: () => ({ servers: [], notice: false, download: false, install: false }) }).start();
  await vi.waitFor(() => expect(leftDownloads().sort()).toEqual([young, others].sort()));
});
