/*
 * Builds the complete HTML text of a dialog window. Bodies are written with the `html` template
 * tag, which escapes plain values and lets `Markup` through, so nested templates are not escaped
 * twice. `dialogPage` then puts the shared style, the keyboard script and a content policy around
 * such a body and gives back a plain string.
 */
import { createHash } from 'node:crypto';
import { coloursPath } from './dialogs.ts';

/** Markup that needs no escaping any more. */
export class Markup {
  readonly text: string;

  constructor(text: string) {
    this.text = text;
  }
}

type Piece = string | number | Markup | Markup[] | null | false;

/** Markup with everything put into it escaped, unless it is markup itself. */
export function html(parts: TemplateStringsArray, ...pieces: Piece[]): Markup {
  // Passing the parts as `raw` makes `String.raw` a plain interleaver of the fixed text and the
  // rendered pieces.
  return new Markup(String.raw({ raw: parts }, ...pieces.map(rendered)));
}

/**
 * Null and false vanish, so templates can write `condition && html...`, while the number 0 still
 * shows as "0". Text such as `a<b` becomes `a&#60;b`. Single quotes stay as they are, so an
 * attribute that takes a piece has to stand in double quotes.
 */
function rendered(piece: Piece): string {
  if (piece === null || piece === false) return '';
  if (piece instanceof Markup) return piece.text;
  if (Array.isArray(piece)) return piece.map(({ text }) => text).join('');
  return String(piece).replace(/[&<>"]/g, character => `&#${character.charCodeAt(0)};`);
}

const style = `
* { box-sizing: border-box; }
body { margin: 0; background: var(--panel); color: var(--text); word-break: keep-all; overflow-wrap: anywhere;
  font: 13px/1.6 "Pretendard", "Malgun Gothic", "Noto Sans KR", "Noto Sans CJK KR", sans-serif; }
button, input { font: inherit; color: inherit; }
:focus-visible { outline: 2px solid var(--accent); outline-offset: 1px; }
h1 { font-size: 14px; font-weight: 600; margin: 0; }
button { background: none; border: 1px solid var(--line-strong); border-radius: 6px; padding: 5px 14px; white-space: nowrap; }
button:hover { background: var(--hover); }
.primary { background: var(--accent); color: var(--accent-ink); border-color: var(--accent); font-weight: 600; }
.primary:hover { background: var(--accent-hover); }
.buttons { display: flex; flex-wrap: wrap; justify-content: flex-end; gap: 8px; }
svg { width: 16px; height: 16px; fill: none; stroke: currentColor; stroke-width: 1.7; stroke-linecap: round;
  stroke-linejoin: round; flex: none; }
`;

// Arrow keys and first letters walk through the rows; a box grows to hold its text.
const script = `
const rows = [...document.querySelectorAll('[data-row]')];
const click = selector => document.querySelector(selector)?.click();
addEventListener('keydown', event => {
  if (event.key === 'Escape') return click('[data-cancel]');
  const at = rows.indexOf(document.activeElement);
  const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
  let next = step && rows[at + step];
  if (at > 0 && event.key.length === 1 && event.key !== ' ' && !event.ctrlKey) {
    const named = row => row.dataset.row.toLowerCase().startsWith(event.key.toLowerCase());
    next = [...rows.slice(at + 1), ...rows.slice(1)].find(named);
  }
  if (!next) return;
  event.preventDefault();
  next.focus();
});
addEventListener('click', event => {
  const button = event.target.closest('[data-to]');
  if (button) location.search = button.dataset.to;
});
addEventListener('dblclick', event => event.target.closest('label') && click('#choose'));
const first = document.querySelector('[autofocus]');
first?.focus();
first?.select?.();
const missing = document.documentElement.scrollHeight - innerHeight;
if (document.body.dataset.grows && missing > 0) resizeBy(0, Math.min(missing, screen.availHeight - outerHeight));
`;
/**
 * The browser hashes the exact text between the script tags, so the script must go into the page
 * unescaped and without added white space, or it will not run.
 */
const scriptHash = createHash('sha256').update(script).digest('base64');
const policy = `default-src 'none'; style-src 'self' 'unsafe-inline'; script-src 'sha256-${scriptHash}'; form-action 'self'; base-uri 'none'`;

/**
 * The title is escaped, but `ownStyle` goes in as it is and must be fixed CSS. It follows the
 * shared style, so its rules win at equal weight. The body brings its own `<body>` tag; the script
 * comes after it because it looks up rows and the autofocus element at once.
 */
export function dialogPage(title: string, ownStyle: string, body: Markup): string {
  return html`<!doctype html>
<html lang="ko"><head><meta charset="utf-8">
<meta http-equiv="content-security-policy" content="${policy}">
<title>${title}</title><link rel="stylesheet" href="${coloursPath}"><style>${new Markup(style + ownStyle)}</style></head>
${body}
<script>${new Markup(script)}</script></html>`.text;
}
