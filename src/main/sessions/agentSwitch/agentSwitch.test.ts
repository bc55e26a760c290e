/*
 * Sends messages through a test session host whose coordinator hooks are wired to the agent
 * switch, with fake claude-code and pi agents behind it. Before an input goes out, the switch may
 * change the agent or begin a new conversation, and then gives the text that the agent has to be
 * told first. Tests read that text from `told`, the history from `roles`, and the conversation
 * that was resumed from the `startOptions` of the latest handle. A planned switch does nothing
 * until the next message, and a failed start is followed by `retryLastError`, which sends the same
 * message again.
 */
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import { type AgentSwitchChange, agentSwitchChannels, sessionChannels } from '@marnu/maker-shared/channels'
import type { InteractionDecision } from '@marnu/maker-shared/interactions'
import { afterEach, beforeAll, beforeEach, expect, test } from 'vitest'
import { done, FakeAgent, type FakeAgentScript, fail, say, useTool } from '../../engine/testing/fakeAgent'
import { addSession } from '../../localDb/schema/testRows'
import { createTestDatabase, type TestDatabase } from '../../localDb/testing/testDatabase'
import { startTestEngine } from '../engine.testing'
import { silentLogger, startTestRecords, typedInput } from '../records.testing'
import { createAgentSwitch } from '.'

const { agentSwitch } = agentSwitchChannels.maker

// It is loaded with the first answer, which here would take longer than the tests wait.
beforeAll(() => import('../rows/markdownText'))

let database: TestDatabase
beforeEach(async () => {
  database = await createTestDatabase()
  // The mode 'auto' is not among those that pi offers below, so a switch to pi has to choose
  // another one.
  addSession(database.connection, 's1', {
    title: '',
    working_dir: '/work',
    model: 'fake-model',
    permission_mode: 'auto',
  })
})
afterEach(() => database.close())

/**
 * One turn for each text: answers('one', 'five') answers the first message with 'one' and the
 * second with 'five'.
 */
const answers = (...texts: string[]) => texts.map((text) => [say(text), done()])

/** A session host with all three agents, whose inputs pass the switch on their way. */
function startApp(scripts: Partial<Record<AgentKind, FakeAgentScript>> = {}, decide = (_labels: string[]) => '') {
  const app = startTestRecords(database.client)
  const { records, router, pushes } = app
  // The script is spread last, so a test can replace the defaults given here.
  const claude = new FakeAgent({ kind: 'claude-code', ...scripts['claude-code'] })
  const pi = new FakeAgent({
    kind: 'pi',
    capabilities: { permissionModes: [{ id: 'ask' }, { id: 'acceptEdits' }] },
    ...scripts.pi,
  })
  const { host, coordinator } = startTestEngine(records, claude, pi)
  // Answers at once in place of the user. `decide` gets the labels of the first question and
  // returns the one to choose.
  const questions = {
    async ask(_: string, request: Parameters<Parameters<typeof createAgentSwitch>[0]['questions']['ask']>[1]) {
      const [asked] = request.kind === 'ask_user_question' ? request.questions : []
      const answer = decide((asked?.options ?? []).map(({ label }) => label))
      return { kind: 'ask_user_question', answers: { [asked?.question ?? '']: answer } } satisfies InteractionDecision
    },
    dismiss() {},
  }
  // The pushes of the switch join those of the records, so `app.told` finds both.
  const captureOwner = () => ({
    isCurrent: () => true,
    db: database.client,
    push: (channel: { readonly name: string }, payload: unknown) =>
      void pushes.push({ channel: channel.name, payload }),
  })
  const switches = createAgentSwitch({
    captureOwner,
    router,
    host,
    coordinator,
    questions,
    // With 100,000 tokens for 'small-model' and 200,000 for the rest, the same conversation can
    // fit one model and not the other.
    contextWindowOf: (_, model) => (model === 'small-model' ? 100_000 : 200_000),
    userDataDir: '/data',
    // Gives back the key itself, so the labels that `decide` sees are text keys.
    text: (key) => key,
    logger: silentLogger,
  })
  /** What the agents were told beside the inputs, in order. */
  const told: (string | null)[] = []
  // The order matters: `beforeTurn` settles which agent and conversation get the input, and what
  // must be told depends on that. An input that `beforeTurn` refuses adds nothing to `told`.
  coordinator.hooks.beforeDispatchUserTurn.set(async (sessionId, input) => {
    await switches.beforeTurn(sessionId, input)
    told.push(await switches.tellBeforeInput(sessionId))
  })
  // Lets the switch hear of an input that did not reach its agent, so that it can hand the session
  // back.
  coordinator.hooks.onUndispatchedUserTurn.set((sessionId, _, reason) => switches.noteUndispatched(sessionId, reason))
  const settle = async () => {
    for (let step = 0; step < 20; step++) await new Promise(setImmediate)
  }
  return {
    ...app,
    claude,
    pi,
    coordinator,
    told,
    changes: () => app.told<AgentSwitchChange>(agentSwitch.onChanged.name),
    settle,
    plan: (targetAgentKind: AgentKind) =>
      app.ask(agentSwitch.plan, 's1', {
        targetAgentKind,
        model: 'next-model',
        providerId: 'p1',
        effort: null,
        fastMode: false,
      }),
    async send(text: string) {
      await coordinator.ensureQueueRestored('s1')
      coordinator.enqueue('s1', typedInput(text))
      await settle()
    },
    session: () => app.ask(sessionChannels.localDb.sessions.get, 's1'),
    // The roles of the history in one string, which also shows where the lines about a switch or a
    // new conversation stand.
    async roles() {
      const { messages } = await app.ask(sessionChannels.localDb.messages.list, 's1', { limit: 100 })
      return messages.map(({ role }) => role).join(' ')
    },
  }
}

