/*
 * Tests what plug-ins can do to messages and answers, and what they hear of sessions. Installed
 * handlers get the gateway's messages and reply through say, here called tell, under the key
 * '_root__' plus their id. One test drives the gateway alone with a faked runtime, where no
 * verdict can arrive; the others work with what startGhostWork sets up. As rulings and turns go on
 * in the background, results are awaited with until.
 */
import { createAppInput } from '@marnu/maker-shared/appInput'
import { authorityOf } from '@marnu/maker-shared/authority'
import { type GhostNotice, ghostJobChannels, sessionChannels } from '@marnu/maker-shared/channels'
import type { QueuedAgentInput } from '@marnu/maker-shared/inputQueue'
import { projectAgentFacingText } from '@marnu/maker-shared/references/agentReferences'
import type { SessionMessage } from '@marnu/maker-shared/sessionRecords'
import { expect, test } from 'vitest'
import { done, say } from '../../engine/testing/fakeAgent'
import { silentLogger, typedInput } from '../../sessions/records.testing'
import { readLastAnswer, readSaid } from '../../sessions/rows/said'
import { startGhostWork, until } from '../jobs/work.testing'
import { createGhostGateway } from './gateway'
import { createSharedWait } from './sharedWait'

type Message = Readonly<Record<string, unknown>> & { readonly data?: { readonly text?: string } }

/**
 * A gateway whose plug-in always runs and takes each message but never rules: slots.add throws the
 * verdict handler away, so every question that is sent ends at its time limit.
 */
async function startGateway() {
  const { install, running } = await startGhostWork()
  const ghost = install('silent', {})
  running.add(ghost.key)
  let asked = 0
  let installed = ghost
  const gateway = createGhostGateway({
    installed: { list: () => [installed], find: () => installed, onChanged: () => () => {} },
    runtime: {
      ...{ stateOf: () => 'running', spawn: async () => ({ ok: true }), keepAwake: () => () => {} },
      // Counts and says yes in one step: the first call makes asked 1, and 1 > 0 reports a
      // successful send.
      send: () => ++asked > 0,
    },
    ...{ slots: { add: () => {} }, onFused: () => {}, log: silentLogger },
  })
  return {
    gateway,
    asked: () => asked,
    // A new object each time, but the gateway goes by the revision: the same one keeps the count
    // of failures, another one starts afresh.
    install(revision: string) {
      installed = { ...ghost, revision }
      return installed
    },
  }
}

const onMessages = { subscribe: { hooks: ['will-user-message' as const] } }
/**
 * rowid decides between rows that were created in the same millisecond, so the order is stable.
 */
const rowsOf = `SELECT role, content, agent_meta AS meta FROM messages WHERE session_id = ? ORDER BY created_at, rowid`

test('plug-ins rule on a message one after the other, each on what the one before has made of it', async () => {
  const { install, say: tell, coordinator, client, makeSession, heardIn } = await startGhostWork()
  const rule = (id: string, ruling: (text: string) => object) =>
    install(id, onMessages, ({ type, hookId, data }: Message) => {
      // A verdict of somebody else, and one that nobody knows, change nothing.
      void tell('_root__b', { type: 'event-verdict', hookId, action: id === 'b' ? 'deny' : 'block' })
      // Both handlers first send a false verdict as b. That of a names a question which was not
      // put to b, and that of b has the unknown action 'deny'; if either were accepted, the true
      // ruling sent here would come too late.
      if (type === 'hook') void tell(`_root__${id}`, { type: 'event-verdict', hookId, ...ruling(String(data?.text)) })
    })
  rule('b', (text) => ({ action: 'rewrite', text: `${text} and @there` }))
  rule('a', (text) => ({ action: 'rewrite', text: text.toUpperCase() }))
  const sessionId = await makeSession('bypassPermissions')
  coordinator.enqueue(sessionId, typedInput('go'))
  await until(() =>
    expect(heardIn(sessionId)).toEqual(['[由插件 “b” (plugin_id: _root__b) 发送]\nGO and @\u2060there']),
  )
  const [row] = await client.query<{ content: string; meta: string }>(rowsOf, [sessionId])
  expect(JSON.parse(row?.content ?? '')).toMatchObject({ text: 'GO and @there' })
  // Only the last plug-in that changed the text is named, but original is what the user typed, not
  // the 'GO' in between.
  expect(JSON.parse(row?.meta ?? '')).toMatchObject({
    ...{ authority: { speaker: 'plugin', trust: 'others', reach: 'auto' }, autoReviewUserText: 'go' },
    rewrite: { pluginId: '_root__b', name: 'b', original: 'go' },
  })
})

