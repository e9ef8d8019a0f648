import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { GitLabClient } from './client.ts';
import type { GlabRunner } from './glab.ts';
import { freshnessToken, issueRecord } from './records.ts';

// A GITLAB_HOST from the developer's shell would keep the client from looking up the remote host
// and could spare it the sign-in question.
beforeEach(() => void vi.stubEnv('GITLAB_HOST', undefined));
afterEach(() => void vi.unstubAllEnvs());

type Answer = unknown | { problem: string };

/** Answers each call by its method, path and body; a text is printed as it stands. */
function glab(answerOf: (call: string) => Answer) {
  const calls: string[] = [];
  const run: GlabRunner = async (args, input) => {
    // What is the same in every call is dropped, which leaves method, path and body, as in "PUT
    // projects/:id/issues/1 {}". The flag --hostname stays, because some tests look at it.
    const known = /^(?:api|--method|--input|-|--header|Content-Type: application\/json)$/;
    const call = [...args.filter(argument => !known.test(argument)), input].filter(Boolean).join(' ');
    calls.push(call);
    const answer = answerOf(call) as { problem?: string } | string;
    // An answer with a problem becomes a failed run, with the problem on stderr and nothing on
    // stdout.
    const problem = typeof answer === 'object' ? answer?.problem : undefined;
    const stdout = problem ? '' : typeof answer === 'string' ? answer : JSON.stringify(answer);
    return {
      stdout: Buffer.from(stdout),
      stderr: Buffer.from(problem ?? ''),
      failed: problem !== undefined,
      notFound: false,
    };
  };
  return { run, calls };
}

const unexpected = (summary: string) => ({ code: 'glab_unexpected_output', summary });

// Each answer is a successful run with the wrong content. The labels row returns a full page every
// time, so reading stops at the limit with more to come, and that counts as an error there.
test.each<[string, (client: GitLabClient) => Promise<unknown>, Answer, summary: string]>([
  ['another Issue', client => client.read(5), { iid: 6 }, '#5를 읽었는데 #6가 왔다'],
  ['another merge request', client => client.mergeRequest(5), {}, '!5를 읽었는데 !0가 왔다'],
  ['no JSON', client => client.read(5), '<html>', 'glab api 응답이 JSON이 아니다'],
  [
    'a public project',
    client => client.newProject('a', 'a', 1),
    { id: 1, path_with_namespace: 'a', ssh_url_to_repo: 'x', visibility: 'internal' },
    '만든 프로젝트가 private이 아니다',
  ],
  [
    'too many labels',
    client => client.labels(),
    Array(100).fill({ name: 'a' }),
    '라벨이 10000개를 넘어 다 읽지 못했다',
  ],
  ['another branch', client => client.protect(1, 'main'), { name: 'x' }, '보호 응답의 브랜치 이름이 다르다'],
])('%s is not taken for the answer', async (_what, ask, answer, summary) => {
  await expect(ask(new GitLabClient(glab(() => answer).run))).rejects.toMatchObject(unexpected(summary));
});

// Lists without labels are left out of the body, but an empty description is sent, since it clears
// the text. An empty state falls back to opened.
test.each<[string, (client: GitLabClient) => Promise<unknown>, string]>([
  ['no change', client => client.update(1, { addLabels: [] }), 'PUT projects/:id/issues/1 {}'],
  [
    'every change',
    client =>
      client.update(1, {
        stateEvent: 'close',
        removeLabels: ['c'],
        addLabels: ['a', 'b'],
        body: '',
        title: 't',
      }),
    'PUT projects/:id/issues/1 {"title":"t","description":"","add_labels":"a,b","remove_labels":"c","state_event":"close"}',
  ],
  ['a branch with a slash', client => client.branchExists('a/b'), 'projects/:id/repository/branches/a%2Fb'],
  [
    'an empty state',
    client => client.mergeRequests(''),
    'projects/:id/merge_requests?state=opened&per_page=20&order_by=updated_at&sort=desc',
  ],
])('%s is asked for in one call', async (_what, ask, call) => {
  const { run, calls } = glab(() => ({}));
  await ask(new GitLabClient(run));
  // Comparing the whole list also shows that no second request was made.
  expect(calls).toEqual([call]);
});

test('pages are read until one is not full', async () => {
  // Pages of 100, 100 and 50 make 250 notes, and the short third page ends the reading.
  const { run, calls } = glab(call => Array(call.endsWith('page=3') ? 50 : 100).fill({ id: 1 }));
  expect(await new GitLabClient(run).notes(1)).toHaveLength(250);
  expect(calls).toHaveLength(3);
  // Where no page is ever short, notes gives the first 10,000 without an error, unlike labels.
  const endless = glab(() => Array(100).fill({ id: 1 }));
  expect(await new GitLabClient(endless.run).notes(1)).toHaveLength(10_000);
});

// The posts are the answers to successive attempts to protect the branch, after the old protection
// has been deleted. If the last one fails too, the branch may be left open, and the error has to
// say so.
test.each<[string, posts: Answer[], error: string | null]>([
  ['at once', [{ name: 'main' }], null],
  ['after GitLab did so in between', [{ problem: 'taken (HTTP 409)' }, { name: 'main' }], null],
  ['not at all', [{ problem: '403' }, { problem: '403' }], 'main 브랜치의 보호가 풀려 있을 수 있다'],
])('a branch is protected %s', async (_how, posts, error) => {
  // Deleting gets an empty text, which would fail if it were parsed as JSON.
  const { run, calls } = glab(call => (call.startsWith('DELETE') ? '' : posts.shift()));
  const done = new GitLabClient(run).protect(7, 'main');
  if (error) await expect(done).rejects.toThrow(error);
  else await done;
  // An empty list shows that every prepared answer was used, so the second attempt did take place.
  expect(posts).toEqual([]);
  expect(calls[0]).toBe('DELETE projects/7/protected_branches/main');
});

