// An MCP server as a program: one JSON message a line.
const { createInterface } = require('node:readline');
const { answer } = require('./tools.cjs');

const send = message => process.stdout.write(`${JSON.stringify({ jsonrpc: '2.0', ...message })}\n`);

if (process.argv.includes('silent')) setInterval(() => {}, 1000);
else {
  console.log('Practice server ready (this line is no JSON)');
  createInterface({ input: process.stdin }).on('line', line => {
    const { id, method, params } = JSON.parse(line);
    if (id === undefined) return;
    if (params?.name === 'die') {
      console.error('out of memory');
      process.exit(3);
    }
    if (params?.name === 'flood') {
      const piece = 'x'.repeat(1_000_000);
      const more = () => process.stdout.write(piece, more);
      more();
      return;
    }
    const result = answer(method, params);
    if (result) send({ id, result });
  });
}
