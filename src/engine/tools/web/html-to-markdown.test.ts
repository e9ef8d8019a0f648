/*
 * Checks the HTML to Markdown conversion from outside, through htmlToMarkdown alone. The first
 * table pairs small pages, many of them broken, with the exact Markdown expected. The second feeds
 * about a million characters of one repeated fragment and checks only the time, so it catches
 * steps whose cost grows with the square of the input.
 */
import { expect, test } from 'vitest';
import { htmlToMarkdown } from './html-to-markdown.ts';

/**
 * Left without its closing bracket, because a case ends it either with ")" or with ": ", the frame
 * addresses and ")".
 */
const noText = '(the HTML of this page holds no text; scripts were not run, and frames were not loaded';

test.each([
  [
    'an icon in a link',
    '<title>T</title><a href="/a"><svg><title>Logo</title></svg>x</a>',
    '# T\n\n[x](http://a/a)',
  ],
  [
    'a gap without a blank',
    '<h2>하나<br>둘</h2><a href=b><p>c</p><p>d</p></a>',
    '## 하나 둘\n\n[c d](http://a/b)',
  ],
  ['lines by tags', '<pre>one<br>two</pre>', '```\none\ntwo\n```'],
  [
    'an anchor without an end',
    '<a name=top><p>one</p><p>two <a href=c>c</a></p>',
    'one\n\ntwo [c](http://a/c)',
  ],
  ['a quote too many', '<p class="a"">one</p><p class="b">two</p>', 'one\n\ntwo'],
  ['a value that looks like an attribute', '<a title="no href=x" href="y">z</a>', '[z](http://a/y)'],
  ['an image within its page', `<img src="data:${'A'.repeat(9_000)}" alt="그림">`, '[image: 그림]'],
  ['a head without an end', '<head><title>T</title><body><p>x', '# T\n\nx'],
  ['half a character', '&#xD83D;&#128512;&#0;&copy;&other;', '\ufffd😀&#0;©&other;'],
  [
    'a page that a script draws',
    '<title>T</title><h1><img></h1><div id=a></div><script>x</script>',
    `# T\n\n${noText})`,
  ],
  [
    'a page in a frame',
    '<table><tr><td><iframe></iframe><iframe src="b?c&amp;d"></iframe><td></td></table>',
    `${noText}: http://a/b?c&d)`,
  ],
  [
    'a page of frames',
    '<frameset><frame src=b><frame src="about:blank"><frame src=//c/></frameset><noframes><p>No frames?</noframes>',
    `${noText}: http://a/b, http://c/)`,
  ],
  [
    'a frame beside scripts',
    '<noscript><iframe src=b></iframe></noscript><!--<iframe src=c></iframe>--><iframe src=d></iframe>',
    `${noText}: http://a/d)`,
  ],
  [
    'links in headings',
    '<title>T</title><h1><a href=/>T</a></h1><h3>1. <a href="b">c &amp;lt; d</a><a href="#e">#</a></h3>',
    '# [T](http://a/)\n\n### 1. [c &lt; d](http://a/b)#',
  ],
  ['powers', '<h2>10<sup>24</sup></h2>10<sup>-3</sup> H<sub>2</sub>O', '## 10^24\n\n10^-3 H2O'],
  ['less and more', '1 < 2 <3 <!-- <p> --><!doctype x>', '1 < 2 <3'],
])('%s', (_name, html, markdown) => {
  expect(htmlToMarkdown(html, 'http://a/')).toBe(markdown);
});

// Mostly openings that never close, where a search to the end of the page could start again at
// each one. In the test names %j prints the piece as JSON, which keeps a line feed visible.
test.each([
  ['', '<a href="'],
  ['', '<h1>'],
  ['', '<title>'],
  ['', '<script>'],
  ['', '<!--'],
  ['', '&#'],
  ['', "<b '"],
  ['', '<a>x</a'],
  ['', ' \n'],
  ['', '< '],
  ['<pre>', '\n'],
  ['<a href', ' '],
])('a megabyte of %s%j takes a moment, not hours', (start, piece) => {
  const began = performance.now();
  htmlToMarkdown(`${start}${piece.repeat(1_000_000 / piece.length)}></pre></a>`, 'http://a');
  // The bound is wide so that a slow machine passes, while quadratic work on a million characters
  // would still exceed it.
  expect(performance.now() - began).toBeLessThan(20_000);
});
