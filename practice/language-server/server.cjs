// A small language server: every line that holds "error" or "warning" is a problem, and "info" names the language. Words
// in the command line make it awkward: asks (without reading the replies), silent, refuses, dies (at the first
// document), slow (500 ms), late (2 s), typescript (at each change it publishes every open document, but none that was
// and stays without problems), modules ("import" of a file that it has not heard of is a problem), and behind
// (at each change it first publishes the replaced text once more).
const { readdirSync } = require('node:fs');
const { basename } = require('node:path');
const { fileURLToPath } = require('node:url');

const awkward = new Set(process.argv.slice(2));
const severities = { error: 1, warning: 2, info: 3 };
/** By address: language, text, and whether it had problems when they were published last. */
const open = new Map();
const modules = new Set();
let buffered = Buffer.alloc(0);

function send(message) {
  const body = Buffer.from(JSON.stringify({ jsonrpc: '2.0', ...message }));
  process.stdout.write(`Content-Length: ${body.length}\r\n\r\n`);
  process.stdout.write(body);
}

function problems({ languageId, text }) {
  return text.split('\n').flatMap((line, number) => {
    const missing = awkward.has('modules') && /^import (.*)/.exec(line);
    const word = missing
      ? !modules.has(missing[1]) && [line, 'error']
      : /\b(error|warning|info)\b/.exec(line);
    if (!word) return [];
    const place = { line: number, character: word.index ?? 0 };
    const message = word[1] === 'info' ? languageId : ` ${line.trim()} `;
    const range = { start: place, end: place };
    return [{ range, severity: severities[word[1]], source: 'practice', message }];
  });
}

function check(changed, isReplaced = false) {
  if (awkward.has('dies')) process.exit(3);
  if (awkward.has('asks')) {
    process.stdin.pause();
    for (let number = 0; number < 100; number += 1)
      send({ id: `${number}${'x'.repeat(100_000)}`, method: 'ask' });
    setInterval(() => {}, 1_000);
  }
  const wait = isReplaced ? 0 : awkward.has('late') ? 2000 : awkward.has('slow') ? 500 : 0;
  for (const [uri, document] of open) {
    if (!awkward.has('typescript') && uri !== changed) continue;
    const diagnostics = problems(document);
    const isQuiet = awkward.has('typescript') && diagnostics.length === 0 && !document.hadProblems;
    document.hadProblems = diagnostics.length > 0;
    const message = {
      method: 'textDocument/publishDiagnostics',
      params: { uri, version: document.version, diagnostics },
    };
    if (!isQuiet) setTimeout(send, wait, message);
  }
}

const handlers = {
  initialize({ id, params }) {
    for (const { uri } of params.workspaceFolders ?? []) {
      for (const name of readdirSync(fileURLToPath(uri))) modules.add(name);
    }
    if (awkward.has('silent')) return;
    if (awkward.has('refuses')) send({ id, error: { code: -1, message: 'no project here' } });
    else send({ id, result: { capabilities: { textDocumentSync: 1 } } });
  },
  'textDocument/didOpen': ({ params: { textDocument } }) => {
    open.set(textDocument.uri, { ...textDocument, hadProblems: false });
    check(textDocument.uri);
  },
  'textDocument/didChange': ({ params }) => {
    const { uri, version } = params.textDocument;
    if (awkward.has('behind')) check(uri, true);
    Object.assign(open.get(uri), { version, text: params.contentChanges.at(-1).text });
    check(uri);
  },
  'textDocument/didClose': ({ params }) => open.delete(params.textDocument.uri),
  'workspace/didChangeWatchedFiles': ({ params }) => {
    for (const { uri, type } of params.changes) modules[type === 3 ? 'delete' : 'add'](basename(uri));
  },
  shutdown: ({ id }) => send({ id, result: null }),
  exit: () => process.exit(0),
};

process.stdin.on('data', chunk => {
  buffered = Buffer.concat([buffered, chunk]);
  for (;;) {
    const end = buffered.indexOf('\r\n\r\n');
    if (end < 0) return;
    const length = Number(/Content-Length: (\d+)/.exec(buffered.toString('latin1', 0, end))[1]);
    if (buffered.length < end + 4 + length) return;
    const message = JSON.parse(buffered.toString('utf8', end + 4, end + 4 + length));
    buffered = buffered.subarray(end + 4 + length);
    handlers[message.method]?.(message);
  }
});
process.stdin.on('end', () => process.exit(0));
