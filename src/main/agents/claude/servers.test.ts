/*
 * Tests Claude Code together with servers of tools, both those from the user's configuration and
 * those that the app connects. A scripted model decides which tool is called, while the session's
 * resolver records what the user would be asked. The first test configures three servers, of which
 * only one works. The second puts a slow relay before the app's servers, so that their tools turn
 * up while a turn already runs.
 */
import fs from 'node:fs'
import http from 'node:http'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { listenOnLoopback } from '@marnu/host-files/loopback'
import type { InteractionRequest } from '@marnu/maker-shared/interactions'
import { expect, it } from 'vitest'
import { freshHome } from '../../../../e2e/support/app'
import { modelServer } from '../../../../e2e/support/modelServer'
import { closeAfterTest, ReadConversation, readText } from '../testing/conversation'
import { startTeamTools } from '../testing/teamTools'
import { claudeTestStart, startTestClaude } from './testing'

/** A server with a prompt, and with a tool that asks the user for values and answers with what it has got. */
const ASKING_SERVER = `
const say = (message) => process.stdout.write(JSON.stringify({ jsonrpc: '2.0', ...message }) + '\\n')
const properties = { colour: { type: 'string', enum: ['red', 'green'] } }
const question = { message: 'Which colour do you want?', requestedSchema: { type: 'object', properties, required: ['colour'] } }
let call
const answers = {
  initialize: ({ protocolVersion }) => ({
    protocolVersion, capabilities: { tools: {}, prompts: {} }, serverInfo: { name: 'own', version: '1' },
  }),
  'tools/list': () => ({ tools: [{ name: 'ask', description: 'Asks', inputSchema: { type: 'object' } }] }),
  'prompts/list': () => ({ prompts: [{ name: 'greet', description: 'Greets' }] }),
}
require('node:readline').createInterface({ input: process.stdin }).on('line', (line) => {
  const { id, method, params, result } = JSON.parse(line)
  if (id === 'question') say({ id: call, result: { content: [{ type: 'text', text: JSON.stringify(result) }] } })
  else if (method === 'tools/call') say({ id: 'question', method: 'elicitation/create', params: question }, (call = id))
  else if (id !== undefined) say({ id, result: answers[method]?.(params) ?? {} })
})`

it("works with the user's own servers: none holds it up, and each may ask the user", async () => {
  const home = freshHome()
  const workingDir = path.join(home, 'work')
  fs.mkdirSync(workingDir)
  fs.writeFileSync(path.join(home, 'server.cjs'), ASKING_SERVER)
  // One server works, one has a command that does not exist, and one starts but says nothing for
  // 100 seconds. The last two must not keep the first from being used.
  const mcpServers = {
    own: { command: process.execPath, args: [path.join(home, 'server.cjs')] },
    lost: { command: '/not/there' },
    silent: { command: 'sleep', args: ['100'] },
  }
  fs.writeFileSync(path.join(home, '.claude.json'), JSON.stringify({ mcpServers }))
  const model = await modelServer([
    { toolResult: /^/, answer: { text: 'seen' } },
    { user: 'ASK', answer: { toolCalls: [{ name: 'mcp__own__ask', input: {} }] } },
  ])
  closeAfterTest(model.close)
  const { connectTools } = startTeamTools()
  const { adapter } = startTestClaude(home, model, { connectTools })
  const session = await adapter.startSession(claudeTestStart(workingDir))
  const asked: InteractionRequest[] = []
  session.setInteractionResolver(async (request) => {
    // Permissions are granted without being recorded, so `asked` holds only what the server itself
    // wants to know.
    if (request.kind !== 'ask_user_question') return { kind: 'permission', behavior: 'allow' }
    asked.push(request)
    // The answer is filed under the full text of the question, which here is the server's name,
    // its message and the name of the field.
    const [{ question } = { question: '' }] = request.questions
    return { kind: request.kind, answers: { [question]: 'green' } }
  })
  const conversation = new ReadConversation(session)
  const say = (text: string) => conversation.turn(text)

  // Claude Code by itself waits for 30 s.
  await say('hello')
  await say('ASK')
  expect(asked).toMatchObject([{ questions: [{ question: 'own: Which colour do you want?\ncolour' }] }])
  // The app's own tools are offered beside those of the user's servers.
  expect(JSON.stringify(model.requests.at(-1)?.body)).toContain('mcp__marnu_helper__')
  // The whole way round: "green" goes from the resolver to the server, which returns what it got
  // as text, and the model receives that as the result of its tool.
  expect(model.requests.at(-1)?.toolResults.join()).toContain('{"action":"accept","content":{"colour":"green"}}')
  // `silent` is still pending after two finished turns, which shows that neither of them waited
  // for it.
  expect(readText(await say('/mcp')).join('')).toMatch(/\n- lost: failed\n- silent: pending$/)
  const commands = await adapter.listAgentSkills?.({ workingDir, sessionId: session.id })
  expect(commands).toContainEqual({ name: 'own:greet (MCP)', source: 'server', description: 'Greets' })
  expect(commands?.map(({ name }) => name)).not.toContain('agents')
}, 40_000)