test('the chosen agent takes over with the next message and knows the rest; the first one goes on where it was', async () => {
  const app = startApp({ 'claude-code': { turns: answers('one', 'five') }, pi: { turns: answers('three', 'four') } })
  await app.send('first')
  const own = (await app.session())?.sdkSessionId
  await app.plan('pi')
  // The plan alone leaves the session as it is. Its row names claude-code 'cc'.
  expect(await app.session()).toMatchObject({ agentKind: 'cc' })
  await app.send('second')
  expect(app.told[1]).toMatch(/User: first\n+Agent: one/)
  // The new message reaches the agent as its input. In the text before it, it would be said twice.
  expect(app.told[1]).not.toContain('second')
  expect(await app.session()).toMatchObject({ agentKind: 'pi', model: 'next-model', permissionMode: 'acceptEdits' })
  expect(await app.roles()).toBe('user assistant agent_switch user assistant')
  await app.send('third')

  await app.plan('claude-code')
  await app.send('fourth')
  // The first agent goes back to its own conversation, not to a new one.
  expect(app.claude.handle.startOptions.resumeSessionId).toBe(own)
  // Only the two messages that change the agent bring a text along. The third stays with pi, which
  // knows everything by then.
  expect(app.told.map((text) => text !== null)).toEqual([false, true, false, true])
  expect(app.told[3]).toMatch(/User: second\n+Agent: three\n+User: third\n+Agent: four/)
  // Claude-code resumed a conversation that holds the first exchange, so it is told just what it
  // missed.
  expect(app.told[3]).not.toContain('first')
})

