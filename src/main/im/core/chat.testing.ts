/*
 * Sets up a chat for tests: createIm runs over a temporary database, session records and an
 * engine, while a scripted agent and a made-up connector stand at the two ends. What the program
 * sends lands in one map of shown messages, which sending adds to and editing changes in place.
 * The returned helpers read that map, and they feed messages, presses and changes of owner back
 * through the events that the connector was given. It has to be called from within a running test,
 * since the cleanup is registered with onTestFinished.
 */
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { imChannels } from '@marnu/maker-shared/channels'
import { PERMISSION_MODES } from '@marnu/maker-shared/permissionModes'
import { readText } from '@marnu/maker-shared/texts'
import english from '@marnu/maker-shared/texts/en'
import { onTestFinished, vi } from 'vitest'
import { inputOf } from '../../engine/input/app.testing'
import { FakeAgent, type FakeAgentScript } from '../../engine/testing/fakeAgent'
import { type Clock, systemClock } from '../../foundation/clock'
import type { OwnerWork } from '../../foundation/ownerWork'
import type { HostText } from '../../foundation/types'
import { addSession } from '../../localDb/schema/testRows'
import { createTestDatabase } from '../../localDb/testing/testDatabase'
import { startTestEngine } from '../../sessions/engine.testing'
import { startTestRecords } from '../../sessions/records.testing'
import { readAnswer, readLastAnswer, readWritten } from '../../sessions/rows/said'
import { createIm, type ImConnector, type ImEvents, type InteractiveCard, type RichOutput, type SendPlace } from '..'

/**
 * The user whom the connector reports as owner, and under whom messages and presses arrive unless
 * a test names somebody else.
 */
const OWNER = '42'

/**
 * Real English texts let tests compare what a user would read. A key without a text yields the
 * key, and a placeholder without a value yields its bare name: with { name: 'pi' }, '{{name}} has
 * {{count}}' becomes 'pi has count'.
 */
const t: HostText = (key, values = {}) =>
  (readText(english, key) ?? key).replace(/\{\{(\w+)\}\}/g, (_, name: string) => String(values[name] ?? name))

interface Shown {
  /** The chat, or a thread in it. */
  readonly to: string
  /**
   * Text and buttons can be written, because an edit changes the entry in place.
   */
  text: string
  buttons: InteractiveCard['buttons']
}

