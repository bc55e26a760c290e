/*
 * Runs a real conversation against a scripted model, in which both the main agent and its subagent
 * try to report to the team's lead. Only the main agent's report may arrive.
 */
import fs from 'node:fs'
import path from 'node:path'
import { expect, it } from 'vitest'
import { freshHome, until } from '../../../../e2e/support/app'
import { modelServer } from '../../../../e2e/support/modelServer'
import { closeAfterTest, ReadConversation } from '../testing/conversation'
import { startTeamTools, toLead } from '../testing/teamTools'
import { codexTestStart, startTestCodex, withToolGroups } from './testing'

it('reports to the lead of a team by itself, and never by its subagents', async () => {
  const home = freshHome()
  const workingDir = path.join(home, 'work')
  fs.mkdirSync(workingDir)
  const { connectTools, reported } = startTeamTools()
  const tell = (message: string) => ({ name: 'mcp__marnu_helper:call_tool', input: toLead(message) })
  const spawn = { name: 'multi_agent_v1:spawn_agent', input: { message: 'LOOK', agent_type: 'default' } }
  // The answers are picked by what the model is sent: 'begin' starts the subagent and reports 'all
  // of it', 'LOOK' reaches the subagent, which tries 'half of it', and tool results are answered
  // with 'SEEN'.
  const model = await withToolGroups(
    await modelServer([
      { toolResult: /./, answer: { text: 'SEEN' } },
      { user: 'LOOK', answer: { toolCalls: [tell('half of it')] } },
      { user: 'begin', answer: { toolCalls: [spawn, tell('all of it')] } },
    ]),
  )
  const { adapter } = startTestCodex(home, model, undefined, connectTools)
  closeAfterTest(async () => {
    await adapter.dispose?.()
    await model.close()
  })
  const conversation = new ReadConversation(await adapter.startSession(codexTestStart(workingDir)))
  await conversation.turn('begin')
  // The subagent may outlast the turn. Without this wait the check below could pass before it has
  // even tried.
  await until('the refusal', async () =>
    model.requests.some(({ toolResults }) => toolResults.join().includes('Only the worker itself')),
  )
  expect(reported).toEqual(['all of it'])
}, 60_000)
