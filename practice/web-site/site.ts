/*
 * Serves awkward web pages on this machine, to try out a program that fetches and reads pages. A
 * request's path picks a function from one table, and that function alone decides what is sent: a
 * normal answer, raw bytes on the socket, a slow or endless body, or nothing at all. Pages keep no
 * state between requests, and a path outside the table gets a 404.
 */
import { createServer, type ServerResponse } from 'node:http';
import { gzipSync } from 'node:zlib';
import { serve } from '../serve.ts';

export type WebSite = { url: string; close(): Promise<void> };

/**
 * Has a relative link on purpose: from `/guide`, `download?os=win` leads to `/download?os=win`.
 */
const guide = `<!doctype html><html lang="ko"><head><title>설치 안내 &amp; 도움말</title>
<style>p { color: red }</style></head><body><nav><a href="/">처음</a> <a href="#top">위로</a></nav>
<h1>설치 안내 &amp; 도움말</h1><p>먼저 <b>Node</b>를 설치하고 <a href="download?os=win">내려받으세요</a>.</p>
<ul><li>하나</li><li>둘 <code>npm start</code></li></ul>
<pre><span>npm ci</span>
  npm test</pre><table><tr><td>a</td><td>b</td></tr></table><img src="x.png" alt="화면 그림">
<script>document.write('<p>no</p>')</script></body></html>`;

type Page = (response: ServerResponse) => void;

/**
 * `more` is spread last, so a page can replace the content type, as `/korean` does, or add an
 * encoding, as `/gzip` does.
 */
const html = (text: string | Buffer, more: { [name: string]: string } = {}): Page => {
  return response => response.writeHead(200, { 'content-type': 'text/html', ...more }).end(text);
};
/** An answer that no well-behaved server gives. */
const raw = (text: string): Page => {
  // Goes past `response` to the socket, so the text must bring its own status line, headers and
  // blank line. Ending the socket is what leaves `/torn` with 4 of its promised 100 bytes.
  return response => response.socket?.end(text);
};
/** "한글" in the old Korean encoding. */
const korean = Buffer.from('c7d1b1db', 'hex');
/**
 * Joined as bytes, because in a string the Korean part would be sent as UTF-8.
 */
const koreanPage = (head: string) => Buffer.concat([Buffer.from(head), korean]);
const redirect = (to: string): Page => {
  return response => response.writeHead(302, { location: to }).end();
};

/** Pages that a real web is full of, one for each way a page can be awkward. */
const pages: { [path: string]: Page } = {
  '/guide': html(guide),
  '/korean': html(koreanPage('<p>'), { 'content-type': 'text/html; charset=euc-kr' }),
  '/mislabelled': html(koreanPage('<meta charset="euc-kr"><p>'), {
    'content-type': 'text/html; charset=utf-8',
  }),
  '/unlabelled': html('<p>한글', { 'content-type': 'text/html; charset=iso-8859-1' }),
  '/gzip': html(gzipSync(guide), { 'content-encoding': 'gzip' }),
  '/bomb': html(gzipSync(Buffer.alloc(50_000_000)), { 'content-encoding': 'gzip' }),
  '/long': html('가'.repeat(60_000)),
  '/huge': html('x'.repeat(2_000_000)),
  // Costs a careless reader hours.
  '/broken': html(`<pre>${'\n'.repeat(500_000)}.</pre>${'< '.repeat(250_000)}>`),
  '/drawn': html('<title>한글</title><div id="root"></div><script>document.write("글")</script>'),
  '/picture': response => response.writeHead(200, { 'content-type': 'image/png' }).end('png'),
  '/missing': response => response.writeHead(404, { 'content-type': 'text/html' }).end('<p>not here</p>'),
  '/data': response => response.writeHead(200, { 'content-type': 'application/json' }).end('{"a":1}'),
  '/moved': redirect('/guide'),
  '/circle': redirect('/circle'),
  '/away': redirect('https://example.com/page'),
  '/letter': redirect('mailto:kim@example.com'),
  '/inside': redirect('http://192.168.0.1/admin'),
  '/hangul': raw('HTTP/1.1 302 Found\r\nLocation: https://example.com/한글\r\n\r\n'),
  '/strange': raw('HTTP/1.1 999 Go away\r\n\r\n'),
  '/upgrade': raw('HTTP/1.1 101 Switching\r\nUpgrade: other\r\nConnection: upgrade\r\n\r\n'),
  '/torn': raw('HTTP/1.1 200 OK\r\nContent-Length: 100\r\n\r\nhalf'),
  '/silent': () => {},
  '/slow': response => {
    // The first part goes out at once and the rest 300 ms later, so a reader that stops at the
    // first chunk gets only `slow `.
    response.writeHead(200, { 'content-type': 'text/plain' }).write('slow ');
    setTimeout(() => response.end('but sure'), 300);
  },
  '/endless': response => {
    response.writeHead(200, { 'content-type': 'text/plain' });
    const timer = setInterval(() => response.write('more\n'), 20);
    // This body has no end of its own; without this the timer would go on after the reader has
    // left.
    response.on('close', () => clearInterval(timer));
  },
};

export async function startWebSite(port = 0): Promise<WebSite> {
  const server = createServer((request, response) => {
    // Drops the query, so `/guide?x=1` still finds `/guide`.
    const { pathname } = new URL(request.url ?? '/', 'http://site');
    const page = pages[pathname];
    if (page) page(response);
    else response.writeHead(404).end('no such page');
  });
  const { port: given, close } = await serve(server, port);
  return {
    url: `http://127.0.0.1:${given}`,
    close,
  };
}