test('an agent that does not start gives the session back, and the message can go to the earlier one', async () => {
  const app = startApp({ 'claude-code': { turns: answers('one', 'two') }, pi: { starts: ['no login'] } })
  await app.send('first')
  const before = await app.session()
  await app.plan('pi')
  await app.send('second')
  expect(app.coordinator.getProjection('s1').error).toContain('no login')
  const { agentKind, model, sdkSessionId, permissionMode } = before ?? {}
  // Not only the agent is put back: model, conversation and permission mode are those from before
  // the switch.
  expect(await app.session()).toMatchObject({ agentKind, model, sdkSessionId, permissionMode })
  // The text for pi was made before its start failed, so it stands in the list although pi never
  // got it.
  expect(app.told[1]).not.toBeNull()
  const changes = app.changes()
  expect(changes.at(-1)).toMatchObject({ intent: null, failure: { agentKind: 'pi', staysWith: 'claude-code' } })
  app.coordinator.retryLastError('s1')
  await app.settle()
  expect(app.claude.handle.startOptions.resumeSessionId).toBe(sdkSessionId)
  // The line about the switch is gone again, and the message that was sent twice is there once.
  expect(await app.roles()).toBe('user assistant user assistant')
  // Claude-code resumes its own conversation and has missed nothing.
  expect(app.told[2]).toBeNull()
})

test('an agent whose own conversation can not be opened any more begins a new one and is told everything', async () => {
  const app = startApp({
    'claude-code': { turns: answers('one', 'three'), starts: [null, 'no such conversation'] },
    pi: { turns: answers('two') },
  })
  await app.send('first')
  await app.plan('pi')
  await app.send('second')
  await app.plan('claude-code')
  await app.send('third')
  // The failed resume has dropped the stored conversation, so the retry can not run into it again.
  expect(await app.session()).toMatchObject({ agentKind: 'cc', sdkSessionId: null })
  app.coordinator.retryLastError('s1')
  await app.settle()
  expect(app.claude.handle.startOptions.resumeSessionId).toBeUndefined()
  // A new conversation knows nothing, so its own earlier part is told too, unlike after a resume.
  expect(app.told.at(-1)).toMatch(/first.*one.*second.*two/s)
})

// The last column is how many times claude-code is closed.
test.each([
  ['end', 'pi', 1],
  ['keep', 'cc', 0],
] as const)('work in the background ends only when the user says so: %s', async (choice, agentKind, index) => {
  const asked: string[][] = []
  const scripts = { 'claude-code': { turns: answers('one', 'two') }, pi: { turns: answers('two') } }
  const app = startApp(scripts, (labels) => {
    asked.push(labels)
    // The first label ends the work, the second keeps it.
    return labels[choice === 'end' ? 0 : 1] ?? ''
  })
  await app.send('first')
  // From here on the agent says that something still works beside its turns, and the switch has to
  // ask first.
  app.claude.handle.backgroundTask = true
  await app.plan('pi')
  await app.send('second')
  expect(asked).toHaveLength(1)
  expect(await app.session()).toMatchObject({ agentKind })
  expect(app.claude.handle.calls.filter((call) => call.startsWith('close'))).toHaveLength(index)
  // The plan is used up either way. Whoever keeps the work is not asked again with the next
  // message.
  expect(await app.ask(agentSwitch.get, 's1')).toBeNull()
})

test('a conversation that has outgrown a smaller model goes on in a new one that is told what came before', async () => {
  const app = startApp({ 'claude-code': { turns: answers('one', 'two', 'three') } })
  await app.send('first')
  const own = (await app.session())?.sdkSessionId
  // Written by hand, as the fake answers are far too short to fill a context. 60,000 still fits
  // the 100,000 of the small model, so the next message stays in the same conversation.
  database.connection.exec('UPDATE sessions SET context_tokens = 60000')
  await app.ask(sessionChannels.maker.setSessionSettings, 's1', { model: 'small-model' })
  await app.send('second')
  expect(app.claude.handles).toHaveLength(1)
  await app.ask(sessionChannels.maker.setSessionSettings, 's1', { model: 'fake-model' })
  await app.send('third')
  // 95,000 is below 100,000 but leaves too little room, so here a new conversation begins.
  database.connection.exec('UPDATE sessions SET context_tokens = 95000')
  await app.ask(sessionChannels.maker.setSessionSettings, 's1', { model: 'small-model' })
  await app.send('fourth')
  expect(app.claude.handle.startOptions).not.toMatchObject({ resumeSessionId: own })
  expect(app.told.map((text) => text !== null)).toEqual([false, false, false, true])
  expect(app.told[3]).toMatch(/no longer fits.*first.*one.*third.*three/s)
  // The history ends with the message, since three answers were scripted and this is the fourth
  // turn.
  expect(await app.roles()).toMatch(/assistant compact_boundary user$/)
})

