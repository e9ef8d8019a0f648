// A small language server: every line that holds "error" or "warning" is a problem. Words in the command
// line make it awkward: silent, refuses, dies (at the first document), slow (500 ms), late (2 s).
const awkward = new Set(process.argv.slice(2));
let buffered = Buffer.alloc(0);

function send(message) {
  const body = Buffer.from(JSON.stringify({ jsonrpc: '2.0', ...message }));
  process.stdout.write(`Content-Length: ${body.length}\r\n\r\n`);
  process.stdout.write(body);
}

function problems(text) {
  return text.split('\n').flatMap((line, number) => {
    const word = /\b(error|warning)\b/.exec(line);
    if (!word) return [];
    const place = { line: number, character: word.index };
    const severity = word[1] === 'error' ? 1 : 2;
    return [
      { range: { start: place, end: place }, severity, source: 'practice', message: ` ${line.trim()} ` },
    ];
  });
}

function check(uri, text) {
  if (awkward.has('dies')) process.exit(3);
  const wait = awkward.has('late') ? 2000 : awkward.has('slow') ? 500 : 0;
  const params = { uri, diagnostics: problems(text) };
  setTimeout(() => send({ method: 'textDocument/publishDiagnostics', params }), wait);
}

const handlers = {
  initialize({ id }) {
    if (awkward.has('silent')) return;
    if (awkward.has('refuses')) send({ id, error: { code: -1, message: 'no project here' } });
    else send({ id, result: { capabilities: { textDocumentSync: 1 } } });
  },
  'textDocument/didOpen': ({ params }) => check(params.textDocument.uri, params.textDocument.text),
  'textDocument/didChange': ({ params }) => check(params.textDocument.uri, params.contentChanges.at(-1).text),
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
