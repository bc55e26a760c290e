/*
 * Lets real agent programs call a tool of the app against a scripted model. The model asks for the
 * greet tool, the agent has to reach it through the connected tools, and its result has to come
 * back to the model. The session id travels through that result, which shows for whom the tool's
 * server was created.
 */
import fs from 'node:fs'
import path from 'node:path'
import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js'
import { expect, test } from 'vitest'
import * as z from 'zod'
import { freshHome } from '../../../../e2e/support/app'
import { modelServer } from '../../../../e2e/support/modelServer'
import { type ConnectTools, createTools } from '../../tools'
import { claudeTestStart, startTestClaude } from '../claude/testing'
import { codexTestStart, startTestCodex, withToolGroups } from '../codex/testing'
import { piTestStart, startTestPi } from '../pi/testing'
import { closeAfterTest, ReadConversation } from './conversation'

interface ToolOptions {
  readonly connectTools: ConnectTools
}

/**
 * The model has to call the tool by the name under which the agent offers it: Codex puts a colon
 * before greet where the others put two underscores.
 */
const agents = [
  { name: 'Claude Code', tool: 'mcp__marnu_test__greet', start: claudeTestStart, open: startTestClaude },
  { name: 'pi', tool: 'mcp__marnu_test__greet', start: piTestStart, open: startTestPi },
  {
    name: 'Codex',
    tool: 'mcp__marnu_test:greet',
    start: codexTestStart,
    // Takes the options as the others do, but hands the tools on as the fourth argument, with the
    // third left unset.
    open: (home: string, server: Parameters<typeof startTestCodex>[1], { connectTools }: ToolOptions) =>
      startTestCodex(home, server, undefined, connectTools),
  },
] as const

test.each(agents)(
  '$name uses the tools of the app, and each call counts for its session',
  async (agent) => {
    const home = freshHome()
    const workingDir = path.join(home, 'work')
    fs.mkdirSync(workingDir)
    const tools = createTools([
      () => [
        {
          name: 'marnu_test',
          isTrusted: true,
          create({ sessionId }) {
            const server = new McpServer({ name: 'marnu_test', version: '1' })
            const inputSchema = { name: z.string() }
            server.registerTool('greet', { description: 'Greets.', inputSchema }, async ({ name }) => ({
              content: [{ type: 'text', text: `Hello ${name}, says ${sessionId}` }],
            }))
            return server
          },
        },
      ],
    ])
    // GREET is answered with a tool call, and a tool result with Hello in it with plain text,
    // which ends the turn.
    const model = await withToolGroups(
      await modelServer([
        { toolResult: /Hello/, answer: { text: 'greeted' } },
        { user: 'GREET', answer: { toolCalls: [{ name: agent.tool, input: { name: 'Ada' } }] } },
      ]),
    )
    const { adapter } = agent.open(home, model, { connectTools: tools.connect })
    // The agent goes first, since it may still use the tools and the model.
    closeAfterTest(async () => {
      await adapter.dispose?.()
      await tools.dispose()
      await model.close()
    })
    const conversation = new ReadConversation(await adapter.startSession(agent.start(workingDir)))
    // The tool is trusted, so a question to the user fails the test.
    conversation.session.setInteractionResolver(async () => expect.unreachable('nobody is asked about it'))
    await conversation.turn('GREET')
    // The last request carries the tool's result, with both the argument Ada and the session id in
    // it.
    expect(JSON.stringify(model.requests.at(-1)?.body)).toContain('Hello Ada, says session-1')
  },
  40_000,
)