const tooLong = fail('Prompt is too long')

test('a conversation that is too long goes on in a new one: the message once more, or the work that had begun', async () => {
  // The turns are used up in order across conversations: after the second one fails, its
  // repetition gets 'two', and after the fourth, the retry gets 'three'.
  const turns = [...answers('one'), [tooLong], ...answers('two'), [useTool('t1'), tooLong], ...answers('three')]
  const app = startApp({ 'claude-code': { turns } })
  await app.send('first')
  const own = (await app.session())?.sdkSessionId
  await app.send('second')
  // Nothing had been done in the failed turn, so the message goes out again by itself, without a
  // retry from the test.
  expect(app.claude.handles).toHaveLength(2)
  expect(app.claude.handle.startOptions).not.toMatchObject({ resumeSessionId: own })
  expect(await app.roles()).toBe('user assistant compact_boundary user assistant')
  expect(app.told.at(-1)).toMatch(/no longer fits.*first.*one/s)
  expect(app.told.at(-1)).not.toContain('second')

  await app.send('third')
  // This turn had already used a tool. It is not repeated by itself but waits for the retry.
  expect(app.claude.handles).toHaveLength(2)
  app.coordinator.retryLastError('s1')
  await app.settle()
  expect(app.claude.handles).toHaveLength(3)
  // The new conversation learns what had begun, with the tool call marked as not finished, so that
  // it can go on from there.
  expect(app.told.at(-1)).toMatch(/User: third\s+The agent worked:\s+- used Bash → not finished/)
  expect(await app.roles()).toMatch(/user tool_use compact_boundary user assistant$/)
})

test('an end of the app between the new conversation and its line in the history is made good, once', async () => {
  const app = startApp({ 'claude-code': { turns: [...answers('one'), [tooLong]], starts: [null, 'no login'] } })
  await app.send('first')
  await app.send('second')
  expect(app.coordinator.getProjection('s1').error).toContain('no login')
  // Removes the line from the history while the new conversation stays noted, as if the app had
  // ended between the two writes.
  database.connection.exec("DELETE FROM messages WHERE role = 'compact_boundary'")
  app.coordinator.retryLastError('s1')
  await app.settle()
  expect(await app.roles()).toBe('user assistant compact_boundary user')
  expect(app.told.at(-1)).toMatch(/first.*one/s)
  // The count shows that the retry did not note a second new conversation. Rows of this role do
  // not appear in `roles`.
  expect(
    database.connection.prepare("SELECT count(*) AS n FROM messages WHERE role = 'context_rebuild'").get(),
  ).toEqual({ n: 1 })
})

test('work in the background ends for a new conversation only when the user says so', async () => {
  // Read at each question, so the test can change its mind between two retries.
  let answer = 'chat.contextFull.keepWork'
  // The empty turn stays open, which leaves time to set the background task before the turn fails.
  const turns = [...answers('one'), [], ...answers('two')]
  const app = startApp({ 'claude-code': { turns } }, () => answer)
  await app.send('first')
  await app.send('second')
  app.claude.handle.backgroundTask = true
  app.claude.handle.emit(tooLong)
  await app.settle()
  app.coordinator.retryLastError('s1')
  await app.settle()
  // Keeping the work means that the message can not go out: the retry ends with an error and the
  // old conversation stays.
  expect(app.coordinator.getProjection('s1').error).toMatch(/work goes on in the background/)
  expect(app.claude.handles).toHaveLength(1)
  answer = 'chat.contextFull.endWork'
  app.coordinator.retryLastError('s1')
  await app.settle()
  expect(app.claude.handles).toHaveLength(2)
  // The message is not stored again by the retries, so the boundary comes after it and the answer
  // follows directly.
  expect(await app.roles()).toMatch(/user compact_boundary assistant$/)
})
