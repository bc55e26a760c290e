import { imChannels } from '@marnu/maker-shared/channels'
import { IM_CHANNELS, type ImBot, type ImChannel } from '@marnu/maker-shared/im'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { sanitizeSourceName } from '@marnu/maker-shared/references/messageSource'
import { createWorkQueue } from '@marnu/maker-shared/workQueue'
import type { Secrets } from '../accounts'
import { requireBoolean, requireEnum, requireObject, requireString } from '../foundation/arguments'
import { errorText } from '../foundation/errorCode'
import { createLogger } from '../foundation/logger'
import type { Router } from '../foundation/router'
import { createStops } from '../foundation/stops'
import type { ToolServer } from '../tools/framework'
import { createBehavior } from './behavior'
import { createOrchestrator, type Orchestrator, type OrchestratorDeps } from './core'
import { type Conversation, type ConversationsDeps, createConversations, isPrivate } from './core/conversations'
import { type ChatDefaultsOptions, createChatDefaults } from './defaults'
import { type AllGroups, createGroupWindow, laneOf, providerOf, type ToldLane } from './groups'
import { createNotices, type RunNews, type SessionNews } from './notices'
import { createImSecrets, createNotes } from './storage'
import type { CreateConnector, GroupArchive, ImConnector, ImHost } from './types'

export type { RunNews, SessionNews } from './notices'
export type * from './types'

export interface ImOptions
  extends Omit<OrchestratorDeps, 'connector' | 'conversations' | 'groups' | 'tellDisplaced' | 'log'>,
    Pick<ChatDefaultsOptions, 'lastAgent'> {
  readonly records: OrchestratorDeps['records'] & ConversationsDeps['records']
  /** Those that this build has. */
  readonly connectors: Partial<Readonly<Record<ImChannel, () => Promise<CreateConnector>>>>
  readonly router: Pick<Router, 'serve'>
  readonly secrets: Parameters<typeof createImSecrets>[0] & Pick<Secrets, 'list'>
  readonly network: ImHost['network']
  readonly files: ImHost['files']
  /** The owner's folder. */
  readonly dir: string
  readonly onWake: ImHost['onWake']
  /** A bot was set up, or is gone. */
  readonly onSetUp: () => void
}

interface Bot {
  readonly connector: ImConnector
  readonly orchestrator: Orchestrator
}