/** A chat app with one bot, over real sessions with a scripted agent. What has no buttons gets numbers. */
export async function startChat(
  script: FakeAgentScript & {
    readonly hasButtons?: boolean
    /**
     * Gives the connector threadKeyForMessage, so that lists can open in a thread of their own.
     */
    readonly hasThreads?: boolean
    /** What the platform does otherwise. */
    readonly output?: Partial<RichOutput>
    /**
     * Handed to createIm; the records and the engine are started without it.
     */
    readonly clock?: Clock
  } = {},
) {
  const { hasButtons = true, hasThreads = false, clock = systemClock } = script
  // One directory serves as dialogue root, as the dir of createIm and as the place where mediaOf
  // looks. It is removed when the test ends.
  const dir = fs.mkdtempSync(path.join(os.tmpdir(), 'marnu-chat-'))
  const database = await createTestDatabase()
  const { records, router, ask, told } = startTestRecords(database.client, { dialogueRoot: () => dir })
  const agent = new FakeAgent(script)
  const { host: sessionHost, coordinator } = startTestEngine(records, agent)

  // Keyed by message id. A Map keeps the position of an entry that is edited, so the last entry is
  // the message sent last, not the one changed last.
  const shown = new Map<string, Shown>()
  const files: string[] = []
  const show = (userId: string, place: SendPlace | undefined, text: string, buttons: Shown['buttons'] = []) => {
    // A thread wins over the user as the address, which press later reads to find out where a card
    // stands.
    const to = place?.threadTs ?? userId
    // The ids run m1, m2 and so on. They stay unique because nothing is taken out of the map.
    const messageId = `m${shown.size + 1}`
    shown.set(messageId, { to, text, buttons })
    return { messageId }
  }
  const change = (messageId: string, text: string, buttons: Shown['buttons'] = []) => {
    // Replaces the buttons too, so an edit that names none takes them away. An unknown id changes
    // a throwaway object and raises no error.
    Object.assign(shown.get(messageId) ?? {}, { text, buttons })
  }
  /** Whether the platform takes messages. */
  const line = { send: async () => {}, edit: async () => {} }
  // Read by describe at the time of the call, so changeOwner takes effect without a new connector.
  // Undefined makes the bot offer its code instead of an owner.
  let ownerId: string | undefined = OWNER
  const cardText = ({ title, body }: InteractiveCard) => [title, body].filter(Boolean).join('\n')
  const output: Omit<RichOutput, 'kind'> = {
    maxTextChars: 3000,
    // Waits for line.send before anything is shown, so a test that makes it reject finds no
    // message in the map. sendInteractiveCard does the same.
    async sendText(to, text, place) {
      await line.send()
      return show(to, place, text)
    },
    sendMarkdownText: async (to, text, place) => show(to, place, text),
    // The content is read at once, so it can still be checked if the file is deleted later. A file
    // x.txt holding hi is kept as 'x.txt: hi'.
    async sendFile(_, absPath, place) {
      files.push(`${place?.name}: ${fs.readFileSync(absPath, 'utf8')}`)
      return { ok: true, messageId: 'file' }
    },
    // The stream is a single message whose whole text each replace overwrites. The last text goes
    // through line.edit first, so when that rejects, the text shown before stays.
    async startStreamingText(to, text, place) {
      const { messageId } = show(to, place, text)
      const replace = (next: string) => change(messageId, next)
      return { messageId, replace, finalize: (last) => line.edit().then(() => replace(last)), close() {} }
    },
    async sendInteractiveCard(to, card, place) {
      await line.send()
      return show(to, place, cardText(card), card.buttons)
    },
    updateInteractiveCard: async (messageId, card) => change(messageId, cardText(card), card.buttons),
    patchMarkdownCard: async (messageId, text) => change(messageId, text),
  }
  // Filled when the telegram factory below is called. Helpers use it with ?. and would silently do
  // nothing before that.
  let events: ImEvents | undefined
  const connector = {
    channel: 'telegram',
    botContextId: () => 'bot',
    output: { ...output, ...script.output, kind: hasButtons ? 'rich-card' : 'chunked-text' },
    getStatus: () => ({ kind: 'connected', appId: 'bot' }),
    describe: () => (ownerId === undefined ? { ownerCode: 'CODE' } : { ownerId }),
    init: async () => {},
    dispose: async () => {},
    ...(hasThreads && { threadKeyForMessage: (messageId: string) => `thread of ${messageId}` }),
  } as Partial<ImConnector> as ImConnector

  const owner: OwnerWork = { isCurrent: () => true, db: database.client, push: () => {} }
  const model = { id: 'fake-model', name: 'Fake', providerId: 'p' }
  const im = createIm({
    ...{ records, coordinator, sessionHost, router, dir, t, clock, inputRecords: records.inputRecords },
    captureOwner: () => owner,
    connectors: {
      telegram: async () => (_, given) => {
        events = given
        return connector
      },
    },
    secrets: {
      ...{ list: () => ['im_telegram_token'], read: () => null, write: () => true, remove: () => {} },
      ...{ resolveOwnerScopedSecretStorageKey: () => null, isPersistedSecretAbsent: () => true },
    },
    network: {} as never,
    files: {} as never,
    onWake: () => () => {},
    onSetUp: () => {},
    // This and the next two look answers up in the test database rather than asking the scripted
    // agent for them.
    readAnswer: (sessionId, since) => readAnswer(database.client, sessionId, since),
    readLastAnswer: (sessionId) => readLastAnswer(database.client, sessionId),
    readWritten: (sessionId, clientId) => readWritten(database.client, sessionId, clientId),
    workingDirOf: () => '/work',
    providerOf: async () => 'Anthropic',
    lastAgent: async () => 'claude-code',
    // A model that was already chosen is kept; without one, the fake model is the answer.
    findModel: async (_, chosen) =>
      chosen ?? { model: model.id, providerId: model.providerId, effort: null, fastMode: false },
    // Splits the places by whether they exist below dir: with a.png there and b.png not, ['a.png',
    // 'b.png'] gives one file and 'b.png' as missing.
    async mediaOf(_, places) {
      const isThere = (place: string) => fs.existsSync(path.join(dir, place))
      const files = places.filter(isThere).map((place) => ({ absPath: path.join(dir, place), name: place }))
      return { files, missing: places.filter((place) => !isThere(place)) }
    },
    discard: async () => {},
    choices: {
      agentNames: { 'claude-code': 'Claude Code', codex: 'Codex', pi: 'pi' },
      listAgents: () => ['claude-code'],
      // Undefined for a session without create options, which the commands treat as one that is
      // gone. Provider, modes and models stand behind the spread, so they win over what the
      // records say.
      async read(sessionId) {
        const session = await records.inputRecords.readCreateOptions(sessionId)
        if (!session) return undefined
        return { ...session, providerId: 'p', modes: PERMISSION_MODES, models: [model] }
      },
      findModels: async () => [model],
      // Accepts the choice and leaves the records as they are, while changeRoute and changeMode
      // write to them.
      changeModel: async () => {},
      changeRoute: async (sessionId, { model, providerId, effort }) => {
        await records.changeSettings(sessionId, { model, providerId, effort })
      },
      changeMode: (sessionId, permissionMode) => records.changeSettings(sessionId, { permissionMode }),
    },
  })
  // vi.waitFor tries again as long as the promise rejects. Without this wait, the first message of
  // a test could come before the events are there and be dropped.
  await vi.waitFor(() => events ?? Promise.reject(new Error('no bot yet')))
  // The order matters: the chat goes first, then the coordinator, the host and the records, and
  // the database closes after those that work with it. The directory is removed last.
  onTestFinished(async () => {
    await im.dispose()
    await coordinator.dispose()
    await sessionHost.shutdown({ reason: 'app-quit' })
    await records.dispose()
    database.close()
    fs.rmSync(dir, { recursive: true, force: true })
  })

  // Numbers the user's messages u0, u1 and so on, so that they differ unless a test passes an id
  // of its own.
  let count = 0
  const texts = () => [...shown.values()].map(({ text }) => text)
  return {
    agent,
    connector,
    events: () => events,
    ask,
    coordinator,
    database,
    /** Of which groups a session's agent may know what was said. */
    laneOf: im.laneOf,
    dir,
    files,
    line,
    records,
    sessionHost,
    told,
    texts,
    shown: () => [...shown.values()],
    /** What the buttons of the last message say. */
    choices: () => [...shown.values()].at(-1)?.buttons.map(({ label }) => label) ?? [],
    /** The user writes in the private chat, or calls the bot in a group. */
    say: (text: string, { userId = OWNER, ...more }: Partial<Parameters<ImEvents['onMessage']>[0]> = {}) =>
      events?.onMessage({ messageId: `u${count++}`, chatId: userId, userId, text, attachments: [], ...more }),
    /** The user wants another owner, who then sends the code. */
    changeOwner(next?: string): void {
      // Set before onChange is heard, so that describe already answers with the new owner.
      ownerId = next
      events?.onChange()
    },
    /** The latest button with this label. */
    async press(label: string, senderId = OWNER): Promise<void> {
      // Searches from the newest message back, as older cards may have a button with the same
      // label. Cards whose buttons an edit has removed no longer match.
      const [messageId, card] =
        [...shown].findLast(([, { buttons }]) => buttons.some((one) => one.label === label)) ?? []
      const button = card?.buttons.find((one) => one.label === label)
      // A missing button fails here with the texts of the chat, rather than later through an order
      // that did nothing.
      if (!messageId || !card || !button) throw new Error(`no button "${label}" in ${JSON.stringify(texts())}`)
      const { id: buttonId, payload = {} } = button
      // Relies on the wording of threadKeyForMessage above: a card at 'thread of m1' reports that
      // as its scopeKey, while one addressed to a user id adds nothing.
      const scopeKey = card.to.startsWith('thread') && { scopeKey: card.to }
      const action = { channelName: 'telegram', senderId, chatId: senderId, messageId, buttonId, payload } as const
      await events?.onCardAction({ ...action, ...scopeKey })
    },
    /** A session of the desk, in a project. */
    addDeskSession(id: string, columns: Readonly<Record<string, unknown>> = {}) {
      const place = { working_dir: '/work/shop', workspace_kind: 'project', permission_mode: 'ask' }
      // The given columns come last, so a test can override the project, the mode or the model.
      addSession(database.connection, id, { ...place, agent_kind: 'cc', model: 'fake-model', ...columns })
      // OR IGNORE lets a test add a second session in the same project without failing on the row
      // that is already there.
      database.connection.prepare('INSERT OR IGNORE INTO recent_workdirs VALUES (?, 1)').run('/work/shop')
    },
    /** The user writes at the desk. */
    async write(sessionId: string, text: string): Promise<void> {
      // Goes straight to the coordinator and past the chat's events, as a message from the desk
      // does. Without create options nothing is enqueued.
      const createOpts = await records.inputRecords.readCreateOptions(sessionId)
      if (createOpts) coordinator.enqueue(sessionId, inputOf(text, { createOpts }))
    },
    // Resolves to null when no chat has the session, which tests use after a chat has left it.
    chatOf: (sessionId: string) => ask(imChannels.binding.resolveSession, sessionId),
    /** What the agent has read last, and in which mode. */
    heard: () => agent.handles.flatMap((handle) => handle.messages.map(({ content }) => String(content))).at(-1),
  }
}

/**
 * Derived from the returned object, so a new helper needs no second declaration.
 */
export type Chat = Awaited<ReturnType<typeof startChat>>
