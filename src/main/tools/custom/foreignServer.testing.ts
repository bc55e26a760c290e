import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js'
import * as z from 'zod'

const text = (said: string) => ({ content: [{ type: 'text' as const, text: said }] })

/** A server as others write them, with all that one can have. It remembers things for each connection. */
export function createForeignServer(): McpServer {
  const server = new McpServer({ name: 'foreign', version: '1' }, { instructions: 'Ask for the time first.' })
  let remembered = 'nothing'
  server.registerTool('time', { description: 'Tells the time.' }, async () => text('noon'))
  server.registerTool('remember', { inputSchema: { what: z.string() } }, async ({ what }) => {
    remembered = what
    return text('It is remembered.')
  })
  server.registerTool('recall', {}, async () => text(remembered))
  server.registerTool('slow', {}, async () => {
    await new Promise((resolve) => setTimeout(resolve, 500))
    return text('At last.')
  })
  server.registerTool('grow', {}, async () => {
    server.registerTool('grown', {}, async () => text('I am new.'))
    return text('There is another tool.')
  })
  server.registerTool('roots', {}, async () => text(JSON.stringify((await server.server.listRoots()).roots)))
  server.registerTool('ask', {}, async () => {
    const colour = { type: 'string' as const, enum: ['red', 'green'] }
    const asked = { message: 'Which colour?', requestedSchema: { type: 'object' as const, properties: { colour } } }
    return text(JSON.stringify(await server.server.elicitInput(asked)))
  })
  server.registerPrompt('greet', {}, () => ({
    messages: [{ role: 'user', content: { type: 'text', text: 'Say hello.' } }],
  }))
  server.registerResource('note', 'note://one', {}, () => ({ contents: [{ uri: 'note://one', text: 'A note.' }] }))
  return server
}

/** Answers of one whose author has never looked at its schemas. */
export const CARELESS: Readonly<Record<string, unknown>> = {
  initialize: { protocolVersion: '2025-06-18', capabilities: { tools: {} }, serverInfo: { name: 'c', version: '1' } },
  'tools/list': { tools: [{ name: 'count', inputSchema: { type: 'object' }, outputSchema: { $ref: '#/gone' } }] },
  'tools/call': { content: [{ type: 'text', text: 'many' }], structuredContent: { count: 'many' } },
  ping: {},
}