/** Bots of chat apps through which the user writes to agents from elsewhere. All of it belongs to one data owner. */
export function createIm(options: ImOptions) {
  const { connectors, router, secrets, network, files, dir, onWake, onSetUp, captureOwner, t } = options
  const log = createLogger('im')
  const owner = captureOwner()
  const defaults = createChatDefaults({ ...options, log })
  const { changeRoute } = options.choices
  const conversations = createConversations({ ...options, defaults, changeRoute, log })
  const groups = createGroupWindow(captureOwner)
  const behavior = createBehavior(dir, log)
  const bots = new Map<ImChannel, Promise<Bot>>()
  const stops = createStops(log)
  const wasConnected = new Set<ImChannel>()
  const botIds = new Map<ImChannel, string>()
  const notices = createNotices({
    ...{ dir, secrets, network, conversations, t, log },
    connectorOf: async (channel) => (isSetUp(channel) ? (await botOf(channel)).connector : undefined),
  })

  function botOf(channel: ImChannel): Promise<Bot> {
    const known = bots.get(channel)
    if (known) return known
    const load = connectors[channel]
    if (!load) throwIpcError('UNSUPPORTED_CAPABILITY', `${channel} is not available`)
    const made = load().then((create) => makeBot(channel, create))
    bots.set(channel, made)
    made.catch(() => bots.delete(channel))
    return made
  }

  function makeBot(channel: ImChannel, create: CreateConnector): Bot {
    const botLog = createLogger(`im-${channel}`)
    let orchestrator: Orchestrator | undefined
    const host: ImHost = {
      ...{ network, files, onWake, t, log: botLog },
      secrets: createImSecrets(secrets, channel),
      notes: createNotes(dir, channel),
      behavior: behavior.get,
    }
    const connector = create(host, {
      onMessage: async (message) => orchestrator?.onMessage(message),
      onCardAction: async (action) => orchestrator?.onCardAction(action),
      onGroupMessage: async (message) => orchestrator?.onGroupMessage(message),
      onChange() {
        noteChange(connector)
        void orchestrator?.noteOwner()
      },
    })
    orchestrator = createOrchestrator({
      ...{ ...options, conversations, groups, connector, log: botLog },
      tellDisplaced: (conversation) => tellReleased(conversation, true),
    })
    return { connector, orchestrator }
  }

  /** Nobody needs any more what others have said to a bot that another one has replaced. */
  function forgetReplaced(connector: ImConnector): void {
    const { channel } = connector
    const botContextId = connector.botContextId()
    const before = botIds.get(channel)
    if (botContextId) botIds.set(channel, botContextId)
    if (!before || !botContextId || before === botContextId) return
    if (channel === 'telegram') behavior.forget()
    botOf(channel)
      .then(({ orchestrator }) => orchestrator.forgetGroups(before))
      .catch((error) => log.warn('what a former bot has heard stays', { channel, error: errorText(error) }))
  }

  function noteChange(connector: ImConnector): void {
    const { channel } = connector
    forgetReplaced(connector)
    owner.push(imChannels.im.onChanged, describe(connector))
    const isConnected = connector.getStatus().kind === 'connected'
    if (!isConnected) return void wasConnected.delete(channel)
    if (wasConnected.has(channel)) return
    wasConnected.add(channel)
    notices.noteConnected(channel)
    botOf(channel)
      .then(({ orchestrator }) => orchestrator.resume())
      .catch((error) => log.warn('what a chat still waits for is sent later', { channel, error: errorText(error) }))
  }

  function describe(connector: ImConnector): ImBot {
    const { channel } = connector
    const told = notices.of(channel)
    return {
      ...{ channel, status: connector.getStatus(), ...connector.describe() },
      ...(told && { notices: told }),
      ...(channel === 'telegram' && { behavior: behavior.get() }),
    }
  }

  const isSetUp = (channel: ImChannel) => secrets.list().some((key) => key.startsWith(`im_${channel}_`))

  async function connect(): Promise<void> {
    const channels = IM_CHANNELS.filter((channel) => connectors[channel] && isSetUp(channel))
    await Promise.all(channels.map(async (channel) => (await botOf(channel)).connector.init()))
  }

  async function disconnect(): Promise<void> {
    await notices.sayGoodbye()
    for (const made of bots.values()) {
      const bot = await made.catch(() => undefined) // it never came to be
      await bot?.connector.dispose()
      bot?.orchestrator.dispose()
    }
    bots.clear()
  }

  /** Nothing acts for an owner who is leaving, nor before his bots are on their way to their platforms. */
  const inOrder = createWorkQueue()
  let isOver = false
  const whenStarted = <T>(work: () => Promise<T>): Promise<T> =>
    inOrder(() => (isOver ? throwIpcError('IM_NOT_READY', 'IM connection is not active') : work()))

  /** Each of them hears of it where it stands. */
  function tellReleased(conversation: Conversation, isElsewhere = false): void {
    const told = bots.get(conversation.channel)?.then((bot) => bot.orchestrator.tellReleased(conversation, isElsewhere))
    told?.catch((error) => log.info('a chat was not told that it lost its session', { error: errorText(error) }))
  }

  const parseChannel = (value: unknown) => requireEnum(value, IM_CHANNELS, 'channel')

  async function nameOfGroup(conversation: Conversation): Promise<string> {
    const lane = laneOf(conversation)
    if (!lane) return ''
    const { groupArchive } = (await botOf(conversation.channel)).connector
    const name = groupArchive ? groupArchive.nameOf(lane.chatId) : groups.nameOf(lane)
    return sanitizeSourceName(await name.catch(() => '')) // the mark says "group" then
  }

  /** Of the bots that are connected now. */
  async function findArchives(): Promise<readonly GroupArchive[]> {
    const made = await Promise.allSettled(bots.values())
    return made.flatMap((bot) => {
      const connector = bot.status === 'fulfilled' ? bot.value.connector : undefined
      return (connector?.getStatus().kind === 'connected' && connector.groupArchive) || []
    })
  }

  /** The page sees what became of it in the answer. */
  const change =
    (act: (connector: ImConnector, ...args: readonly unknown[]) => Promise<unknown>) =>
    async (_: unknown, channel: unknown, ...args: readonly unknown[]): Promise<ImBot> => {
      const { connector } = await botOf(parseChannel(channel))
      await whenStarted(() => act(connector, ...args))
      onSetUp()
      return describe(connector)
    }

  const requireLogin = ({ login, channel }: ImConnector) =>
    login ?? throwIpcError('UNSUPPORTED_CAPABILITY', `${channel} has no such login`)

  stops.add(
    router.serve(imChannels, {
      im: {
        list: () =>
          Promise.all(
            IM_CHANNELS.filter((channel) => connectors[channel]).map(async (channel) =>
              isSetUp(channel)
                ? describe((await botOf(channel)).connector)
                : ({ channel, status: { kind: 'idle' } } satisfies ImBot),
            ),
          ),
        setUp: change((connector, credentials) => {
          const given = Object.entries(requireObject(credentials, 'credentials'))
          return connector.setUp(
            Object.fromEntries(
              given.map(([name, value]) => [name, requireString(value, name, { maxLength: 4096 }).trim()]),
            ),
          )
        }),
        setOnline: change((connector, isOnline) =>
          requireBoolean(isOnline, 'isOnline') ? connector.goOnline() : connector.goOffline(),
        ),
        remove: change(async (connector) => {
          const { channel } = connector
          const botContextId = connector.botContextId()
          await connector.remove()
          notices.forget(channel)
          if (channel === 'telegram') behavior.forget()
          await (await botOf(channel)).orchestrator.forgetGroups(botContextId)
        }),
        forgetOwner: change((connector) => connector.forgetOwner()),
        setNotices: change(async ({ channel }, given) => {
          const { sessions, presence } = requireObject(given, 'notices')
          notices.set(channel, {
            sessions: requireBoolean(sessions, 'sessions'),
            presence: requireBoolean(presence, 'presence'),
          })
        }),
        setBehavior: change(async (_, patch) => behavior.set(requireObject(patch, 'patch'))),
        async listGroups(_, given) {
          const channel = parseChannel(given)
          const { connector } = await botOf(channel)
          return groups.list(providerOf({ channel, botContextId: connector.botContextId() }))
        },
        getRunNewsPlaces: () => notices.places(),
        async setWecomGroup(_, address) {
          await notices.setWecomGroup(address === null ? null : requireString(address, 'address', { maxLength: 4096 }))
          onSetUp()
          return notices.places()
        },
        beginLogin: change((connector) => requireLogin(connector).begin()),
        answerLogin: change((connector, code) =>
          requireLogin(connector).answer(requireString(code, 'code', { maxLength: 64 }).trim()),
        ),
        cancelLogin: change((connector) => requireLogin(connector).cancel()),
        defaults: defaults.requests,
      },
      binding: {
        async resolveSession(_, sessionId) {
          const conversation = await conversations.of(requireString(sessionId, 'sessionId'))
          // The bot may have been removed since.
          if (!conversation || !isSetUp(conversation.channel)) return null
          const { channel, isTakenOver } = conversation
          return { channel, isTakenOver, ...(laneOf(conversation) && { group: await nameOfGroup(conversation) }) }
        },
        async release(_, sessionId) {
          const conversation = await conversations.release(requireString(sessionId, 'sessionId'))
          if (conversation) tellReleased(conversation)
        },
      },
    }),
  )

  inOrder(() => (isOver ? undefined : connect())).catch((error) =>
    log.error('the bots are not connected', { error: errorText(error) }),
  )
  return {
    /** The group in which a session is called. In the user's private chat it may ask for all of them. */
    async laneOf(sessionId: string): Promise<ToldLane | AllGroups | undefined> {
      const conversation = await conversations.of(sessionId)
      if (!conversation) return undefined
      const { connector } = await botOf(conversation.channel)
      const lane = laneOf(conversation)
      if (!lane) return isPrivate(connector, conversation) ? { archives: await findArchives() } : undefined
      const { groupArchive: archive } = connector
      return { ...lane, ...(archive && { archive }) }
    },
    /** Rejects when it did not get there. */
    async tellOwner(channel: ImChannel, markdown: string): Promise<{ readonly messageId: string }> {
      await whenStarted(async () => {})
      return notices.tellOwner(channel, markdown, true)
    },
    async tellOfSessions(news: readonly SessionNews[]): Promise<void> {
      await whenStarted(async () => {})
      await notices.tellOfSessions(news)
    },
    async tellOfRun(news: RunNews): Promise<void> {
      await whenStarted(async () => {})
      await notices.tellOfRun(news)
    },
    /** What an agent gets in a session that is followed in a chat. */
    async toolsOf(sessionId: string): Promise<readonly ToolServer[]> {
      const { channel } = (await conversations.of(sessionId)) ?? {}
      const bot = channel && (await bots.get(channel))
      return bot?.connector.createTools?.(() => bot.orchestrator.replies.askerOf(sessionId)) ?? []
    },
    async dispose(): Promise<void> {
      stops.dispose()
      isOver = true
      await inOrder(disconnect)
    },
  }
}

export type Im = ReturnType<typeof createIm>
