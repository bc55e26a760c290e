// The programs with which a new plug-in begins. Their authors read and change them.

export const PLAIN_LOGIC = `// Runs in a page that nobody sees. "marnu" leads to the app.
marnu.onHostMessage(async (message) => {
  // Tools that ghost.json declares are called here.
  if (message.type !== 'tool-call') return
  const { callId, tool } = message
  await marnu.send({ type: 'tool-result', callId, ok: false, errorCode: 'NOT_FOUND', message: 'No tool ' + tool })
})
`

/**
 * Backslashes are doubled because this is a template literal: the written program has /\s+/. There
 * ' a  b ' splits into '', 'a', 'b', '' and filter(Boolean) leaves 2 words. A tool that is not in
 * the table makes the call throw, which the catch turns into an INTERNAL answer.
 */
export const AGENT_ACTION_LOGIC = `// Runs in a page that nobody sees. "marnu" leads to the app.

// By the names that they have in ghost.json.
const tools = {
  count_words: async ({ text }) => ({ words: String(text ?? '').split(/\\s+/).filter(Boolean).length }),
}

marnu.onHostMessage(async (message) => {
  if (message.type !== 'tool-call') return
  const { callId, tool, args } = message
  try {
    const result = await tools[tool](args)
    await marnu.send({ type: 'tool-result', callId, ok: true, result })
  } catch (error) {
    // The agent reads it: say what it can do.
    await marnu.send({ type: 'tool-result', callId, ok: false, errorCode: 'INTERNAL', message: String(error.message) })
  }
})
`

/**
 * The arguments are pasted in as source text. tool and errorCode land between single quotes, so
 * they must not contain one; request and field are expressions, which may use the program's own
 * text and answer.
 */
const relay = (tool: string, request: string, field: string, errorCode: string) => `// Runs in a page that nobody sees.
// The program of ghost.json's "node" does the work: it is started with the first request.
marnu.onHostMessage(async (message) => {
  if (message.type !== 'tool-call' || message.tool !== '${tool}') return
  const { callId, args } = message
  const text = String(args.text ?? '')
  const answer = await marnu.node.request(${request})
  await marnu.send(
    answer.ok
      ? { type: 'tool-result', callId, ok: true, result: ${field} }
      : { type: 'tool-result', callId, ok: false, errorCode: '${errorCode}', message: answer.message },
  )
})
`

/**
 * The worker's result already has the form { text }, so it is passed on as it is.
 */
export const JSON_RPC_LOGIC = relay(
  'node_echo',
  "{ method: 'echo', params: { text } }",
  'answer.result',
  'NODE_REQUEST_FAILED',
)

export const MCP_LOGIC = relay(
  'echo_via_mcp',
  "{ method: 'tools/call', params: { name: 'echo', arguments: { text } } }",
  '{ mcpResult: answer.result }',
  'MCP_REQUEST_FAILED',
)

/**
 * An unfinished piece: the callback of lines.on stays open, and whoever appends to it must close
 * it with "})". It leaves the parsed line in request; a line that is no JSON has been answered by
 * then, with id null.
 */
const READ_LINES = `// A request in each line of the input, an answer in each line of the output. Print nothing else there.
const lines = require('node:readline').createInterface({ input: process.stdin })
const say = (message) => process.stdout.write(JSON.stringify({ jsonrpc: '2.0', ...message }) + '\\n')

lines.on('line', (line) => {
  let request
  try {
    request = JSON.parse(line)
  } catch {
    return say({ id: null, error: { code: -32700, message: 'Parse error' } })
  }
`

/**
 * Without params the echo is an empty text. Each other method gets an error under the id of its
 * request.
 */
export const JSON_RPC_WORKER = `${READ_LINES}  const { id, method, params } = request
  if (method === 'echo') return say({ id, result: { text: String(params?.text ?? '') } })
  say({ id, error: { code: -32601, message: 'Method not found' } })
})
`

/**
 * The check for a missing id comes before the one for the method, since a JSON-RPC notification
 * gets no answer, not even an error. An unknown tool, however, is answered with a result that has
 * isError. params may be left out, as for tools/list.
 */
export const MCP_WORKER = `// A server of the Model Context Protocol.
const tools = [
  {
    name: 'echo',
    description: 'Answers what it is given.',
    inputSchema: { type: 'object', properties: { text: { type: 'string' } }, required: ['text'] },
  },
]

const methods = {
  initialize: ({ protocolVersion }) => ({
    protocolVersion,
    capabilities: { tools: {} },
    serverInfo: { name: 'echo', version: '1' },
  }),
  ping: () => ({}),
  'tools/list': () => ({ tools }),
  'tools/call': ({ name, arguments: { text = '' } = {} }) =>
    name === 'echo'
      ? { content: [{ type: 'text', text: String(text) }] }
      : { content: [{ type: 'text', text: 'There is no such tool.' }], isError: true },
}

${READ_LINES}  const { id, method, params } = request
  if (id === undefined) return
  if (!Object.hasOwn(methods, method)) return say({ id, error: { code: -32601, message: 'Method not found' } })
  say({ id, result: methods[method](params ?? {}) })
})
`
