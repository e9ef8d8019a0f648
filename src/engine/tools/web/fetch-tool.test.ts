import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { buildSync } from 'esbuild';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { startWebSite, type WebSite } from '../../../../practice/web-site/site.ts';
import { encodeText } from '../../../node/text-encoding.ts';
import { workerPrograms } from '../../worker-pool.ts';
import type { ToolContext } from '../types.ts';
import { sameSiteRedirect, webFetchTool } from './fetch-tool.ts';
import { resolvesToPrivateAddress } from './guarded-get.ts';

let site: WebSite;
beforeAll(async () => {
  site = await startWebSite();
  workerPrograms.folder = mkdtempSync(join(tmpdir(), 'oru-page-worker-'));
  const entryPoints = [join(__dirname, 'page-text.worker.ts')];
  buildSync({ entryPoints, outdir: workerPrograms.folder, bundle: true, platform: 'node', format: 'cjs' });
});
afterAll(async () => {
  rmSync(workerPrograms.folder, { recursive: true, force: true });
  await site.close();
});

const addresses: { [host: string]: string[] } = {
  'inner.example.com': ['93.184.216.34', '10.0.0.5'],
  'site.example.com': ['127.0.0.1'],
  'closed.example.com': ['127.0.0.1', '127.0.0.2'],
};
const tool = webFetchTool({ resolver: async host => addresses[host] ?? [] });

function fetchPage(
  url: string,
  access?: ToolContext['webfetchPrivate'],
  signal = new AbortController().signal,
) {
  const context = { signal, userAgent: 'test', ...(access ? { webfetchPrivate: access } : {}) };
  return tool.run({ url }, context as ToolContext).catch(error => (error as Error).message);
}

const pageText = `[처음](SITE/)
위로

# 설치 안내 & 도움말

먼저 **Node**를 설치하고 [내려받으세요](SITE/download?os=win).

- 하나
- 둘 \`npm start\`

\`\`\`
npm ci
  npm test
\`\`\`

a | b | 

[image: 화면 그림]`;

test('a page is read as a person would read it', async () => {
  const wanted = `# 설치 안내 & 도움말\n\n${pageText}`.replaceAll('SITE', site.url).replace('위로', '위로');
  const compact = (text: string) => text.replace(/\s+/g, ' ');
  for (const path of ['/guide', '/moved', '/gzip']) {
    expect(compact(await fetchPage(`${site.url}${path}`, 'approved'))).toBe(compact(wanted));
  }
});