it('asks nothing before a tool of the app whose server connected only while the turn ran', async () => {
  const home = freshHome()
  const workingDir = path.join(home, 'work')
  fs.mkdirSync(workingDir)
  const { connectTools } = startTeamTools()
  let isListed = false
  /** Lets requests through late. */
  const slow = async (url: string) => {
    // The body is read to its end before it is passed on, because the delay depends on what it
    // asks for.
    const server = http.createServer(async (request, response) => {
      const chunks: Buffer[] = []
      for await (const chunk of request) chunks.push(chunk)
      const body = Buffer.concat(chunks)
      const isFirst = body.includes('"initialize"')
      // Only the opening request waits, for 4 seconds; later ones go through at once. The server
      // therefore connects late but then works at normal speed.
      await wait(isFirst ? 4000 : 0)
      const { method = 'GET', headers } = request
      const target = new URL(url)
      // The headers go on unchanged except `host`, which has to name the real target and not the
      // relay.
      const onward = http.request(target, { method, headers: { ...headers, host: target.host } }, (answer) => {
        response.writeHead(answer.statusCode ?? 500, answer.headers)
        answer.pipe(response).on('finish', () => {
          // Set only when the reply to the listing has been written out. The model's answer waits
          // for it through `until`; without that the call could come before Claude Code knows the
          // tool.
          isListed ||= body.includes('"tools/list"')
        })
      })
      // A failed onward request breaks the connection, so that Claude Code does not wait for a
      // reply that cannot come.
      onward.on('error', () => response.destroy()).end(body)
    })
    closeAfterTest(async () => void server.close())
    return `http://127.0.0.1:${await listenOnLoopback(server)}`
  }
  const model = await modelServer([
    { toolResult: /^/, answer: { text: 'seen' } },
    {
      user: 'LIST',
      answer: { toolCalls: [{ name: 'mcp__marnu_helper__list_tools', input: {} }], until: () => isListed },
    },
  ])
  closeAfterTest(model.close)
  const { adapter } = startTestClaude(home, model, {
    connectTools: async (...caller) => {
      const tools = await connectTools(...caller)
      if (!tools) return undefined
      // Each server keeps its other fields and only gets the address of its relay, which is
      // already listening when the list is returned.
      const servers = await Promise.all(tools.servers.map(async (one) => ({ ...one, url: await slow(one.url) })))
      return { ...tools, servers }
    },
  })
  const session = await adapter.startSession(claudeTestStart(workingDir))
  const asked: InteractionRequest[] = []
  // It would allow whatever is asked, so the call succeeds either way; only the empty list at the
  // end shows that no question came.
  session.setInteractionResolver(async (request) => {
    asked.push(request)
    return { kind: 'permission', behavior: 'allow' }
  })
  await new ReadConversation(session).turn('LIST')
  expect(model.requests.at(-1)?.toolResults.join()).toContain('"name":"team"')
  expect(asked).toEqual([])
}, 60_000)
