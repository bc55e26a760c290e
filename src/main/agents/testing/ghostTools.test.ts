/*
 * Drives three agents through one plug-in call with a scripted model and checks the way there and
 * back. The tools are connected before the session starts, so the first request to the model must
 * already describe the plug-in. The model then calls it, and each event of the conversation is
 * also passed to the ghost tools, so that the recorded call can be matched by its tool use id.
 */
import fs from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { freshHome } from '../../../../e2e/support/app'
import { modelServer } from '../../../../e2e/support/modelServer'
import { type ConnectTools, createTools } from '../../tools'
import type { ConsentDeps } from '../../tools/framework'
import { startGhostTools } from '../../tools/ghosts/ghostTools.testing'
import { claudeTestStart, startTestClaude } from '../claude/testing'
import { codexTestStart, startTestCodex, withToolGroups } from '../codex/testing'
import { piTestStart, startTestPi } from '../pi/testing'
import { closeAfterTest, dataOf, ReadConversation } from './conversation'

const agents = [
  { name: 'Claude Code', tool: 'mcp__marnu__ghost_call', start: claudeTestStart, open: startTestClaude },
  { name: 'pi', tool: 'mcp__marnu__ghost_call', start: piTestStart, open: startTestPi },
  {
    name: 'Codex',
    tool: 'mcp__marnu:ghost_call',
    start: codexTestStart,
    // `startTestCodex` takes the tools as its fourth argument; this brings it to the call shape of
    // the other two.
    open: (
      home: string,
      server: Parameters<typeof startTestCodex>[1],
      { connectTools }: { readonly connectTools: ConnectTools },
    ) => startTestCodex(home, server, undefined, connectTools),
  },
] as const

test.each(agents)(
  '$name knows the plug-ins from the start, and what one shows finds the call in the conversation',
  async (agent) => {
    const home = freshHome()
    const workingDir = path.join(home, 'work')
    fs.mkdirSync(workingDir)
    // Each query gives the mode bypassPermissions, so no question is expected; one that is asked
    // fails the test.
    const consent = {
      captureOwner: () => ({ db: { queryOne: async () => ({ mode: 'bypassPermissions', planning: 0 }) } }),
      questions: { ask: () => expect.unreachable(), dismiss() {} },
      rightsOf: () => undefined,
    } as unknown as ConsentDeps
    const { tools: ghostTools, called } = startGhostTools(consent, { review: () => expect.unreachable(), note() {} })
    const tools = createTools([() => [ghostTools]])
    const input = { ghost_id: 'weather', tool: 'forecast', args: { town: 'Rome', days: 2 } }
    const model = await withToolGroups(
      await modelServer([
        { toolResult: /blue/, answer: { text: 'told' } },
        { user: 'ASK', answer: { toolCalls: [{ name: agent.tool, input }] } },
      ]),
    )
    const { adapter } = agent.open(home, model, { connectTools: tools.connect })
    // Registered before the conversation, so the session closes first; then the adapter goes
    // before the tools and the model it uses.
    closeAfterTest(async () => {
      await adapter.dispose?.()
      await tools.dispose()
      await model.close()
    })
    const session = await adapter.startSession(agent.start(workingDir))
    const conversation = new ReadConversation(session, (event) => ghostTools.noteEvent(session.id, event))
    const turn = await conversation.turn('ASK')
    expect(JSON.stringify(model.requests[0]?.body)).toContain('Tells the weather.')
    const [use] = dataOf(turn, 'tool_use').filter(({ toolName }) => toolName.includes('ghost_call'))
    // Without this check a missing id on both sides would pass the comparison below as undefined
    // against undefined.
    expect(use?.toolUseId).toBeTruthy()
    expect(called).toMatchObject([{ args: input.args, sessionId: session.id, toolUseId: use?.toolUseId }])
  },
  40_000,
)
