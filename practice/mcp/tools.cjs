// What both practice servers offer, and the ways in which they can be awkward.
const tools = [
  {
    name: 'add',
    description: 'Adds two numbers',
    inputSchema: { type: 'object', properties: { a: { type: 'number' }, b: { type: 'number' } } },
  },
  { name: 'fail', description: 'Always fails', inputSchema: { type: 'object' } },
  { name: 'hang', description: 'Never answers', inputSchema: { type: 'object' } },
  { name: 'die', description: 'Ends the server', inputSchema: { type: 'object' } },
  { name: 'flood', description: 'Answers without end', inputSchema: { type: 'object' } },
  { name: 'chatter', description: 'Says useless things without end', inputSchema: { type: 'object' } },
  { name: 'ask', description: 'Asks the client before it answers', inputSchema: { type: 'object' } },
  { name: 'echo', description: 'Gives back its input as the result', inputSchema: { type: 'object' } },
  { name: 'nonsense', description: 'Answers with all kinds of nonsense first', inputSchema: {} },
];

const text = (value, isError = false) => ({ content: [{ type: 'text', text: String(value) }], isError });

/** Gives the result, or undefined for a call that is not answered. */
function answer(method, params = {}) {
  if (method === 'initialize')
    return {
      protocolVersion: '2025-06-18',
      capabilities: {},
      serverInfo: { name: 'practice', version: '1' },
    };
  if (method === 'tools/list') {
    // Two pages, so that clients learn to turn them.
    return params.cursor ? { tools: tools.slice(2) } : { tools: tools.slice(0, 2), nextCursor: 'more' };
  }
  const { name, arguments: input = {} } = params;
  if (name === 'add') return text(input.a + input.b);
  if (name === 'echo') return input;
  return name === 'fail' ? text('that does not work', true) : undefined;
}

/** What no client should stumble over, before and beside the answer. */
const nonsense = id => [
  '{"jsonrpc":"2.0","id":',
  '[[],null,7]',
  JSON.stringify({ jsonrpc: '2.0', id: id + 1_000, result: {} }),
  JSON.stringify({ jsonrpc: '2.0', id, method: 'sampling/createMessage' }),
  JSON.stringify({
    jsonrpc: '2.0',
    id: String(id),
    result: { content: [null, 'x', ...text('sense').content] },
  }),
];

module.exports = { answer, nonsense };