test('a changed message still names what the user refers to, and has the notes of its chat', async () => {
  const { install, say: tell, coordinator, makeSession, heardIn } = await startGhostWork()
  install('polite', onMessages, ({ type, hookId, data }: Message) => {
    const text = `Please ${data?.text}`
    if (type === 'hook') void tell('_root__polite', { type: 'event-verdict', hookId, action: 'rewrite', text })
  })
  // start and end enclose 'Parser' in 'see Parser': 4 is its first character, 10 the place after
  // its last.
  const referring = {
    text: 'see Parser',
    agentReferences: [{ kind: 'session', sessionId: 'other', title: 'Parser', start: 4, end: 10 }],
  } as const
  const chat = {
    authority: authorityOf('chat'),
    imSource: { channel: 'telegram', contentFormat: 'user-text' },
  } as const
  const { createOpts } = typedInput('')
  // kept is what the history may hold. 'hello' occurs in the text, so just that part is replaced
  // and the note before it stays. '(protected)' does not occur there, so findWords gives null and
  // no plug-in is asked.
  const fromChat = (kept: string) =>
    createAppInput({ ...chat, createOpts, clientId: kept, text: '[A private chat]\n\nhello', kept })
  // Each input gets a session of its own, so exactly one heard message can be expected.
  const read = async (input: QueuedAgentInput) => {
    const sessionId = await makeSession()
    coordinator.enqueue(sessionId, input)
    return until(() => {
      expect(heardIn(sessionId)).toHaveLength(1)
      return heardIn(sessionId)[0]
    })
  }
  // The text is the projected form of the stored content; findWords projects that content again
  // and finds it in the text.
  const typed = { ...typedInput(projectAgentFacingText(referring)), persistedContent: JSON.stringify(referring) }
  expect(await read(typed)).toContain(`Please ${projectAgentFacingText(referring)}`)
  expect(await read(fromChat('hello'))).toMatch(/\[A private chat\]\n\nPlease hello$/)
  // Its chat app forbids to keep it.
  expect(await read(fromChat('(protected)'))).toMatch(/\]\n\nhello$/)
})

test('one that does not start holds no message up, and soon has no say any more', async () => {
  const { install, coordinator, told, makeSession, heardIn } = await startGhostWork()
  install('broken', onMessages)
  const sessionId = await makeSession()
  // Only '1' is heard at first. The others wait in the queue until joinTurn brings them into the
  // turn one by one.
  for (const text of ['1', '2', '3', '4']) coordinator.enqueue(sessionId, typedInput(text))
  await until(() => expect(heardIn(sessionId)).toEqual(['1']))
  for (const text of ['2', '3', '4']) {
    void coordinator.joinTurn(sessionId, `input:${text}`)
    await until(() => expect(heardIn(sessionId)).toContain(text))
  }
  const notices = told<GhostNotice>(ghostJobChannels.ghostJobs.onNotice.name)
  // One notice for four messages: it comes with the failure that reaches the limit, and after that
  // the plug-in is not asked.
  expect(notices).toEqual([{ ghostKey: '_root__broken', name: 'broken', textKey: 'hookFused', tone: 'warning' }])
})

test('one that hangs is waited for so long and no longer, until it is another one', async () => {
  const { gateway, install, asked } = await startGateway()
  const ask = (revision: string) => gateway.ask(install(revision), 'will-user-message', {}, 20)
  // Three questions are sent and run into their 20 ms. The fourth and fifth are allowed without
  // sending, so asked stays at 3.
  for (let count = 0; count < 5; count++) expect(await ask('1')).toEqual({ action: 'allow' })
  expect(asked()).toBe(3)
  // A new revision has no failures yet, so it is asked again and the count goes to 4.
  await ask('2')
  expect(asked()).toBe(4)
})

