#!/usr/bin/env node
import { Server } from '@modelcontextprotocol/sdk/server/index.js'
import { StdioServerTransport } from '@modelcontextprotocol/sdk/server/stdio.js'
import { CallToolRequestSchema, ListToolsRequestSchema } from '@modelcontextprotocol/sdk/types.js'
// The engine of the desktop driver, which comes from npm, with the command line of the installed program.
import { CuaDriver } from '@trycua/cua-driver'

/**
 * Takes `--version`, `call <tool> <json>` or `mcp`.
 */
const [command, tool, input] = process.argv.slice(2)
const driver = CuaDriver.create(undefined)
/**
 * The engine hands back its result as text in `rawJson`. The `call` command prints only the
 * `structuredContent` of it, while the server below passes the whole parsed result on to its
 * client.
 */
const call = async (name, args = {}) => JSON.parse((await driver.callTool(name, JSON.stringify(args))).rawJson)
if (command === '--version') console.log('cua-driver 0.37.0')
if (command === 'call') console.log(JSON.stringify((await call(tool, JSON.parse(input ?? '{}'))).structuredContent))
// The other commands end here. Without this exit they would go on to open a server on standard
// input.
if (command !== 'mcp') process.exit(0)
const server = new Server({ name: 'cua-driver', version: '0.37.0' }, { capabilities: { tools: {} } })
server.setRequestHandler(ListToolsRequestSchema, async () => JSON.parse(await driver.listToolsJson()))
server.setRequestHandler(CallToolRequestSchema, ({ params }) => call(params.name, params.arguments))
// The client ends the server by closing its input; the engine shuts down first.
process.stdin.on('end', () => driver.shutdown().then(() => process.exit(0)))
await server.connect(new StdioServerTransport())
