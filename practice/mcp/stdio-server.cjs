// An MCP server as a program: one JSON message a line.
const { createInterface } = require('node:readline');
const { answer, nonsense } = require('./tools.cjs');

const send = message => process.stdout.write(`${JSON.stringify({ jsonrpc: '2.0', ...message })}\n`);

function repeat(text) {
  process.stdout.write(text, () => repeat(text));
}

const awkward = {
  die() {
    console.error('\x1b[31mout of memory\x1b[0m');
    process.exit(3);
  },
  flood: () => repeat('x'.repeat(1_000_000)),
  chatter: () => repeat('{ still working\n'.repeat(50_000)),
  nonsense: id => process.stdout.write(`${nonsense(id).join('\n')}\n`),
};

// One that is silent does not even end when its input does.
if (process.argv.includes('silent')) setInterval(() => {}, 1000);
else {
  console.log('Practice server ready (this line is no JSON)');
  const input = createInterface({ input: process.stdin });
  input.on('close', () => process.exit());
  input.on('line', line => {
    const { id, method, params } = JSON.parse(line);
    if (id === undefined || !method) return;
    const act = awkward[params?.name];
    const result = act ? act(id) : answer(method, params);
    if (result && !act) send({ id, result });
  });
}
