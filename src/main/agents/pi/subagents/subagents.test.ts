/*
 * Tests subagents from the outside, with real pi processes and a model server that answers by
 * rules. `open` gives each test its own home, session and server, along with helpers that read the
 * updates and process ids. The tests then compare four things: what the model was asked, which
 * events the session gave, which processes still run and what lies on the disk. Steps within a
 * test build on each other, so their order matters.
 */
import fs from 'node:fs'
import path from 'node:path'
import { isProcessRunning } from '@marnu/host-files/processes'
import type { AgentEvent } from '@marnu/maker-shared/agentEvents'
import type { InteractionRequest } from '@marnu/maker-shared/interactions'
import { PI_SUBAGENT_TOOL_NAME as TOOL } from '@marnu/maker-shared/subagents'
import { expect, it, vi } from 'vitest'
import { freshHome, until } from '../../../../../e2e/support/app'
import { modelServer, type Rule } from '../../../../../e2e/support/modelServer'
import type { AgentStartOptions } from '../../../engine/types'
import { closeAfterTest, dataOf, ReadConversation } from '../../testing/conversation'
import { startTeamTools, toLead } from '../../testing/teamTools'
import type { PiSession } from '../session'
import { piTestStart, startTestPi } from '../testing'
import type { PiAdapterOptions } from '../types'

// The real pi with a scripted model, for the session and for each subagent. Every start of one takes a while.
vi.setConfig({ testTimeout: 60_000 })

interface Opening extends Partial<AgentStartOptions> {
  readonly rules: readonly Rule[]
  /** In the user's home. The session works in "work". */
  readonly files?: Readonly<Record<string, string>>
  /**
   * The answer to every permission request of the session, those of its subagents included.
   * Allowed unless a test says otherwise.
   */
  readonly isAllowed?: boolean
  readonly options?: Partial<PiAdapterOptions>
}

async function open({ rules, files = {}, isAllowed = true, options, ...start }: Opening) {
  const home = fs.realpathSync(freshHome())
  const folder = path.join(home, 'work')
  fs.mkdirSync(path.join(folder, '.git'), { recursive: true })
  for (const [name, content] of Object.entries(files)) {
    fs.mkdirSync(path.dirname(path.join(home, name)), { recursive: true })
    fs.writeFileSync(path.join(home, name), content)
  }
  const server = await modelServer(rules)
  closeAfterTest(server.close)
  const { adapter, pids } = startTestPi(home, server, options)
  const asked: InteractionRequest[] = []
  // Options of the test come last and replace the defaults.
  const session = await adapter.startSession({ ...piTestStart(folder), ...start })
  session.setInteractionResolver(async (request) => {
    asked.push(request)
    return { kind: 'permission', behavior: isAllowed ? 'allow' : 'deny' }
  })
  const conversation = new ReadConversation<PiSession>(session)
  const updates = () => dataOf(conversation.events, 'agent_task_update')
  // One entry for each finished run, in the order of their ends, so its length also tells how many
  // have ended.
  const ends = () => updates().flatMap(({ status }) => (status === 'running' ? [] : status))
  return { home, folder, server, adapter, pids, asked, conversation, session, updates, ends }
}

/**
 * Lets the model answer once with one subagent call for each input: two inputs start two subagents
 * from the same answer. An input may bring its own description.
 */
const delegate = (user: string, ...inputs: readonly Record<string, unknown>[]): Rule => ({
  user,
  times: 1,
  answer: { toolCalls: inputs.map((input) => ({ name: TOOL, input: { description: 'A small task', ...input } })) },
})
/**
 * 400 pieces at 30 ms each take about 12 seconds, which leaves time to stop or kill a subagent
 * while it is still answering.
 */
const slowly = { text: Array.from({ length: 400 }, (_, index) => `${index} `), delayMs: 30 }
const ownParent = (event: AgentEvent) => event.agentMeta?.parentToolUseId