test('an answer that a plug-in changes keeps what the agent has said', async () => {
  const {
    install,
    say: tell,
    coordinator,
    told,
    makeSession,
    client,
  } = await startGhostWork({ turns: [[say('Hello'), done()]] })
  install('translator', { subscribe: { hooks: ['did-assistant-reply'] } }, ({ type, hookId }: Message) => {
    if (type === 'hook')
      void tell('_root__translator', { type: 'event-verdict', hookId, action: 'rewrite', text: 'Hallo' })
  })
  const sessionId = await makeSession()
  coordinator.enqueue(sessionId, typedInput('greet'))
  await until(() => {
    const stored = told<{ message: SessionMessage }>(sessionChannels.localDb.messages.onCreated.name)
    // The row shows the new words and keeps the agent's own in rewrite.original.
    expect(stored.at(-1)?.message).toMatchObject({
      ...{ role: 'assistant', content: 'Hallo' },
      agentMeta: { rewrite: { name: 'translator', original: 'Hello' } },
    })
  })
  // Whoever goes on with the conversation reads that, and so do other agents.
  expect(await readSaid(client, sessionId)).toContainEqual({ role: 'assistant', text: 'Hello' })
  // What others read comes from the original, so a translation for the user does not change what
  // the agent is taken to have said.
  expect(await readLastAnswer(client, sessionId)).toBe('Hello')
})

test('an answer is ruled on also where the next message waits already', async () => {
  const turns = ['one', 'two'].map((text) => [say(text), done()])
  const { install, say: tell, coordinator, makeSession, client } = await startGhostWork({ turns })
  install('loud', { subscribe: { hooks: ['did-assistant-reply'] } }, ({ type, hookId, data }: Message) => {
    const text = data?.text?.toUpperCase()
    if (type === 'hook') void tell('_root__loud', { type: 'event-verdict', hookId, action: 'rewrite', text })
  })
  const sessionId = await makeSession()
  // Both are queued at once, so 'second' already waits when the first answer is ruled on. 'ONE'
  // shows that this answer was not skipped.
  for (const text of ['first', 'second']) coordinator.enqueue(sessionId, typedInput(text))
  await until(async () => {
    const rows = await client.query<{ role: string; content: string }>(rowsOf, [sessionId])
    expect(rows.flatMap(({ role, content }) => (role === 'assistant' ? content : []))).toEqual(['ONE', 'TWO'])
  })
})

test('who watches hears all of it in order, also what happened before it was awake, and nothing of hidden sessions', async () => {
  const { install, records, makeSession, running } = await startGhostWork()
  const heard: unknown[] = []
  const { key } = install('watcher', { subscribe: { topics: ['session'] } }, ({ type, name, seq }) => {
    heard.push([type, name, seq])
  })
  const first = await makeSession()
  const options = { agentKind: 'claude-code', model: 'm', effort: null, permissionMode: 'ask' } as const
  // If this session were published, it would take number 2; the archived one having 2 proves that
  // it was not.
  await records.createSession({ ...options, workingDir: '/', workspaceKind: 'project' }, 'plugin', { isHidden: true })
  await until(() => expect(heard).toHaveLength(1))
  // The plug-in counts as asleep now, so the next event has to wait for a start. Its numbering
  // goes on because the revision is the same.
  running.delete(key)
  await records.changeStatus(first, 'archived')
  await until(() => expect(heard).toHaveLength(2))
  expect(heard).toEqual([
    ['event', 'did-session-created', 1],
    ['event', 'did-session-archived', 2],
  ])
})

test('several that hang share one wait, the user reads for whom, and the next one still has its say', async () => {
  const { install, say: tell, work, makeSession } = await startGhostWork()
  // They hear the question and never answer. Their keys come before that of guard, so it is asked
  // last, after three waits.
  for (const id of ['a', 'b', 'c']) install(id, onMessages, () => {})
  install('guard', onMessages, ({ type, hookId }: Message) => {
    if (type === 'hook') void tell('_root__guard', { type: 'event-verdict', hookId, action: 'block', reason: 'a key' })
  })
  const waitedFor: string[] = []
  const begun = Date.now()
  // The 5 seconds are for all four together, and the callback notes the name of each one that the
  // user is told about.
  const wait = createSharedWait((who) => waitedFor.push(who), 5_000)
  const ruled = await work.screenUserMessage(await makeSession(), typedInput('go'), wait)
  expect(ruled?.heldBackBy).toEqual({ name: 'guard', reason: 'a key' })
  expect(Date.now() - begun).toBeLessThan(5_000)
  // guard rules promptly, so its name does not appear here.
  expect(waitedFor).toEqual(['a', 'b', 'c'])
})