// Own is the user's GITLAB_HOST, said is what glab prints about its sign-ins, and asked is the
// call expected afterwards, or null when GitLab must not be called at all. The first row also
// shows that the case of a host name does not matter.
test.each<[string, host: string, own: string | undefined, said: string, asked: string | null, code?: string]>(
  [
    ['signed in', 'git.test', undefined, 'Logged in to Git.test as kim', '--hostname git.test user'],
    ["the user's own", 'a.test', 'https://other.test', '', 'user'],
    [
      'named by the folder alone',
      'b.test',
      undefined,
      'x b.test has not been authenticated with glab',
      null,
      'glab_not_logged_in',
    ],
    [
      'not to be reached',
      'c.test',
      undefined,
      'x c.test: dial tcp: no such host',
      null,
      'gitlab_unreachable',
    ],
  ],
)('a host is asked that is %s', async (_which, host, own, said, asked, code) => {
  vi.stubEnv('GITLAB_HOST', own);
  const { run, calls } = glab(call => (call.startsWith('auth') ? said : { username: 'kim' }));
  const remoteHost = vi.fn(async () => host);
  const client = new GitLabClient(run, { remoteHost });
  // Two requests at once must share one lookup of the remote and one sign-in question; the counts
  // below would be 2 if each request started its own.
  const users = Promise.all([client.currentUser(), client.currentUser()]);
  if (code) await expect(users).rejects.toMatchObject({ code });
  else await users;
  // With GITLAB_HOST set, glab picks the host itself: the call carries no --hostname, and neither
  // the remote nor the sign-in is asked about.
  expect(calls.filter(call => !call.startsWith('auth'))).toEqual(asked ? [asked, asked] : []);
  expect(calls.filter(call => call.startsWith('auth')).length).toBe(own ? 0 : 1);
  expect(remoteHost).toHaveBeenCalledTimes(own ? 0 : 1);
});

test('glab is asked once whether it is signed in, about that host alone, until GitLab says that it is not', async () => {
  let ended = false;
  const { run, calls } = glab(call => {
    if (call.startsWith('auth')) return 'Logged in to long.test:80 as kim';
    return ended ? { problem: 'glab: 401 Unauthorized (HTTP 401)' } : { username: 'kim' };
  });
  // A new client for each request shows that the sign-in is remembered beyond a single client.
  const ask = () => new GitLabClient(run, { host: 'long.test:80' }).currentUser();
  // Taking the calls out of the list makes each count start from the previous one.
  const asked = () => calls.splice(0).filter(call => call.startsWith('auth'));
  await ask();
  await ask();
  expect(asked()).toEqual(['auth status --hostname long.test:80']);
  ended = true;
  // A 401 makes the connection forget the host, so the request after it has to ask about the
  // sign-in again.
  await expect(ask()).rejects.toThrow('glab auth login');
  ended = false;
  await ask();
  expect(asked()).toHaveLength(1);
});

test('whoever may not merge is signed in all the same', async () => {
  const { run } = glab(() => ({ problem: 'glab: 401 Unauthorized (HTTP 401)' }));
  // For a merge, a 401 means a missing right and must not send the user to sign in again.
  const merge = new GitLabClient(run).mergeMergeRequest(1, '', false);
  await expect(merge).rejects.toMatchObject({ code: 'glab_forbidden' });
});

test('groups are those of three levels, each with the highest', async () => {
  const group = (id: number, project_creation_level: string) => ({
    id,
    full_path: `g${id}`,
    project_creation_level,
  });
  const { run } = glab(call => {
    const all = [group(1, 'developer'), group(2, 'maintainer'), group(3, 'noone'), group(4, 'maintainer')];
    // The first query gets all four groups, the second only 2 and 3, and any other gets none.
    // Group 4 lets maintainers create projects but is missing from the second answer, so it ends
    // up with no rights, while group 3 allows no projects to anyone yet still allows subgroups.
    return call.includes('=30') ? all : call.includes('=40') ? all.slice(1, 3) : [];
  });
  const groups = await new GitLabClient(run).groups();
  const rights = groups.map(each => [
    each.id,
    each.canCreateProject,
    each.canCreateSubgroup,
    each.isMaintainer,
  ]);
  expect(rights).toEqual([
    [1, true, false, false],
    [2, true, true, true],
    [3, false, true, true],
    [4, false, false, false],
  ]);
});

test('the freshness of an Issue is that of its body, labels and state', () => {
  const token = (changes: object) =>
    freshnessToken(
      issueRecord({ title: 'a', description: 'b', labels: ['x', 'y'], state: 'opened', ...changes }),
    );
  // As computed elsewhere over {"body":"b","labels":["x","y"],"state":"opened"}.
  expect(token({})).toBe('sha256:f235bd02a24862e67597db58e72fe25ccd5c3df035425108ee7fa2ba5fc3dad0');
  // Neither the title nor the time of change counts, nor the order of the labels, nor a label that
  // is not text, such as 7.
  expect(token({ title: 'c', labels: ['y', 'x', 7], updated_at: 'z' })).toBe(token({}));
  const others = [{ description: 'c' }, { labels: ['x'] }, { state: 'closed' }].map(token);
  // Four different tokens show that body, labels and state each count by themselves.
  expect(new Set([token({}), ...others]).size).toBe(4);
});
