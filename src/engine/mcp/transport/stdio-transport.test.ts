/*
 * Runs a real Node process that writes a given text to its error output and exits with status 2,
 * then checks how McpStdioTransport words the rejection of the request still waiting. Each row
 * pairs raw output with the words expected after the status.
 */
import { tmpdir } from 'node:os';
import { expect, test } from 'vitest';
import { McpStdioTransport } from './stdio-transport.ts';

const retrying = 'ConnectionError: licence server: refused, retrying';
/**
 * The transport strips such frames only at the end of the output; in the second row they drop out
 * because just the last three non-blank lines are kept.
 */
const frames = '    at main (/srv/a.js:1:2)\n    at /srv/a.js:9:1';

test.each([
  ['its last words', `${retrying}\nfatal: license expired\n`, `${retrying} / fatal: license expired`],
  [
    'three lines of them',
    `${retrying}\n${frames}\na\n\nb\nfatal: license expired\n`,
    'a / b / fatal: license expired',
  ],
  ['an error at the end', 'starting\nValueError: no key\n', 'ValueError: no key'],
  [
    'an error with its stack',
    `${retrying}\nError: no key\n${frames} {\n  code: 'X'\n}\n\nNode.js v20.1.0\n`,
    'Error: no key',
  ],
  [
    'an error of several lines',
    `starting\nError: no key\nask Kim\n${frames}\n`,
    'starting / Error: no key / ask Kim',
  ],
  [
    'how it is called',
    'usage: serve\n  --key KEY\n  --port PORT\n',
    'usage: serve / --key KEY / --port PORT',
  ],
  ['nothing', '', ''],
])('a server that has ended is explained by %s', async (_, errorOutput, words) => {
  // Exiting from the write's callback hands the text over first.
  const script = `process.stderr.write(${JSON.stringify(errorOutput)}, () => process.exit(2))`;
  const launch = { file: process.execPath, args: ['-e', script], env: {}, cwd: tmpdir(), verbatim: false };
  const asked = new McpStdioTransport(launch).request({ jsonrpc: '2.0', id: 1, method: 'initialize' });
  const message = `the server exited (status 2)${words && `: ${words}`}`;
  await expect(asked).rejects.toMatchObject({ message });
});
