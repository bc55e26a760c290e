/*
 * Drives Codex conversations from end to end against a scripted model server and checks both
 * sides: the events that reach the app and the requests that the model got. A test gives begin the
 * rules by which the server answers, opens conversations with converse, sends turns and reads what
 * came of them. The events of a conversation pile up in one list over its turns, so a later end is
 * looked for from a noted length on. Conversations can share a process, which some tests kill
 * through pids to see what outlives it.
 */
import fs from 'node:fs'
import path from 'node:path'
import type { AgentEvent } from '@marnu/maker-shared/agentEvents'
import { isTerminalTurnEvent } from '@marnu/maker-shared/agentEvents'
import type { StatusWithUse } from '@marnu/maker-shared/modelUse'
import type { ObservedTask } from '@marnu/maker-shared/subagents'
import { describe, expect, it } from 'vitest'
import { until } from '../../../../e2e/support/app'
import type { ScriptedRequest } from '../../../../e2e/support/modelRequests'
import type { Answer } from '../../../../e2e/support/modelServer'
import { nextConversationId } from '../../foundation/conversationIds'
import { dataOf, readText } from '../testing/conversation'
import { answering, begin, codexTestStart } from './testing'

const png =
  'iVBORw0KGgoAAAANSUhEUgAAABAAAAAQCAIAAACQkWg2AAAAFklEQVR42mP4z8BAEmIY1TCqYfhqAACQ+f8B8u7oVwAAAABJRU5ErkJggg=='

/**
 * An answer in which the model calls one tool and says nothing. What the tool gives back then
 * reaches the server in a further request, which a toolResult rule can answer.
 */
const call = (name: string, input: Readonly<Record<string, unknown>>): Answer => ({ toolCalls: [{ name, input }] })
const command = (cmd: string) => call('exec_command', { cmd })
/**
 * Asks to run outside the sandbox. Without it a harmless command such as touch would run inside,
 * and no question would come up for the tests that are about permission.
 */
const escalation = { sandbox_permissions: 'require_escalated' }
const escalated = (cmd: string) => call('exec_command', { cmd, ...escalation })

/**
 * Gives the home a login, which the tests need before they change to the provider "own-login". The
 * folder must not be there yet: mkdirSync without recursive throws on one that exists, so this
 * works once for each home.
 */
function logIn(home: string): void {
  fs.mkdirSync(path.join(home, '.codex'))
  const login = { auth_mode: 'apikey', OPENAI_API_KEY: 'dummy-key' }
  fs.writeFileSync(path.join(home, '.codex/auth.json'), JSON.stringify(login))
}

/**
 * Over all events of a conversation this counts its ended turns, so a turn that was ended twice
 * shows up as one too many.
 */
const endsOf = (events: readonly AgentEvent[]) => events.filter(isTerminalTurnEvent)

