import { expect, test } from 'vitest';
import { withoutSecrets } from './secret-hints.ts';

test.each<[text: string, shown: string]>([
  // Addresses.
  ['postgresql://kim:s3cret@db.local:5432/prod is away', 'postgresql://kim:***@db.local:5432/prod is away'],
  ['mysql://kim@server:p@ss/w:rd?#@10.0.0.4:3306/db', 'mysql://kim@server:***@10.0.0.4:3306/db'],
  ['a://k:p%40ss@h:1,b://k:비밀/번호@h', 'a://k:***@h:1,b://k:***@h'],
  ['["redis://:p\'w@cache","kim@mail"]', '["redis://:***@cache","kim@mail"]'],
  ['kim:p/w@tcp(db:3306)/x', 'kim:***@tcp(db:3306)/x'],
  ['git+https://kim:pw@git.test/team/a.git@main', 'git+https://kim:***@git.test/team/a.git@main'],
  [`https://tok_${'a1'.repeat(9)}@git.test/a`, 'https://***@git.test/a'],
  ['HTTP 403: postgres://kim:s3cr', 'HTTP 403: postgres://kim:***'],
  ['https://h.test/v1?key=AIza1&region=kr&api_key=x', 'https://h.test/v1?key=***&region=kr&api_key=***'],
  // Options and headers.
  ['--api-key abc1 --port 80 --token=x', '--api-key *** --port 80 --token=***'],
  ["[ '--password', 'two words', '--port', '80' ]", "[ '--password', '***', '--port', '80' ]"],
  ['["--secret=x","--db-pass","y"]', '["--secret=***","--db-pass","***"]'],
  ['--header "Authorization: Bearer abc1" -v', '--header "Authorization: Bearer ***" -v'],
  ['authorization: token abc1', 'authorization: token ***'],
  ['X-Api-Key: abc1, Basic', 'X-Api-Key: ***, Basic'],
  // Variables, connection texts, JSON.
  ['(docker run -e API_KEY=abc)', '(docker run -e API_KEY=***)'],
  ['Server=db;User Id=kim;Pwd=a;b;Database=prod', 'Server=db;User Id=kim;Pwd=***;Database=prod'],
  ['{"password":"a \\" b","port":1,"token":12345}', '{"password":"***","port":1,"token":***}'],
  ['{"body":"{\\"password\\":\\"x\\",\\"id\\":1}"}', '{"body":"{\\"password\\":\\"***\\",\\"id\\":1}"}'],
  ['{ "token" : "a1" }', '{ "token" : "***" }'],
  ['"password": "cut of', '"password": "***'],
  [`password=') a', token:') b', "secret":",c"`, `password='***', token:'***', "secret":"***"`],
  [`getByLabel('Password:').first().fill("a1")`, `getByLabel('Password:'***`],
  [`getByLabel('Password:').fill(hunter2X9)`, `getByLabel('Password:'***`],
  [`getByLabel('Password:').fill('hunter2X9')`, `getByLabel('Password:'***`],
  ['- textbox "Password:": hunter2X9', '- textbox "Password:"***'],
])('%j is shown as %j, also the second time', (text, shown) => {
  expect(withoutSecrets(text)).toBe(shown);
  expect(withoutSecrets(shown)).toBe(shown);
});

test.each([
  'http://localhost:3000/@scope/a@1.2, "http://[::1]:80","a@b", ssh://git@host/x, img:latest@sha256:ab',
  '--ssl-key /etc/ssl/server1.key SSL_KEY=C:\\keys\\1.txt "private_key":"./certs/1" --token --port 80',
  'cannot be made from a URL with credentials: http://h.test/1',
  '--cache-key prod, {"key":"user:12"}, Duplicate key: a1, max_tokens: 4096, pass: 12, fail: 3',
  'API_KEY: missing; --api-key is required; token: ERR_EXPIRED; password authentication failed for "kim"',
  'unexpected token: "FORM" near line 1, expected token: x1',
  'password=null "token":"" --token <your token> --password %DB_PASSWORD% API_KEY=$API_KEY',
  'WWW-Authenticate: Bearer error="invalid_token"; secret === other; isToken: (token: string) => boolean',
  'unrecognized token: "#"; unexpected token: `a1`; go on with {"nextPageToken":"CAUQAA1"}',
  'no record with key=SHOP-12, no object with key="photos/a1.png"',
  '{"password":"is too short (minimum is 8 characters)","token":"expired","pwd":"숫자가 필요합니다"}',
  `getByLabel('Password:') resolved to 2\n{ name: "API key:" }).nth(1)\n'[title="Token:"]')\ngetByText('Secret:')`,
  `"[title='Token:']" failed: 30000ms exceeded (login.ts:12:5)\nlocator('text="Password:"') 클릭 실패`,
  'serve [--api-key API_KEY]; password: string; key_id: u8, token: u64; token = await readToken(1); "password": {"type":"string"}',
])('%j stays as it is', text => {
  expect(withoutSecrets(text)).toBe(text);
});

test('a bare word is hidden where it is known to be the secret', () => {
  const text = '--password tiger, password: missing, tiger.test';
  expect(withoutSecrets(text, value => value === 'tiger')).toBe(
    '--password ***, password: missing, tiger.test',
  );
});

// Were any of them read again and again, the test would not come to its end.
test.each([
  'token',
  'token="',
  '://a:',
  '://a:b@c',
  '@',
  '\\',
  '--key x ',
  'key:  ',
  "password='",
  'a.',
  ')',
  `'a pwd:')${' 1 ms'.repeat(30)}@`,
])('a long text of %j is no trouble', piece => {
  for (const start of ['', 'a://k:', '--key "', 'password=']) {
    withoutSecrets(start + piece.repeat(200_000 / piece.length));
  }
});