test.each([
  ['/korean', /^한글$/],
  ['/mislabelled', /^한글$/],
  ['/unlabelled', /^한글$/],
  ['/slow', /^slow but sure$/],
  ['/broken', /^```\n/],
  ['/data', /^\{"a":1\}$/],
  ['/long', /\n\n\[truncated: 10000 more characters — the page is over the 50000-character limit\]$/],
  ['/huge', /^content too large \(more than 1048576 bytes\)/],
  ['/bomb', /^content too large/],
  ['/picture', /^unsupported content type "image\/png" \(binary or not text\)$/],
  ['/missing', /\/missing: HTTP 404$/],
  ['/circle', /^too many redirects \(more than 5\)$/],
  ['/away', /redirected to a different host: https:\/\/example.com\/page\nFetch that URL/],
  ['/hangul', /redirected to a different host: https:\/\/example.com\/%ED%95%9C%EA%B8%80\n/],
  ['/strange', /\/strange: HTTP 999$/],
  ['/upgrade', /\/upgrade: HTTP 101$/],
  ['/torn', /\/torn: aborted$/],
])('%s gives %s', async (path, answer) => {
  expect(await fetchPage(`${site.url}${path}`, 'approved')).toMatch(answer);
});

const inKorean = (text: string) => encodeText(text, 'cp949');
const withByte = (text: string) => Buffer.concat([Buffer.from(text), Buffer.of(0xb0)]);
/** "这是中文文本，用于测试编码" in the old Chinese encoding: each character is a Korean one, too. */
const chinese = Buffer.from('d5e2cac7d6d0cec4cec4b1bea3acd3c3d3dab2e2cad4b1e0c2eb', 'hex');
const feed = (charset: string) => `<?xml version="1.0" encoding="${charset}"?><rss>똠방각하</rss>`;

test.each<[type: string, body: Buffer, text: string]>([
  ['text/plain', inKorean('한글'), '한글'],
  ['text/csv; charset=utf-8', inKorean('이름,값\r\n똠방각하,1\r\n'), '이름,값\r\n똠방각하,1\r\n'],
  ['text/html', inKorean('<p>한글'), '한글'],
  ['text/html; charset=euc-kr', inKorean('<p>똠방각하'), '똠방각하'],
  ['application/rss+xml', inKorean(feed('euc-kr')), feed('euc-kr')],
  [
    'text/xml',
    Buffer.from('<?xml version="1.0" encoding="latin1"?>é', 'latin1'),
    '<?xml version="1.0" encoding="latin1"?>é',
  ],
  ['text/csv', Buffer.from('\ufeff한글', 'utf16le'), '한글'],
  // One wrong byte leaves the others as they are.
  ['application/atom+xml', withByte(feed('euc-kr')), `${feed('euc-kr')}\ufffd`],
  ['text/plain', withByte('각하'), '각하\ufffd'],
  ['text/plain', Buffer.from('don\x92t \x93K\xe4ufer\x94', 'latin1'), 'don\ufffdt \ufffdK\ufffdufer\ufffd'],
  ['text/plain', chinese, new TextDecoder().decode(chinese)],
  ['application/ld+json', Buffer.from('{}'), '{}'],
  ['application/javascript', Buffer.from('a()'), 'a()'],
  ['text/javascript', Buffer.from('a()'), 'a()'],
  ['image/svg+xml', Buffer.from('<svg/>'), 'unsupported content type "image/svg+xml" (binary or not text)'],
  ['application/wasm', Buffer.of(0), 'unsupported content type "application/wasm" (binary or not text)'],
])('a page in %s: %o', async (type, body, text) => {
  const fetchImpl = async () => new Response(Uint8Array.from(body), { headers: { 'content-type': type } });
  const context = { signal: new AbortController().signal, userAgent: '' } as ToolContext;
  const page = webFetchTool({ fetchImpl, resolver: async () => [] }).run({ url: 'http://a.com' }, context);
  expect(await page.catch(error => (error as Error).message)).toBe(text);
});

test.each([
  ['http://127.0.0.1/', undefined, 'refused: the address is a private'],
  ['http://127.0.0.1./', undefined, 'refused: the address is a private'],
  ['http://2130706433/', undefined, 'refused: the address is a private'],
  ['http://0177.1/', undefined, 'refused: the address is a private'],
  ['http://①②⑦.0.0.1/', undefined, 'refused: the address is a private'],
  ['http://example.com@10.0.0.5/', undefined, 'refused: the address is a private'],
  ['http://[::ffff:127.0.0.1]/', undefined, 'refused: the address is a private'],
  ['http://intranet/', undefined, 'refused: the address is a private'],
  ['http://LOCALHOST./', undefined, 'refused: the address is a private'],
  ['http://inner.example.com/', undefined, 'refused: the host name resolves to a private address'],
  ['http://inner.example.com/', 'bypass', 'refused: the host name resolves to a private address'],
  ['http://closed.example.com:1/', 'approved', 'closed.example.com:1/: connect ECONNREFUSED 127.0.0.'],
  ['ftp://example.com/', 'approved', 'unsupported URL "ftp://example.com/"'],
  ['nonsense', 'approved', 'unsupported URL "nonsense"'],
] as const)('%s (%s) reaches nobody', async (url, access, refusal) => {
  expect(await fetchPage(url, access)).toContain(refusal);
});

test('yolo mode reads the private address a URL names, and follows no redirect to another', async () => {
  expect(await fetchPage(`${site.url}/data`, 'bypass')).toBe('{"a":1}');
  const { port } = new URL(site.url);
  expect(await fetchPage(`http://site.example.com:${port}/data`, 'approved')).toBe('{"a":1}');
  expect(await fetchPage(`${site.url}/inside`, 'bypass')).toContain('redirected to a different host');
  const injected = webFetchTool({
    fetchImpl: async () => new Response(null, { status: 302, headers: { location: 'http://192.168.0.1/' } }),
    resolver: async () => ['93.184.216.34'],
  });
  const context = { signal: new AbortController().signal, userAgent: '' } as ToolContext;
  await expect(injected.run({ url: 'http://a.example.com' }, context)).rejects.toThrow(
    'refused: the redirect leads to a private address',
  );
});

test('a name that changes its mind after the question gains nothing', async () => {
  const answers = [['93.184.216.34'], ['::ffff:10.0.0.5']];
  const resolver = async () => answers.shift() ?? [];
  expect(await resolvesToPrivateAddress('turning.example.com', resolver)).toBe(false);
  const context = { signal: new AbortController().signal, userAgent: '' } as ToolContext;
  const call = webFetchTool({ resolver }).run({ url: 'http://turning.example.com/' }, context);
  await expect(call).rejects.toThrow('refused: the host name resolves to a private address');
});

test.each([['/silent'], ['/endless']])('a stop or 45 seconds end a call to %s', async path => {
  const stop = new AbortController();
  setTimeout(() => stop.abort(), 100);
  expect(await fetchPage(`${site.url}${path}`, 'approved', stop.signal)).toBe('cancelled');

  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const call = fetchPage(`${site.url}${path}`, 'approved');
  await vi.advanceTimersByTimeAsync(45_000);
  vi.useRealTimers();
  expect(await call).toBe(`${site.url}${path}: no answer within 45 s`);
});

test.each([
  ['http://a.com/', 'https://A.com/x', true],
  ['http://a.com:8080/', 'https://a.com/', false],
  ['https://a.com/', 'http://a.com/', false],
  ['https://a.com/', 'https://a.com:443/', true],
  ['https://a.com/', 'https://www.a.com/', false],
])('%s to %s stays on the site: %s', (from, to, same) => {
  expect(sameSiteRedirect(new URL(from), new URL(to))).toBe(same);
});
