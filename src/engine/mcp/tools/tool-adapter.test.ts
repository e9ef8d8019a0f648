/*
 * Runs adapted MCP tools from call to answer against a fake transport under a real McpConnection,
 * so the handshake and the error paths run as they do in the engine. Each test picks what the
 * server answers, calls the tool through a test project and compares the string the agent would
 * see. Failures come back as strings starting with "ToolError: ", so they are matched like
 * answers.
 */
import { expect, test } from 'vitest';
import { testProject } from '../../../../testing/project.ts';
import type { ToolContext } from '../../tools/types.ts';
import { McpConnection } from '../connection.ts';
import { type AdaptedServer, adaptMcpTool } from './tool-adapter.ts';

const png = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==',
  'base64',
);

/** A server whose tools give back what they were called with. */
function fakeServer(answer: (input: object) => { text: string; isError?: boolean }): AdaptedServer {
  // One object serves as the transport whenever the connection opens one, and it holds no state
  // between requests.
  const transport = {
    lost: false,
    setProtocolVersion() {},
    notify: async () => {},
    close: async () => {},
    request: async ({ params }: { params?: object }) => {
      // Requests without arguments, such as the handshake, reach `answer` as an empty object, so
      // an `answer` that records calls has to tell the two apart.
      const { text, isError } = answer((params as { arguments?: object }).arguments ?? {});
      return { result: { content: [{ type: 'text', text }], isError } };
    },
  };
  const client = { name: 'test', version: '1' };
  const connection = new McpConnection({ open: () => transport, client, limitMs: 1_000 });
  return { name: 's', connection, bugDefaults: null, devSpace: false, dispatchLike: false };
}

test('a bug report gets its images and defaults, or is not sent', async () => {
  const sent: object[] = [];
  const server = fakeServer(input => {
    if (Object.keys(input).length > 0) sent.push(input); // Not the handshake.
    return { text: 'ok' };
  });
  const bugDefaults = { product: 'oru', version: '1.2', os: 'Windows 11' };
  const imageFields = { properties: { data: {} }, required: ['data'] };
  const inputSchema = { properties: { images: { description: 'Pictures.', items: imageFields } } };
  const tool = adaptMcpTool(
    { ...server, bugDefaults },
    { name: 'bug_report', description: 'Reports. ', inputSchema },
  );
  expect(tool.description).toMatch(/^Reports\. Use this tool, and only this one/);
  expect(tool.parameters).toMatchObject({
    properties: { images: { description: /^Pictures\. Or/, items: { properties: { path: {}, image: {} } } } },
  });
  const project = testProject({ 'a.png': png, 'b.txt': 'text', 'secret.png': png });
  // Only image 2 exists, so a token with number 3 stands for one that was never attached.
  const attachedImage = (number: number) =>
    number === 2 ? { mediaType: 'image/png', data: png.toString('base64') } : null;
  const more = {
    attachedImage,
    // Whatever is prepared becomes "small", which shows below which images went through this step.
    prepareImage: async () => ({ data: 'small', mediaType: 'image/png' }),
    readDenied: (path: string) => path.includes('secret'),
  } as unknown as Partial<ToolContext>;
  const report = (...images: object[]) => project.call(tool, { title: 't', images }, more);

  // Each refusal names the faulty image by its index. One is enough to hold back the whole report:
  // in the second call images[0] is fine and still nothing goes out.
  expect(await report({ path: 'b.txt' })).toMatch(/^ToolError: bug_report: images\[0\]: .*nothing was sent$/);
  expect(await report({ path: 'a.png' }, { path: 'secret.png' })).toMatch(
    'images[1]: image secret.png: denied',
  );
  expect(await report({ image: '[Image #3]' })).toMatch('no image [Image #3] was attached');
  expect(await report({ image: `[${' '.repeat(8_000)}x` })).toMatch('not an [Image #N] token');
  expect(await report({}, {}, {}, {})).toMatch('at most 3 images, got 4');
  expect(await project.call(tool, {}, { ...more, signal: AbortSignal.abort() })).toBe('ToolError: cancelled');
  expect(sent).toEqual([]);

  expect(await report({ path: 'a.png' }, { image: '[Image #2]' }, { data: 'own' })).toBe('ok');
  // The file and the attached image both come out prepared, while an entry that brings its own
  // `data` stays as given.
  const image = { mime_type: 'image/png', data: 'small' };
  expect(sent).toEqual([{ title: 't', ...bugDefaults, images: [image, image, { data: 'own' }] }]);
  // A report that names its own product gets none of the defaults, not even the version and os it
  // leaves out.
  await project.call(tool, { product: 'other' }, more);
  expect(sent[1]).toEqual({ product: 'other' });
});

// In the second row 49,990 dashes and "password=" make 49,999 characters, so the cut at 50,000
// leaves a single x of the password and 8 more are counted. That one x must be masked too.
test.each([
  ['no way to a://kim:pw1@db:1', 'no way to a://kim:***@db:1'],
  [`${'-'.repeat(49_990)}password=${'x'.repeat(9)}`, /-password=\*\*\*\n\n\[truncated: 8 more/],
])('an error of a tool names no password, also where it is cut', async (text, told) => {
  const tool = adaptMcpTool(
    fakeServer(() => ({ text, isError: true })),
    { name: 'query', description: '', inputSchema: {} },
  );
  expect(await testProject().call(tool, {})).toMatch(told);
});

test('refusals of the request space come with a hint, long answers are cut', async () => {
  const take = { name: 'dev_take', description: 'Takes.', inputSchema: { properties: { limit: {} } } };
  const refusing = fakeServer(() => ({ text: 'error at /limit: above maximum', isError: true }));
  const project = testProject();
  const tool = adaptMcpTool({ ...refusing, devSpace: true }, take);
  expect(await project.call(tool, {})).toBe(
    'ToolError: MCP tool dev_take error: error at /limit: above maximum — limit은 1~5다: limit 5로 다시 부르고, 5건보다 적게 올 때까지 이어서 부른다',
  );
  // Each emoji takes two UTF-16 units. The 50,002 of them are 100,004 units long, yet 50,000 are
  // kept whole and 2 counted as cut.
  const long = adaptMcpTool(
    fakeServer(() => ({ text: '😀'.repeat(50_002) })),
    take,
  );
  expect(await project.call(long, {})).toBe(
    `${'😀'.repeat(50_000)}\n\n[truncated: 2 more characters — the MCP tool result exceeded the 50000-character output cap]`,
  );
});