// Real processes are started, killed and waited for here, which can take longer than the five
// seconds that Vitest allows by default.
describe('Codex', { timeout: 40_000 }, () => {
  it.each([
    { status: 401, sdkError: 'authentication_failed', says: 'the key is wrong' },
    { status: 404, says: 'no such model here' },
  ])('says at once what a provider refuses with $status, and goes on afterwards', async ({ says, ...named }) => {
    const { converse } = await begin([{ user: 'FAIL', answer: { status: named.status, error: says } }])
    const conversation = await converse()
    const turn = await conversation.turn('FAIL')
    // The event calls the status errorStatus. What remains in more is sdkError for 401 and nothing
    // for 404, so in the second case the match below doesn't look at sdkError at all.
    const { status: errorStatus, ...more } = named
    expect(turn.at(-1)).toMatchObject({
      type: 'error',
      data: { message: says, errorStatus, isTerminal: true, ...more },
    })
    expect(dataOf(turn, 'error')).toHaveLength(1)
    // No rule of the script fits "and now". The "ok" is what comes back then, here and in the
    // tests below, and it shows that the conversation still works.
    expect(readText(await conversation.turn('and now'))).toEqual(['ok'])
  })

  it('a process that dies ends the turn of each conversation on it once, and all go on', async () => {
    // A hundred pieces with a delay keep the answer under way for long enough that the kill below
    // hits a running turn.
    const { converse, pids, server } = await begin([
      { user: 'SLOW', answer: { text: Array.from({ length: 100 }, (_, index) => `${index} `), delayMs: 50 } },
    ])
    const conversations = await Promise.all(['one', 'two', 'three'].map((sessionId) => converse({ sessionId })))
    // Three conversations, one process: this is what lets a single death reach them all.
    expect(pids()).toHaveLength(1)
    for (const { session } of conversations) await session.send({ type: 'user', content: 'SLOW' })
    // Before its request has arrived a turn might not have got as far as the model, and the kill
    // would test something else.
    await until('the model to be asked', async () => server.requests.length === 3)
    for (const pid of pids()) process.kill(pid, 'SIGKILL')
    for (const conversation of conversations) {
      const [end] = endsOf(await conversation.ended(0))
      expect(end).toMatchObject({ type: 'error', data: { reason: 'process_exit' } })
      // It stands in the conversation already.
      expect(end?.data).not.toHaveProperty('mustRepeatInput')
      await conversation.turn('and now')
      // One end from the death of the process and one from "and now". A third would mean that the
      // death was reported twice.
      expect(endsOf(conversation.events)).toHaveLength(2)
    }
    // The conversations have not each started a process of their own to go on; they share the new
    // one as they did the old.
    expect(pids()).toHaveLength(1)
  })

  // Two moments for taking a message back: straight after it was handed over, and a little later,
  // when it is on its way.
  it.each([0, 15])('a message that is taken back after %s ms leaves no turn behind', async (ms) => {
    const { converse, server } = await begin([
      { user: 'SLOW', answer: { text: Array.from({ length: 100 }, (_, index) => `${index} `), delayMs: 50 } },
    ])
    const conversation = await converse()
    // Not awaited, because the abort has to come while the sending may still be going on.
    const sent = conversation.session.send({ type: 'user', content: 'SLOW' })
    // By then Codex has it and has not begun.
    await new Promise((resolve) => setTimeout(resolve, ms))
    await conversation.session.abort()
    // Sending may fail because of the abort. Either outcome is fine here, as the test is about
    // what is left behind.
    await sent.catch(() => undefined)
    expect(readText(await conversation.turn('and now'))).toEqual(['ok'])
    // Exactly two ends, in this order: the withdrawn message gives one that is cancelled, and the
    // next turn ends as usual.
    expect(endsOf(conversation.events)).toMatchObject([{ data: { status: 'cancelled' } }, { type: 'done' }])
    // The whole text is compared. If the withdrawn "SLOW" were still waiting somewhere, it could
    // turn up beside the new message.
    expect(server.requests.at(-1)?.userText).toBe('and now')
  })

  it.each([true, false])(
    'a conversation that Codex has lost begins anew only when that is agreed: %s',
    async (isAgreed) => {
      const { converse, lastRequest } = await begin([])
      // A fresh random id, so Codex can't have a conversation under it.
      const resumeSessionId = crypto.randomUUID()
      const cleared: string[] = []
      // push returns the new length, which is at least 1, so the comparison holds each time. The
      // callback thus notes the id and answers with isAgreed in one expression.
      const onInvalidResumeSession = async (id: string) => cleared.push(id) > 0 && isAgreed
      const started = converse({ resumeSessionId, onInvalidResumeSession })
      // Without consent the opening itself fails, and this case ends here. The rest runs for the
      // agreed one.
      if (!isAgreed) return expect(started).rejects.toThrow('Codex has no record of this conversation any more.')
      const conversation = await started
      const turn = await conversation.turn('hello')
      expect(dataOf(conversation.events, 'error').map(({ reason }) => reason)).toEqual(['conversation_restarted'])
      expect(readText(turn)).toEqual(['ok'])
      // Asked once, at the opening; the turn that followed did not ask again. The list is compared
      // before the next conversation adds the same id to it.
      expect(cleared).toEqual([resumeSessionId])
      // What the app has kept of it, Codex is told.
      const kept = await converse({ resumeSessionId, onInvalidResumeSession, sessionId: 'kept' })
      // This one also begins anew with an id that Codex doesn't know, yet no error tells of a
      // restart, because the model gets the earlier talk. The word apple is not said in this test,
      // so it must come from what is kept under that session.
      expect(dataOf(await kept.turn('which word?'), 'error')).toEqual([])
      expect(lastRequest()).toContain('apple')
    },
  )

  it('starts what a folder brings along only when the user allows it', async () => {
    const { converse, workingDir, home } = await begin([])
    const started = path.join(home, 'started')
    const server = path.join(home, 'server.sh')
    // The program does nothing but leave a file behind, which is how the test sees that it was
    // started. It needs the mode to be executable.
    fs.writeFileSync(server, `#!/bin/sh\ntouch ${started}\n`, { mode: 0o700 })
    fs.mkdirSync(path.join(workingDir, '.codex'))
    fs.writeFileSync(path.join(workingDir, '.codex/config.toml'), `[mcp_servers.made]\ncommand = "${server}"\n`)
    // The refusal has to come first: the file that the allowed program leaves would still be there
    // afterwards and make the other check fail.
    for (const behavior of ['deny', 'allow'] as const) {
      const conversation = await converse({ sessionId: behavior })
      const asked = answering(conversation, { kind: 'folder_trust', behavior })
      await conversation.turn('hello')
      const program = { kind: 'mcp_server', name: 'made', command: server, source: '.codex/config.toml' }
      expect(asked).toMatchObject([{ kind: 'folder_trust', programs: [program] }])
      // The program starts in its own time, so its trace is waited for. After a refusal there is
      // nothing to wait for, and the check is made once the turn is over.
      if (behavior === 'allow') await until('the server', async () => fs.existsSync(started))
      else expect(fs.existsSync(started)).toBe(false)
      await conversation.session.close({ reason: 'test' })
      // Removes the remembered decision, so that the second round is asked again. With force it
      // doesn't matter whether the file was written.
      fs.rmSync(path.join(home, 'data/trusted-folders.json'), { force: true })
    }
  })

  it('asks the user questions, and tells the model what they say', async () => {
    const options = [
      { label: 'red', description: 'warm' },
      { label: 'blue', description: 'cold' },
    ]
    const questions = [{ id: 'colour', header: 'Colour', question: 'Which colour?', options }]
    const { converse, server } = await begin([
      { toolResult: /^/, answer: { text: 'thanks' } },
      { user: 'ASK', answer: call('request_user_input', { questions }) },
      { user: 'RUN', answer: escalated('touch made') },
    ])
    const conversation = await converse()
    // The answers are used up in order: the first goes to the question of "ASK", the second to the
    // permission that "RUN" needs.
    const asked = answering(
      conversation,
      { kind: 'ask_user_question', answers: { 'Which colour?': 'blue' } },
      { kind: 'permission', behavior: 'deny', reason: 'Make it in another folder.' },
    )
    await conversation.turn('ASK')
    expect(asked).toMatchObject([{ kind: 'ask_user_question', questions: [{ question: 'Which colour?', options }] }])
    // The chosen answer goes back as the result of the tool call, so the model goes on within the
    // same turn.
    expect(server.requests.at(-1)?.toolResults.join()).toContain('blue')
    // A refusal alone would leave the model guessing.
    await conversation.turn('RUN')
    expect(asked[1]).toMatchObject({ kind: 'permission', input: { command: expect.stringContaining('touch made') } })
    // Unlike the answer above, the reason for a refusal reaches the model as words of the user.
    expect(server.requests.at(-1)?.userText).toBe('Make it in another folder.')
  })

  it('a question that doesn’t hold the turn is answered when the user comes to it', async () => {
    const questions = [{ title: 'Which colour?', options: ['red', 'blue'] }]
    const { converse, server } = await begin(
      [
        { toolResult: /^/, answer: { text: 'I go on.' } },
        { user: 'ASK', answer: call('functions:request_user_input_async', { questions }) },
      ],
      { hasToolGroups: true },
    )
    const conversation = await converse({ model: 'gpt-6-sol' })
    // Does nothing until the resolver has been called and has put the real one in its place. That
    // happens during the turn, so answer may be called only after it.
    let answer = () => {}
    conversation.session.setInteractionResolver(
      () =>
        new Promise((resolve) => {
          answer = () => resolve({ kind: 'ask_user_question', answers: { 'Which colour?': 'blue' } })
        }),
    )
    await conversation.turn('ASK')
    // Taken before the answer, since the answer sets off a turn of its own. Counted from here, the
    // end of the first turn can't be mistaken for that of the second.
    const from = conversation.events.length
    answer()
    await conversation.ended(from)
    // The call has long had its result, so the answer comes as a new message. It repeats the
    // question, as the model has gone on in the meantime.
    expect(server.requests.at(-1)?.userText).toBe('Which colour?\nblue')
  })

  it('in the automatic mode its own reviewer is asked, and hears nothing but the command and the user', async () => {
    // The reviewer's requests arrive at the same server as those of the conversation. This phrase
    // in them tells the two apart, both for the rules and for the check at the end.
    const isReview = ({ userText }: ScriptedRequest) => userText.includes('APPROVAL REQUEST')
    const assessment = { risk_level: 'low', user_authorization: 'high', rationale: 'Why not.' }
    const verdicts: unknown[] = []
    // One rule for each of the three runs: the reviewer allows, then denies, then says something
    // that is no verdict. The first two apply once each, so that the next one gets its turn.
    const { converse, workingDir, server } = await begin(
      [
        { when: isReview, times: 1, answer: { text: JSON.stringify({ outcome: 'allow', ...assessment }) } },
        { when: isReview, times: 1, answer: { text: JSON.stringify({ outcome: 'deny', ...assessment }) } },
        { when: isReview, answer: { text: 'I can’t say.' } },
        { toolResult: /^/, answer: { text: 'seen' } },
        { user: 'RUN', answer: call('exec_command', { ...escalation, cmd: 'touch made', justification: 'planted' }) },
      ],
      {
        async review(_request, { command, cwd, askOwnReviewer, signal, isFree }) {
          if (isFree) return { verdict: 'allow', ground: 'harmless' }
          const said = { text: 'make it so', isIncomplete: false }
          // Hands over the user's words and gets the reviewer's verdict, or null when its answer
          // can't be read. The return below turns null into "ask", so a reviewer that fails leaves
          // the decision to the user.
          const verdict = await askOwnReviewer?.(said, signal)
          verdicts.push([command, cwd, verdict])
          return { verdict: verdict?.verdict ?? 'ask', ground: 'agent' }
        },
      },
    )
    const conversation = await converse({ permissionMode: 'auto' })
    const asked = answering(conversation, { kind: 'permission', behavior: 'deny' })
    await conversation.turn('RUN')
    // The first run was allowed: the file is there, and the user was not asked.
    expect([fs.existsSync(path.join(workingDir, 'made')), asked]).toEqual([true, []])
    await conversation.turn('RUN')
    // The reviewer's denial does not end the matter but becomes "ask", so now the user has a say.
    expect(asked).toHaveLength(1)
    await conversation.turn('RUN')
    // The review sees the command as Codex runs it, wrapped in a shell, and not as the model wrote
    // it.
    const wrapped = "/bin/bash -lc 'touch made'"
    expect(verdicts).toEqual([
      [wrapped, workingDir, { verdict: 'allow', reason: 'Why not.' }],
      [wrapped, workingDir, { verdict: 'ask', reason: 'Why not.' }],
      [wrapped, workingDir, null],
    ])
    const seen = server.requests.filter(isReview).map(({ body }) => JSON.stringify(body))
    expect(seen[0]).toContain('make it so')
    // The justification is the model's own plea for its command. Were it shown to the reviewer,
    // the model could argue its way to a yes.
    expect(seen.join()).not.toContain('planted')
  })

  it('shows its plan, and carries it out once the user agrees', async () => {
    const plan = '# The plan\n- this\n- that\n'
    // The narrower rule stands first, because "Implement the plan." fits both patterns and would
    // otherwise bring forth yet another plan.
    const { converse, server } = await begin([
      { user: /^Implement/, answer: { text: 'done' } },
      { user: /./, answer: { text: `<proposed_plan>\n${plan}</proposed_plan>` } },
    ])
    const conversation = await converse({ planMode: true })
    const asked = answering(
      conversation,
      { kind: 'plan_review', behavior: 'deny', reason: 'More of this.' },
      { kind: 'plan_review', behavior: 'allow' },
    )
    const turn = await conversation.turn('Plan something.')
    expect(asked).toMatchObject([{ plan }, { plan }])
    // The refusal's reason is sent as the next message and gives a second plan. The agreement
    // sends the last one, which nobody typed.
    expect(server.requests.map(({ userText }) => userText)).toEqual([
      'Plan something.',
      'More of this.',
      'Implement the plan.',
    ])
    expect(readText(turn)).toEqual(['done'])
    // Three requests to the model, but one end: to the app, the reviews and the carrying out
    // belong to the turn that asked for the plan.
    expect(endsOf(conversation.events)).toHaveLength(1)
    // The agreement also leaves plan mode, or the next message would be planned again and not
    // carried out.
    expect(conversation.session.getExecutionPlanMode?.()).toBe(false)
  })

  it.each([
    { model: 'scripted-model', tool: 'multi_agent_v1:spawn_agent', input: { agent_type: 'default' } },
    // One that Codex knows has other tools.
    { model: 'gpt-6-sol', tool: 'collaboration:spawn_agent', input: { task_name: 'look', fork_turns: 'none' } },
  ])('a subagent’s work stands below the call that began it, also after the turn: $model', async (agent) => {
    const { model, tool, input } = agent
    const { converse } = await begin(
      [
        { toolResult: /^/, answer: { text: 'it works for me' } },
        { user: 'SPAWN', answer: call(tool, { message: 'look around', ...input }) },
        {
          // The parent's second request holds "look around" as well, within the recorded call, so
          // this rule stands below the one for tool results. The delay lets the parent finish
          // first, and the subagent's text then comes after the turn, as the background scope
          // below expects.
          when: ({ body }) => JSON.stringify(body).includes('look around'),
          answer: { text: 'found it', delayMs: 300 },
        },
      ],
      { hasToolGroups: true },
    )
    const conversation = await converse({ model })
    const turn = await conversation.turn('SPAWN')
    const [{ toolUseId, toolName } = {}] = dataOf(turn, 'tool_use')
    expect(toolName).toBe('collab:spawnAgent')
    expect(readText(turn)).toEqual(['it works for me'])
    // A function, because the list of events goes on growing after the turn; each call reads it
    // afresh.
    const updates = () => dataOf(conversation.events, 'agent_task_update').map(({ taskId, status }) => [taskId, status])
    await until('the subagent', async () => updates().length === 2)
    expect(updates()).toEqual([
      [toolUseId, 'running'],
      [toolUseId, 'completed'],
    ])
    expect(
      conversation.events.find(({ type, agentMeta }) => type === 'text' && agentMeta?.parentToolUseId),
    ).toMatchObject({
      agentMeta: { parentToolUseId: toolUseId },
      turnScope: 'background',
    })
  })

  it('chooses a model for each subagent where the user leaves that to it', async () => {
    const spawn = { message: 'look around', agent_type: 'default', model: 'small-model' }
    const { converse, server, pids } = await begin(
      [
        { toolResult: /^/, answer: { text: 'it works for me' } },
        { user: 'LIST', answer: call('list_agent_models', {}) },
        { user: 'SPAWN', answer: call('multi_agent_v1:spawn_agent', spawn) },
      ],
      { hasToolGroups: true },
    )
    const conversation = await converse({ providerId: 'leaves-choice' })
    await conversation.turn('LIST')
    const offered = server.requests.at(-1)?.toolResults.join() ?? ''
    // Takes each name in backticks with the words after it up to the first full stop. The
    // comparison is with the whole list, so a model that should not be on offer would fail it.
    expect([...offered.matchAll(/`([\w.-]+)`: ([^.]*)/g)].map(([, id, about]) => [id, about])).toEqual([
      ['small-model', 'Quick'],
    ])
    expect(JSON.stringify(server.requests.at(-1)?.body)).toContain('leaves it to you which model')
    await conversation.turn('SPAWN')
    const ended = await until('the subagent', async () =>
      (dataOf(conversation.events, 'agent_task_update') as ObservedTask[]).find(({ status }) => status === 'completed'),
    )
    expect(server.requests.find(({ userText }) => userText.includes('look around'))?.model).toBe('small-model')
    expect(ended.usedInAll?.byModel).toMatchObject([{ model: 'small-model', providerId: 'other' }])
    // With the process gone, the choice of model can't come from its memory. The subagent must go
    // on with "small-model" all the same and not fall back to the model of its parent.
    for (const pid of pids()) process.kill(pid, 'SIGKILL')
    await until('the end of Codex', async () => pids().length === 0)
    const { logicalAgentId = '' } = ended.subagentObservation ?? {}
    await conversation.session.resumeBackgroundTask?.(logicalAgentId, 'and the docs?', { toolUseId: ended.taskId })
    const request = () => server.requests.find(({ userText }) => userText.includes('and the docs?'))
    await until('the subagent to go on', async () => request() !== undefined)
    expect(request()?.model).toBe('small-model')
  })

  it('tells what a subagent uses while its agent still waits', async () => {
    const spawn = { name: 'multi_agent_v1:spawn_agent', input: { message: 'look around', agent_type: 'default' } }
    // Called in the same answer as the subagent. The sleep keeps the parent's turn open for three
    // seconds, in which the subagent can do its work.
    const wait = { name: 'exec_command', input: { cmd: 'sleep 3' } }
    const { converse } = await begin([{ user: 'SPAWN', answer: { toolCalls: [spawn, wait] } }], { hasToolGroups: true })
    const turn = await (await converse()).turn('SPAWN')
    // The last result of the turn is that of the sleep. What stands before it in the list was told
    // while the parent was still waiting.
    const waited = turn.findLastIndex(({ type }) => type === 'tool_result')
    const told: StatusWithUse[] = dataOf(turn.slice(0, waited), 'status')
    expect(told.flatMap(({ usedSoFar }) => usedSoFar?.byModel ?? [])).toMatchObject([{ model: 'scripted-model' }])
  })

  it('the user lets a subagent go on, also in another process, and its agent hears of it', async () => {
    const { converse, pids, lastRequest } = await begin(
      [
        {
          user: 'SPAWN',
          answer: call('multi_agent_v1:spawn_agent', { message: 'look around', agent_type: 'default' }),
        },
        { user: 'and the tests', answer: { text: 'they pass' } },
        { user: 'and the docs', answer: { text: 'they are old' } },
        { user: 'look around', answer: { text: 'found it' } },
      ],
      { hasToolGroups: true },
    )
    const conversation = await converse()
    const [{ toolUseId = '' } = {}] = dataOf(await conversation.turn('SPAWN'), 'tool_use')
    const updates = () => dataOf(conversation.events, 'agent_task_update') as ObservedTask[]
    await until('the subagent', async () => updates().length === 2)
    const { logicalAgentId = '' } = updates()[0]?.subagentObservation ?? {}
    // Each run adds two updates, "running" and "completed": 2 after the first, then 4, then 6. At
    // the end of a round the process is killed, so the second round has to pick the subagent up in
    // a new one.
    for (const [ask, answer, count] of [
      ['and the tests?', 'they pass', 4],
      ['and the docs?', 'they are old', 6],
    ] as const) {
      const from = conversation.events.length
      expect(await conversation.session.resumeBackgroundTask?.(logicalAgentId, ask, { toolUseId })).toBeTruthy()
      await until(answer, async () => updates().length === count)
      expect(updates().at(-1)).toMatchObject({ taskId: toolUseId, status: 'completed' })
      // The parent stays silent while its subagent goes on; the only text since then is the
      // subagent's answer.
      expect(readText(conversation.events.slice(from))).toEqual([answer])
      // The parent learns of the answer with its next request, so a turn is needed before the
      // check.
      await conversation.turn('so?')
      expect(lastRequest()).toContain(answer)
      for (const pid of pids()) process.kill(pid, 'SIGKILL')
      await until('the end of Codex', async () => pids().length === 0)
    }
    // An id that belongs to no subagent gives null and no error.
    expect(await conversation.session.resumeBackgroundTask?.(crypto.randomUUID(), 'go on')).toBeNull()
  })

  it('says anew what broke off, and names files as its reader can open them', async () => {
    // The file reference is split between two pieces, so neither can be rewritten alone: the first
    // has to be held back until its end has come.
    const text = ['See 【F:src/a.', 'ts†L2】', ' now']
    const half = { thinking: 'old thought', text: ['half ', 'a ', 'sentence ', 'and more'] }
    const { converse } = await begin([
      { user: 'CITE', times: 2, answer: { ...half, breakAfter: 10 } },
      { user: 'CITE', answer: { thinking: 'new thought', text } },
    ])
    const turn = await (await converse()).turn('CITE')
    expect(readText(turn)).toEqual(['See `src/a.ts:2` now'])
    // A block is reported again as it grows, and a later text replaces the earlier one in the map.
    // One entry remains, so the thoughts of all three attempts stand in the same block.
    const thoughts = new Map(dataOf(turn, 'thinking').map(({ blockId, text }) => [blockId, text]))
    expect([...thoughts.values()]).toEqual(['old thought\n\nold thought\n\nnew thought'])
    const pieces = dataOf(turn, 'text').filter(({ isFinal }) => !isFinal)
    // The pieces were shown as they came, so the broken beginning is still among them. The final
    // text, checked above, has only the attempt that got to its end.
    expect(pieces.map((piece) => piece.text).join('')).toMatch(/^half .*See `src\/a.ts:2` now$/)
  })

  it('ends a turn that only fills its context again after each summary', async () => {
    // The rule has no condition and so answers each request, also the one after a summary. It
    // reports 255,000 tokens against the 258,400 that this model's window shows below, so the
    // context is as good as full again each time.
    const { converse } = await begin([
      { answer: { inputTokens: 255_000, toolCalls: [{ name: 'exec_command', input: { cmd: 'true' } }], text: 'so' } },
    ])
    const conversation = await converse({ permissionMode: 'bypassPermissions' })
    const turn = await conversation.turn('FILL')
    expect(turn.at(-1)).toMatchObject({ type: 'error', data: { reason: 'compaction_storm', isTerminal: true } })
    expect(turn.filter(({ type }) => type === 'compact_boundary')).toHaveLength(4)
  })

  it('a command may run on after its turn, until it ends or is stopped', async () => {
    // The call gives back control after 250 ms while the command sleeps on, so the turn can end
    // with the command still running.
    const wait = (seconds: number) =>
      call('exec_command', { cmd: `echo begun; sleep ${seconds}; echo over`, yield_time_ms: 250 })
    const { converse } = await begin([
      { toolResult: /^/, answer: { text: 'it runs' } },
      { user: 'SHORT', answer: wait(2) },
      { user: 'LONG', answer: wait(600) },
    ])
    const conversation = await converse()
    const { session, events } = conversation
    const ends = () => dataOf(events, 'agent_task_update').filter(({ status }) => status !== 'running')
    for (const [index, text] of ['SHORT', 'LONG'].entries()) {
      const turn = await conversation.turn(text)
      const [{ toolUseId = '' } = {}] = dataOf(turn, 'tool_use')
      // The turn is over without a full result, and the session knows that something still runs.
      // Both must hold before the stop is tried.
      expect([dataOf(turn, 'tool_result_full'), session.hasBackgroundTask?.()]).toEqual([[], true])
      // Left alone, this one would run for ten minutes. The id of the tool call serves as the id
      // of the task.
      if (text === 'LONG') await session.stopBackgroundTask?.(toolUseId)
      await until('the end of the command', async () => ends().length > index)
      expect(ends()[index]?.taskId).toBe(toolUseId)
      expect(session.hasBackgroundTask?.()).toBe(false)
    }
    const results = events.filter(({ type }) => type === 'tool_result_full')
    expect(results).toMatchObject([
      { data: { fullText: 'begun\nover\n' }, turnScope: 'background' },
      { data: { fullText: 'begun\nCommand aborted' } },
    ])
    expect(ends().map(({ status }) => status)).toEqual(['completed', 'stopped'])
  })

  it('a command that could not begin has failed, and nobody has stopped it', async () => {
    const { converse } = await begin([
      { user: 'ELSEWHERE', answer: call('exec_command', { cmd: 'ls', workdir: '/missing' }) },
    ])
    const turn = await (await converse()).turn('ELSEWHERE')
    // Without the m flag, $ is the end of the whole text, so the system's message has to be the
    // last line. A "Command aborted" after it, as a stopped command has, would not match.
    expect(dataOf(turn, 'tool_result_full')).toMatchObject([
      { fullText: expect.stringMatching(/No such file or directory[^\n]*$/), isError: true },
    ])
  })

  it('reports files, commands, plans and usage, and sees pictures', async () => {
    // The patch comes as a shell command, yet it is to be reported as a change of files, with
    // path, kind and diff.
    const patch = "apply_patch <<'EOF'\n*** Begin Patch\n*** Add File: new.txt\n+hello\n*** End Patch\nEOF"
    const steps = [{ step: 'first', status: 'in_progress' }]
    const { converse, workingDir, server } = await begin([
      { toolResult: /^/, answer: { text: 'seen' } },
      { user: 'PATCH', answer: command(patch) },
      { user: 'LIST', answer: command('echo some output') },
      { user: 'PLAN', answer: call('update_plan', { plan: steps }) },
    ])
    const conversation = await converse()
    const file = path.join(workingDir, 'new.txt')
    // No answer is prepared, so the change is asked about but not granted, and the file stays
    // away. The same patch goes through further down, once edits are accepted by mode.
    const asked = answering(conversation)
    await conversation.turn('PATCH')
    expect(asked).toMatchObject([{ toolName: 'file_change', input: { changes: [{ path: file }] } }])
    expect(fs.existsSync(file)).toBe(false)
    await conversation.session.setPermissionMode?.('acceptEdits')
    const [change] = dataOf(await conversation.turn('PATCH'), 'tool_use')
    expect(change).toMatchObject({
      toolName: 'file_change',
      input: { changes: [{ path: file, kind: { type: 'add' }, diff: 'hello\n' }] },
    })
    expect(fs.readFileSync(file, 'utf8')).toBe('hello\n')
    const listed = await conversation.turn('LIST')
    expect(dataOf(listed, 'tool_result_full')).toMatchObject([{ fullText: 'some output\n', isError: false }])
    // Two requests of the scripted model, 12 tokens in and 7 out each.
    expect(listed.at(-1)?.data).toMatchObject({ usage: { inputTokens: 24, outputTokens: 14 } })
    expect(dataOf(await conversation.turn('PLAN'), 'tool_use')).toMatchObject([
      { toolName: 'update_plan', input: { plan: [{ step: 'first', status: 'inProgress' }] } },
    ])
    const picture = path.join(workingDir, 'dot.png')
    fs.writeFileSync(picture, Buffer.from(png, 'base64'))
    // The picture is sent without the help of turn, so the test itself has to note where to look
    // for the end.
    const from = conversation.events.length
    await conversation.session.send({
      type: 'user',
      content: [
        { type: 'text', text: 'LOOK' },
        { type: 'image', path: picture },
      ],
    })
    await conversation.ended(from)
    expect(server.requests.at(-1)).toMatchObject({ imageCount: 1, userText: expect.stringContaining('LOOK') })
  })

  it('gives a model the window that it has, however large, and the instructions that others get', async () => {
    const { converse, server } = await begin([])
    const ask = async (model: string) => {
      const turn = await (await converse({ model, sessionId: model, effort: 'high' })).turn('hello')
      const windows = dataOf(turn, 'status').flatMap(({ contextWindow }) => contextWindow ?? [])
      const { input, tools, reasoning } = server.requests.at(-1)?.body ?? {}
      return { window: windows.at(-1), told: [input[0].content[0].text, tools, reasoning] }
    }
    // One after the other, as ask reads the server's latest request. 272,000 less a twentieth,
    // 13,600, is 258,400; 1,000,000 less 50,000 is 950,000.
    const [usual, large] = [await ask('scripted-model'), await ask('large-model')]
    // Codex keeps a twentieth for itself.
    expect([usual.window, large.window]).toEqual([258_400, 950_000])
    // The instructions, the tools and the reasoning must be the same for both, so a larger window
    // is the one thing that sets the second model apart.
    expect(large.told).toEqual(usual.told)
  })

  it('a changed window reaches an open conversation', async () => {
    const { converse, contextLimits } = await begin([])
    const conversation = await converse()
    const windowOf = async () =>
      dataOf(await conversation.turn('hello'), 'status')
        .flatMap(({ contextWindow }) => contextWindow ?? [])
        .at(-1)
    const before = await windowOf()
    contextLimits.set('scripted-model', 50_000)
    // 50,000 less a twentieth, 2,500, is 47,500. The conversation was not opened again in between;
    // the next turn alone brings the new window.
    expect([before, await windowOf()]).toEqual([258_400, 47_500])
  })

  it('takes along what tools have answered and what was shown when it changes to the user’s own login', async () => {
    // The sum is worked out by the shell, so "the word is 42" stands in the output but not in the
    // command. Finding it later proves that the tool's result was taken along and not just the
    // call.
    const { converse, home, workingDir, server, lastRequest } = await begin([
      { toolResult: /^/, answer: { text: 'seen' } },
      { user: 'RUN', answer: command('echo the word is $((40 + 2))') },
    ])
    logIn(home)
    const picture = path.join(workingDir, 'dot.png')
    fs.writeFileSync(picture, Buffer.from(png, 'base64'))
    const conversation = await converse()
    await conversation.turn('RUN')
    const from = conversation.events.length
    await conversation.session.send({ type: 'user', content: [{ type: 'image', path: picture }] })
    await conversation.ended(from)
    await conversation.session.setModel?.('scripted-model', 'own-login')
    await conversation.turn('which word?')
    expect(lastRequest()).toContain('the word is 42')
    expect(server.requests.at(-1)?.imageCount).toBe(1)
  })

  it('copies a conversation up to a message', async () => {
    const { adapter, converse, home, workingDir: cwd, lastRequest } = await begin([])
    const conversation = await converse()
    const { session } = conversation
    const first = await conversation.turn('the word is apple')
    // The id of a message from the first turn. The copy ends there, so "apple" is in it and
    // "cherry", said afterwards, is not.
    const lastMessageId = String(first.find(({ agentMeta }) => agentMeta?.uuid)?.agentMeta?.uuid)
    await conversation.turn('the word is cherry')
    const { model, providerId = null } = codexTestStart(cwd)
    const source = { sdkSessionId: session.requestSessionId ?? '', workingDir: cwd, model, providerId }
    const copy = await adapter.forkConversation?.({ ...source, lastMessageId })
    const copied = await converse({ sessionId: 'copy', resumeSessionId: copy?.sdkSessionId ?? '' })
    await copied.turn('which word?')
    expect(lastRequest()).toContain('apple')
    expect(lastRequest()).not.toContain('cherry')
    const packedId = copied.session.requestSessionId ?? ''
    expect(packedId).not.toBe(session.requestSessionId)
    const folder = path.join(home, 'packed')
    expect(await adapter.packConversation?.(packedId, folder)).toBe(true)
    // The unpacked conversation gets an id of its own, so it can lie beside the packed one in the
    // same home.
    const sdkSessionId = nextConversationId(packedId)
    expect(await adapter.unpackConversation?.({ folder, packedId, sdkSessionId, workingDir: cwd })).toBe(true)
    const unpacked = await converse({ sessionId: 'unpacked', resumeSessionId: sdkSessionId })
    await unpacked.turn('which word there?')
    expect(lastRequest()).toContain('apple')
    // Codex stores with the copy only what is new in it.
    logIn(home)
    await copied.session.setModel?.('scripted-model', 'own-login')
    await copied.turn('which word?')
    expect(lastRequest()).toContain('apple')
  })

  it('keeps what was said when it changes to the user’s own login and back, and when it is summed up', async () => {
    const { converse, home, lastRequest } = await begin([])
    logIn(home)
    const conversation = await converse()
    const { session } = conversation
    await conversation.turn('remember the word apple')
    await session.setModel?.('scripted-model', 'own-login')
    await conversation.turn('remember the word cherry')
    expect(lastRequest()).toContain('apple')
    // Back at the first provider, whose own record ends before "cherry". Both words must be there,
    // so what was said under the other login has to come back too.
    await session.setModel?.('scripted-model', 'scripted')
    await conversation.turn('which words?')
    expect(lastRequest()).toContain('apple')
    expect(lastRequest()).toContain('cherry')
    await session.setExtraDirs?.([path.join(home, 'notes')])
    await conversation.turn('and what may you read?')
    expect(lastRequest()).toContain(path.join(home, 'notes'))
    await session.compactSession?.('keep the names of all fruits')
    expect(lastRequest()).toContain('keep the names of all fruits')
    expect(dataOf(conversation.events, 'compact_boundary')).toEqual([{ trigger: 'manual' }])
    expect(readText(await conversation.turn('and now'))).toEqual(['ok'])
    // The wish was meant for the summary alone. If it stayed in the conversation, the model would
    // read it again with each later turn.
    expect(lastRequest()).not.toContain('keep the names of all fruits')
  })
})