it('lets a subagent work by its definition, with a model of its own and the permissions of the session', async () => {
  // Both subagents and the session itself share these rules. The one for /SEEN/ is for the
  // session, which gets the looker's answer as a tool result; the looker is known by its system
  // prompt; the last one catches the refused write.
  const { conversation, server, asked, folder, ends } = await open({
    isAllowed: false,
    files: {
      '.claude/agents/looker.md':
        '---\nname: looker\ndescription: Looks\ntools: Read, Glob\nmodel: two\n---\nYou are the looker.',
    },
    rules: [
      delegate('find out', { prompt: 'LOOK', agent: 'looker' }, { prompt: 'WRITE' }),
      { user: 'LOOK', times: 1, answer: { toolCalls: [{ name: 'find', input: { pattern: '*' } }] } },
      { user: 'WRITE', times: 1, answer: { toolCalls: [{ name: 'write', input: { path: 'made', content: '' } }] } },
      { toolResult: /SEEN/, answer: { text: 'thank you' } },
      { when: ({ body }) => JSON.stringify(body).includes('You are the looker'), answer: { text: 'SEEN' } },
      { toolResult: /./, answer: { text: 'could not' } },
    ],
  })
  const turn = await conversation.turn('find out')
  const looker = server.requests.find(({ userText }) => userText.includes('LOOK'))
  // The definition's "two" has become the full model id, and its Read and Glob are pi's "read" and
  // "find".
  expect(looker).toMatchObject({ model: 'scripted-two', toolNames: ['read', 'find'] })
  // Asked as for the session itself, and refused.
  expect(asked).toMatchObject([{ kind: 'permission', toolName: 'write' }])
  expect(fs.existsSync(path.join(folder, 'made'))).toBe(false)
  expect(server.requests.at(-1)?.toolResults.join()).toMatch(/SEEN.*could not/s)
  expect(ends()).toEqual(['completed', 'completed'])
  // The session's own call comes first in the turn. What the looker does must carry the id of that
  // call as its parent.
  const [call] = dataOf(turn, 'tool_use')
  const said = conversation.events.filter((event) => ownParent(event) === call?.toolUseId)
  expect(said.map(({ type }) => type)).toEqual(expect.arrayContaining(['tool_use', 'text']))

  // Finds the first id after SEEN, which is the looker's and not that of the second subagent.
  const [, resume] = /SEEN.*?go on: ([\w-]+)/s.exec(server.requests.at(-1)?.toolResults.join() ?? '') ?? []
  server.script(delegate('ask again', { prompt: 'WHY', resume }))
  await conversation.turn('ask again')
  const resumed = server.requests.find(({ userText }) => userText.includes('WHY'))
  // The new call names no agent. Model and tools must therefore come from what was kept of the
  // first run, and the old prompt from pi's own record.
  expect(resumed).toMatchObject({ model: 'scripted-two', toolNames: ['read', 'find'] })
  expect(JSON.stringify(resumed?.body)).toContain('LOOK')
})

it('tells the agent once what a subagent in the background has found, whatever ends meanwhile, and lets it go on', async () => {
  const { conversation, server, session, pids, updates, ends } = await open({
    rules: [
      delegate('begin', { prompt: 'SLOW', background: true }),
      { user: 'SLOW', answer: { ...slowly, text: [...slowly.text.slice(0, 60), 'FOUND'] } },
      { user: 'go on', answer: { text: 'FOUND MORE' } },
    ],
  })
  // No subagent has started yet, so the only process is the session's pi.
  const [main] = pids()
  await conversation.turn('begin')
  // The turn is over while the subagent still works.
  expect([session.hasBackgroundTask(), ends()]).toEqual([true, []])
  // The result now has to reach a pi that is started anew.
  process.kill(main ?? 0, 'SIGKILL')
  // Counts FOUND in the latest request. A request holds the whole conversation, so a result told
  // twice would count as two.
  const results = () => JSON.stringify(server.requests.at(-1)?.body).split('FOUND').length - 1
  await until('the answer to the result', async () => results() === 1 && !session.isTurnRunning(), 20_000)
  // One more turn gives a repeated result the chance to show up.
  await conversation.turn('and now')
  expect(results()).toBe(1)

  const id = updates()[0]?.taskId ?? ''
  // Not an id of a subagent, so there is nothing to go on with.
  expect(await session.resumeBackgroundTask('../../elsewhere', 'go on')).toBeNull()
  expect(await session.resumeBackgroundTask(id, 'go on')).toEqual({ taskId: id })
  // "FOUND MORE" adds one to the FOUND that is already in the conversation: 1 + 1 = 2.
  await until('the second result', async () => results() === 2 && !session.isTurnRunning(), 20_000)
  const resumed = server.requests.find(({ userText }) => userText.includes('go on'))
  expect(JSON.stringify(resumed?.body)).toContain('SLOW')
  expect(ends()).toEqual(['completed', 'completed'])
  expect(session.hasBackgroundTask()).toBe(false)
})

