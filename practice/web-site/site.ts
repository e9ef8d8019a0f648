import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { gzipSync } from 'node:zlib';

export type WebSite = { url: string; close(): Promise<void> };

const guide = `<!doctype html><html lang="ko"><head><title>설치 안내 &amp; 도움말</title>
<style>p { color: red }</style></head><body><nav><a href="/">처음</a> <a href="#top">위로</a></nav>
<h1>설치 안내 &amp; 도움말</h1><p>먼저 <b>Node</b>를 설치하고 <a href="download?os=win">내려받으세요</a>.</p>
<ul><li>하나</li><li>둘 <code>npm start</code></li></ul>
<pre><span>npm ci</span>
  npm test</pre><table><tr><td>a</td><td>b</td></tr></table><img src="x.png" alt="화면 그림">
<script>document.write('<p>no</p>')</script></body></html>`;

type Page = (response: ServerResponse, here: string) => void;

const html = (text: string | Buffer, more: { [name: string]: string } = {}): Page => {
  return response => response.writeHead(200, { 'content-type': 'text/html', ...more }).end(text);
};
const redirect = (to: (here: string) => string): Page => {
  return (response, here) => response.writeHead(302, { location: to(here) }).end();
};

/** Pages that a real web is full of, one for each way a page can be awkward. */
const pages: { [path: string]: Page } = {
  '/guide': html(guide),
  '/korean': html(Buffer.from('3c703ec7d1b1db3c2f703e', 'hex'), {
    'content-type': 'text/html; charset=euc-kr',
  }),
  '/gzip': html(gzipSync(guide), { 'content-encoding': 'gzip' }),
  '/bomb': html(gzipSync(Buffer.alloc(50_000_000)), { 'content-encoding': 'gzip' }),
  '/long': html('가'.repeat(60_000)),
  '/huge': html('x'.repeat(2_000_000)),
  '/broken': html(`${'<a href="'.repeat(50_000)}${'<h1><pre>'.repeat(20_000)}`),
  '/picture': response => response.writeHead(200, { 'content-type': 'image/png' }).end('png'),
  '/missing': response => response.writeHead(404, { 'content-type': 'text/html' }).end('<p>not here</p>'),
  '/data': response => response.writeHead(200, { 'content-type': 'application/json' }).end('{"a":1}'),
  '/moved': redirect(() => '/guide'),
  '/circle': redirect(() => '/circle'),
  '/away': redirect(() => 'https://example.com/page'),
  '/inside': redirect(() => 'http://192.168.0.1/admin'),
  '/silent': () => {},
  '/endless': response => {
    response.writeHead(200, { 'content-type': 'text/plain' });
    const timer = setInterval(() => response.write('more\n'), 20);
    response.on('close', () => clearInterval(timer));
  },
};

export async function startWebSite(port = 0): Promise<WebSite> {
  const server = createServer((request, response) => {
    const { pathname } = new URL(request.url ?? '/', 'http://site');
    const page = pages[pathname];
    if (page) page(response, `http://${request.headers.host}`);
    else response.writeHead(404).end('no such page');
  });
  await new Promise<void>(resolve => server.listen(port, '127.0.0.1', resolve));
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    close: () =>
      new Promise(resolve => {
        server.closeAllConnections();
        server.close(() => resolve());
      }),
  };
}
