import path from 'node:path'
import { IM_CHANNELS, type ImChannel, type ImNotices, NOTICES_OF, type RunNewsPlaces } from '@marnu/maker-shared/im'
import { isIpcError, throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { recordOf } from '@marnu/maker-shared/records'
import { errorText } from '../foundation/errorCode'
import { createOverrideSettingsFile } from '../foundation/overrideSettings'
import type { HostText, Logger } from '../foundation/types'
import type { Conversations } from './core/conversations'
import { groupOf } from './groups'
import { RefusedError } from './socket'
import type { ImConnector } from './types'
import { createWecomGroup, type WecomGroupDeps } from './wecomGroup'

/** So long the end of the app waits for the last word of its bots. */
const QUIT_OFFLINE_ANNOUNCE_TIMEOUT_MS = 2000
const NONE: ImNotices = { sessions: false, presence: false }

export interface SessionNews {
  readonly sessionId: string
  /** The session's name and how it is. */
  readonly text: string
}

export interface RunNews extends RunNewsPlaces {
  /** Markdown. */
  readonly text: string
}

export interface NoticesDeps extends WecomGroupDeps {
  /** The owner's folder. */
  readonly dir: string
  readonly conversations: Pick<Conversations, 'of'>
  /** Undefined where no bot is set up. */
  readonly connectorOf: (channel: ImChannel) => Promise<ImConnector | undefined>
  readonly t: HostText
  readonly log: Logger
}

/** What chats hear that nobody has asked there: of sessions, of scheduled runs, and that the app is there. */
export function createNotices({ dir, conversations, connectorOf, t, log, ...group }: NoticesDeps) {
  const wecomGroup = createWecomGroup(group)
  const settings = createOverrideSettingsFile<Partial<Readonly<Record<ImChannel, ImNotices>>>>({
    filePath: () => path.join(dir, 'im-notices.json'),
    defaults: {},
    normalize: (value) =>
      Object.fromEntries(
        IM_CHANNELS.map((channel) => {
          const { sessions, presence } = recordOf(recordOf(value)[channel])
          return [channel, { sessions: sessions === true, presence: presence === true }]
        }),
      ),
    log,
    label: 'chat notices',
  })
  /** Those that have said that they are there, and not that they leave: also after a crash. */
  const present = createOverrideSettingsFile<Partial<Readonly<Record<ImChannel, boolean>>>>({
    filePath: () => path.join(dir, 'im-present.json'),
    defaults: {},
    normalize: (value) =>
      Object.fromEntries(IM_CHANNELS.map((channel) => [channel, recordOf(value)[channel] === true])),
    log,
    label: 'present bots',
  })
  const greeted = new Set<ImChannel>()
  const of = (channel: ImChannel) => settings.read()[channel] ?? NONE

  /** To the owner of the bot, in the private chat. */
  async function tellOwner(channel: ImChannel, text: string, isMarkdown = false) {
    const connector = await connectorOf(channel)
    const { ownerId } = connector?.describe() ?? {}
    if (!connector || !ownerId) throw new Error('the bot has no owner')
    const { output } = connector
    return isMarkdown && output.kind === 'rich-card'
      ? output.sendMarkdownText(ownerId, text)
      : output.sendText(ownerId, text)
  }

  const quietly = (channel: string, sending: Promise<unknown>) =>
    sending.catch((error) => log.warn('a notice was not sent', { channel, error: errorText(error) }))

  return {
    tellOwner,
    /** Undefined where the platform has none. */
    of: (channel: ImChannel): ImNotices | undefined => (NOTICES_OF[channel] ? of(channel) : undefined),
    set(channel: ImChannel, notices: ImNotices): void {
      settings.write(channel, notices)
      present.write(channel, notices.presence && greeted.has(channel))
    },
    /** Its bot is gone, and the next one has not been asked to write. */
    forget(channel: ImChannel): void {
      settings.write(channel, NONE)
      present.write(channel, false)
    },

    async tellOfSessions(news: readonly SessionNews[]): Promise<void> {
      const channels = IM_CHANNELS.filter(
        (channel) => NOTICES_OF[channel]?.includes('sessions') && of(channel).sessions,
      )
      if (!channels.length) return
      // Whoever follows a session in a private chat hears of it there.
      const chats = await Promise.all(news.map(({ sessionId }) => conversations.of(sessionId)))
      const isFollowed = chats.map((chat) => chat !== undefined && groupOf(chat.userId) === undefined)
      const lines = news.filter((_, place) => !isFollowed[place]).map(({ text }) => text)
      if (!lines.length) return
      await Promise.all(channels.map((channel) => quietly(channel, tellOwner(channel, lines.join('\n')))))
    },

    async tellOfRun({ text, feishu, wecomGroup: isForGroup }: RunNews): Promise<void> {
      await Promise.all([
        feishu && quietly('feishu', tellOwner('feishu', text, true)),
        isForGroup && quietly('wecom group', wecomGroup.tell(text)),
      ])
    },

    /** Once for each stay of the owner: a line that was cut is nothing to tell. */
    noteConnected(channel: ImChannel): void {
      if (greeted.has(channel)) return
      greeted.add(channel)
      if (!of(channel).presence) return
      const words = [...(present.read()[channel] ? [t('im.notices.cutOff')] : []), t('im.notices.online')]
      present.write(channel, true)
      void quietly(channel, tellOwner(channel, words.join('\n')))
    },
    async sayGoodbye(): Promise<void> {
      const told = [...greeted].filter((channel) => of(channel).presence)
      if (!told.length) return
      const leave = async (channel: ImChannel) => {
        await tellOwner(channel, t('im.notices.offline'))
        present.write(channel, false)
      }
      const sent = Promise.all(told.map((channel) => quietly(channel, leave(channel))))
      let timer: NodeJS.Timeout | undefined
      const limit = new Promise<void>((resolve) => {
        timer = setTimeout(resolve, QUIT_OFFLINE_ANNOUNCE_TIMEOUT_MS)
      })
      await Promise.race([sent, limit])
      clearTimeout(timer)
    },

    async places(): Promise<RunNewsPlaces> {
      const feishu = await connectorOf('feishu')
      return { feishu: feishu?.describe().ownerId !== undefined, wecomGroup: wecomGroup.isSet() }
    },
    async setWecomGroup(address: string | null): Promise<void> {
      if (address === null) return wecomGroup.forget()
      try {
        await wecomGroup.set(address, t('im.notices.groupGreeting'))
      } catch (error) {
        log.info('no group was connected', { error: errorText(error) })
        const isWrong = isIpcError(error) || error instanceof RefusedError
        throwIpcError('INVALID_PARAMS', t(isWrong ? 'im.notices.wrongGroup' : 'im.failure.unreachable'))
      }
    },
  }
}

export type Notices = ReturnType<typeof createNotices>