// Four subagents end in four ways: stopped by the user, killed, ended with an aborted turn, and
// ended with the session. The expected list of ends follows that order.
it('ends each subagent once and leaves no process, however it ends', async () => {
  const { conversation, session, adapter, pids, updates, ends, folder, home } = await open({
    rules: [
      delegate('begin', { prompt: 'SLOW', background: true }, { prompt: 'SLEEP', background: true }),
      delegate('wait', { prompt: 'SLOW' }),
      delegate('again', { prompt: 'SLOW', background: true }),
      { user: 'SLOW', answer: slowly },
      {
        user: 'SLEEP',
        answer: { toolCalls: [{ name: 'bash', input: { command: 'sleep 300 & echo $! > pid; wait' } }] },
      },
    ],
  })
  const [main] = pids()
  await conversation.turn('begin')
  const note = path.join(folder, 'pid')
  // The file appears only once the shell command runs. Three processes are the session's pi and
  // the two subagents.
  await until('its command', async () => fs.existsSync(note) && pids().length === 3)
  await session.stopBackgroundTask(updates()[0]?.taskId ?? '')
  await until('the end of the first', async () => pids().length === 2)
  // With the first one gone, the only process besides the main one is the subagent that sleeps.
  // SIGKILL leaves it no chance to end its command itself, yet the command must not outlive it.
  process.kill(pids().find((pid) => pid !== main) ?? 0, 'SIGKILL')
  await until('the end of the second', async () => ends().length === 2 && !session.isTurnRunning())
  const command = Number(fs.readFileSync(note, 'utf8'))
  if (process.platform === 'linux') await until('the end of its command', async () => !isProcessRunning(command))

  // Sent without waiting for the turn, which could not end before its slow subagent does.
  await session.send({ type: 'user', content: 'wait' })
  await until('one that the turn waits for', async () => session.hasBackgroundTask())
  await session.abort()
  await until('its end', async () => ends().length === 3)
  // In the background again, so the turn ends and closing the session meets a subagent still at
  // work.
  await conversation.turn('again')
  await session.close({ reason: 'test' })
  expect(ends()).toEqual(['stopped', 'failed', 'stopped', 'stopped'])
  const [record = ''] = fs.readdirSync(path.join(home, 'data/pi/sessions'))
  const written = fs.readFileSync(path.join(home, 'data/pi/sessions', record), 'utf8')
  const told = written.split('\n').filter((line) => line.includes('"custom_message"'))
  // Three messages for four ends: the lengths must match too, so one more or one less fails.
  expect(told).toMatchObject([/was stopped/, /has failed/, /was stopped/].map((end) => expect.stringMatching(end)))
  await until('the end of all processes', async () => !pids().length)

  const records = path.join(home, 'data/pi/subagents')
  const own = path.join(home, 'data/pi/sessions')
  await adapter.forgetSession?.('another', null)
  // Forgetting another session touches nothing: four records of subagents and one conversation
  // remain. Only the session's own id clears both folders.
  expect([records, own].map((place) => fs.readdirSync(place).length)).toEqual([4, 1])
  await adapter.forgetSession?.('session-1', session.requestSessionId ?? null)
  expect([records, own].map((place) => fs.readdirSync(place).length)).toEqual([0, 0])
})

it('reports to the lead of a team by itself, and never by its subagents', async () => {
  const { connectTools, reported } = startTeamTools()
  // The subagent and the session make the same call with different messages, so only who is
  // calling can make the difference.
  const tell = (message: string) => ({
    toolCalls: [{ name: 'mcp__marnu_helper__call_tool', input: toLead(message) }],
  })
  const { conversation, server } = await open({
    options: { connectTools },
    rules: [
      delegate('begin', { prompt: 'LOOK' }),
      { user: 'LOOK', times: 1, answer: tell('half of it') },
      { toolResult: /Only the worker itself/, answer: { text: 'SEEN' } },
      { toolResult: /SEEN/, answer: tell('all of it') },
    ],
  })
  await conversation.turn('begin')
  // The subagent's "half of it" must be missing here.
  expect(reported).toEqual(['all of it'])
  expect(server.requests.at(-1)?.toolResults.join()).toContain('delivery')
})
