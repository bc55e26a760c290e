import path from 'node:path'
import type { SessionEvent } from '@marnu/maker-shared/agentEvents'
import type { ImChannel } from '@marnu/maker-shared/im'
import { oneLine } from '@marnu/maker-shared/references/agentReferences'
import type { InputCoordinator, InputEnd, LiveSession, SessionHost } from '../../engine'
import { type Clock, systemClock } from '../../foundation/clock'
import { errorText } from '../../foundation/errorCode'
import { createStops } from '../../foundation/stops'
import type { HostText, Logger } from '../../foundation/types'
import type { SessionRecords } from '../../sessions'
import type { ImConnector, SendPlace, StreamingTextHandle, TerminalKind } from '../types'
import { withoutPictures } from './answerPictures'
import { type ChatQueue, isAtWork } from './chatQueue'
import { type Conversation, type Conversations, isPrivate, threadOf } from './conversations'
import { createDelivery } from './delivery'
import { failureText } from './failureText'
import { markdownParts } from './markdownParts'
import type { OpenReplies, OpenReply } from './openReplies'
import { tablesAsCode } from './plainTables'
import { TurnView } from './turnView'

/** Platforms count changes of a message like messages, about one a second. */
const PATCH_MS = 1200
const MAX_WRITTEN_CHARS = 500

/** The inputs that the messages of a chat app became begin so. */
export const ownClientIds = (channel: ImChannel): string => `im-${channel}-`

/** A picture or file of an answer, as it was when the answer was there. */
export interface AnswerFile {
  readonly absPath: string
  readonly name: string
}

export interface AnswerFiles {
  readonly files: readonly AnswerFile[]
  /** What the answer names and nobody gets. */
  readonly missing: readonly string[]
}

export interface RepliesDeps {
  readonly connector: ImConnector
  readonly openReplies: OpenReplies
  readonly coordinator: ChatQueue & Pick<InputCoordinator, 'onProjection'>
  readonly sessionHost: Pick<SessionHost, 'onSession' | 'listActiveSessions'>
  readonly records: Pick<SessionRecords, 'whenStored'>
  readonly conversations: Pick<Conversations, 'of' | 'onChanged'>
  /** All that the agent has said since a message of the user, up to the next one. */
  readonly readAnswer: (sessionId: string, since: string) => Promise<string>
  /** The name of whose model answers in a session. */
  readonly providerOf: (sessionId: string) => Promise<string | undefined>
  /** What was written at the desk, or by whoever else has begun the turn. Empty where the app itself goes on. */
  readonly readWritten: (sessionId: string, clientId: string) => Promise<string>
  /** Pictures that were made for a message, and files that its answer names, as far as they may leave the computer. */
  readonly mediaOf: (reply: OpenReply, places: readonly string[], isPublic: boolean) => Promise<AnswerFiles>
  /** What was copied for it can go. */
  readonly discard: (paths: readonly string[]) => Promise<unknown>
  readonly t: HostText
  readonly log: Logger
  readonly clock?: Clock
}

type FollowOptions = Pick<Following, 'tellHead'> & Partial<Pick<Following, 'isLate'>>

interface Following {
  readonly reply: OpenReply
  readonly place: SendPlace
  /** Writes what has to stand above the answer. */
  readonly tellHead?: () => Promise<unknown>
  head: Promise<unknown> | undefined
  /** The turn ran already: what the agent had said until then is missing here. */
  readonly isLate: boolean
  view: TurnView | undefined
  /** Where in the answer the message begins that grows now. */
  from: number
  handle: Promise<StreamingTextHandle | undefined> | undefined
  cancelPatch: (() => void) | undefined
  /** When the next change is due, and when the last one was. */
  patchAt: number
  lastPatchAt: number
  reaction: Promise<string | null>
}

/** Brings answers into the chats that wait for them: as they grow where the platform can show that, whole in any case. */
export function createReplies(deps: RepliesDeps) {
  const { connector, openReplies, coordinator, sessionHost, records, conversations, t, log } = deps
  const { readAnswer, readWritten, mediaOf, discard } = deps
  const { clock = systemClock } = deps
  const { output } = connector
  const following = new Map<string, Following>()
  /** Turns that an agent has begun by itself, by session. */
  const unasked = new Map<string, TurnView>()
  /** The input that works in a session, once the chat has been told. */
  const active = new Map<string, string>()
  /** Of these the chat hears that the end of the app has cut them off. */
  const interrupted = new Set<string>()
  const delivery = createDelivery({ output, clock, log })
  const stops = createStops(log)
  let isOver = false

  /** As the chat can show it. */
  const shown = (markdown: string) => {
    const text = output.hasNoTables ? tablesAsCode(markdown) : markdown
    return text.length <= output.maxTextChars ? text : markdown
  }

  /** Not after another owner has come, nor after the end. */
  const isAwaited = ({ reply }: Following) => following.has(reply.clientId)

  const activeOf = (sessionId: string): Following | undefined =>
    [...following.values()].find(({ reply }) => reply.sessionId === sessionId && isAtWork(coordinator, reply))

  function note(sessionId: string, event: SessionEvent): void {
    if (event.turnScope === 'background') return
    const current = activeOf(sessionId)
    if (!current) {
      noteUnasked(sessionId, event)
      return
    }
    current.view ??= beginView(current)
    if (current.view.note(event, clock.now())) patchSoon(current)
  }

  function beginView(current: Following): TurnView {
    const { reply, place } = current
    if (output.kind === 'chunked-text') output.beginReply?.(reply.userId, place)
    react(current, 'working')
    current.lastPatchAt = clock.now()
    return new TurnView(clock.now())
  }

  /** Whether the agent has said something that stands nowhere yet. */
  const hasWords = ({ view, from }: Following) => Boolean(view?.answer.slice(from).trim())

  /** First words go at once. Steps wait a moment: a question that follows them stands by itself. */
  function patchSoon(current: Following): void {
    if (output.kind !== 'rich-card') return
    const now = clock.now()
    const isFirst = !current.handle && hasWords(current)
    const at = isFirst ? now : Math.max(now, current.lastPatchAt + PATCH_MS)
    if (current.cancelPatch && current.patchAt <= at) return
    current.cancelPatch?.()
    current.patchAt = at
    current.cancelPatch = clock.setTimer(() => {
      current.cancelPatch = undefined
      current.lastPatchAt = clock.now()
      void patch(current)
    }, at - now)
  }

  async function patch(current: Following): Promise<void> {
    const { view } = current
    const text = view?.render(t, clock.now(), current.from)
    if (!text || output.kind !== 'rich-card') return
    if (current.handle) return (await current.handle)?.replace(shown(text))
    // The question says so itself.
    if (view?.waitsFor && !hasWords(current)) return
    const { reply, place } = current
    const start = () => output.startStreamingText(reply.userId, shown(text), place)
    current.handle = withHead(current)
      .then(start)
      .then(
        async (handle) => {
          reply.liveMessageId = handle.messageId
          await openReplies.note(reply).catch(() => {}) // after a crash the answer comes as a new message
          return handle
        },
        (error) => {
          log.warn('an answer is not shown while it grows', { error: errorText(error) })
          return undefined
        },
      )
    await current.handle
  }

  /** It is asked for late: only then the words stand in the conversation. */
  function withHead(current: Following): Promise<unknown> {
    current.head ??= current.tellHead?.().catch(() => {}) ?? Promise.resolve() // the answer speaks for itself
    return current.head
  }

  /** Marks the user's message. Nothing waits for it. */
  function react(current: Following, emoji: 'working' | 'waiting' | TerminalKind): void {
    const { userMessageId } = current.reply
    if (!userMessageId || !connector.reactToMessage) return
    current.reaction = current.reaction
      .then(async (before) => {
        if (before !== null) await connector.removeMessageReaction?.(userMessageId, before)
        return (await connector.reactToMessage?.(userMessageId, REACTIONS[emoji])) ?? null
      })
      .catch(() => null)
  }

  const placeOf = (reply: OpenReply): SendPlace => ({
    ...threadOf(reply),
    replyTo: reply.userMessageId ?? undefined,
  })

  async function follow(reply: OpenReply, { tellHead, isLate = false }: FollowOptions = {}) {
    if (following.has(reply.clientId)) return
    const place = placeOf(reply)
    const current: Following = {
      ...{ reply, place, ...(tellHead && { tellHead }), head: undefined, isLate },
      ...{ view: undefined, from: reply.sentChars, handle: undefined, cancelPatch: undefined },
      ...{ patchAt: 0, lastPatchAt: 0, reaction: Promise.resolve(null) },
    }
    following.set(reply.clientId, current)
    const end = await coordinator.follow(reply.sessionId, reply.clientId)
    // The next start goes on with it.
    if (end.kind === 'left' || !isAwaited(current)) return
    await delivery.untilThere(async () => {
      if (isAwaited(current)) await finish(current, end)
    })
    if (!isOver) following.delete(reply.clientId)
  }

  async function finish(current: Following, end: InputEnd): Promise<void> {
    const { reply, view } = current
    current.cancelPatch?.()
    await records.whenStored()
    const { text: answer, places } = withoutPictures(end.wasTaken ? await wholeAnswerOf(current) : '')
    const terminal = end.kind === 'done' ? 'done' : end.kind === 'error' ? 'error' : 'aborted'
    const { files, missing } = end.wasTaken ? await findFiles(reply, places) : { files: [], missing: [] }
    const ending =
      end.kind === 'error'
        ? failureText(t, {
            ...end,
            toolLoop: view?.failure?.toolLoop,
            provider: await deps.providerOf(reply.sessionId),
          })
        : end.kind === 'cancelled' && end.wasTaken
          ? t('im.turn.stopped')
          : ''
    const last = [missing.length && t('im.turn.fileNotSent', { name: missing.join(', ') }), ending]
      .filter(Boolean)
      .join('\n\n')
    const isShown = current.handle !== undefined || reply.liveMessageId !== null
    const whole =
      [answer.slice(reply.sentChars).trim(), last].filter(Boolean).join('\n\n') ||
      (end.kind === 'done' && (isShown || !files.length) ? t('im.turn.nothing') : '')
    if (!isAwaited(current)) return
    react(current, terminal)
    if (output.kind === 'chunked-text' && output.commitFinal) {
      await output.commitFinal({
        ...{ userId: reply.userId, ...current.place, terminal },
        text: output.hasNoTables ? tablesAsCode(whole) : whole,
        files,
        ...(end.reason !== undefined && { errorCode: end.reason }),
      })
    } else {
      try {
        await deliver(current, whole, answer.length, files)
      } finally {
        await discard(files.map(({ absPath }) => absPath)).catch(() => {}) // they go with the next cleaning
      }
    }
    await openReplies.end(reply)
  }

  /** Whatever becomes of a picture, the words arrive. */
  async function findFiles(reply: OpenReply, places: readonly string[]): Promise<AnswerFiles> {
    try {
      return await mediaOf(reply, places, !isPrivate(connector, reply))
    } catch (error) {
      log.warn('an answer goes without its files', { error: errorText(error) })
      return { files: [], missing: places.map((place) => path.basename(place)) }
    }
  }

  /** Of a turn that began elsewhere, the chat may have missed the first words. */
  async function wholeAnswerOf({ reply, view }: Following): Promise<string> {
    const seen = reply.userMessageId === null ? '' : view?.wholeAnswer
    return seen || (await readAnswer(reply.sessionId, reply.clientId)) || (view?.wholeAnswer ?? '')
  }

  /** What is there is noted after each message, so that a crash repeats one at most. Files count on behind the words. */
  async function deliver(
    current: Following,
    whole: string,
    length: number,
    files: readonly AnswerFile[],
  ): Promise<void> {
    const { reply, place } = current
    const begun = reply.sentChars
    const sentFiles = Math.max(0, begun - length)
    await withHead(current)
    const handle = await current.handle
    // Another try changes the message itself.
    current.handle = undefined
    const to = { threadTs: place.threadTs }
    for (const [index, part] of (sentFiles ? [] : markdownParts(whole, 0, output.maxTextChars)).entries()) {
      const isFirst = index === 0
      if (!isAwaited(current)) return
      const isWanted = () => isAwaited(current)
      await delivery.write(reply, shown(part.text), isFirst ? place : to, {
        ...(isFirst && handle && { handle }),
        isWanted,
      })
      reply.sentChars = Math.min(begun + part.end, length)
      reply.liveMessageId = null
      await openReplies.note(reply)
    }
    if (!whole) handle?.close()
    const noteSent = async (count: number) => {
      reply.sentChars = Math.max(reply.sentChars, length) + count
      await openReplies.note(reply)
    }
    const left = files.slice(sentFiles)
    const together =
      (output.kind === 'rich-card' && left.length > 1 && (await output.sendAlbum?.(reply.userId, left, to))) || 0
    if (together) await noteSent(together)
    for (const { absPath, name } of left.slice(together)) {
      if (!isAwaited(current)) return
      const sent = await output.sendFile(reply.userId, absPath, { ...to, name })
      if (!sent.ok) {
        log.warn('a file of an answer was not sent', { reason: sent.reason })
        const text = t(sent.reason === 'TOO_LARGE' ? 'im.turn.fileTooLarge' : 'im.turn.fileNotSent', { name })
        await output.sendText(reply.userId, text, to).catch(() => {}) // it is in the log
      }
      await noteSent(1)
    }
  }

  /** What the user reads next comes below: the message that grows ends here, and another one begins. */
  async function cut(sessionId: string): Promise<void> {
    const current = activeOf(sessionId)
    const { handle, view } = current ?? {}
    if (!current || !handle || !view || current.isLate) return
    current.cancelPatch?.()
    current.cancelPatch = undefined
    const said = view.answer
    const text = said.slice(current.from).trim()
    // So much can only go as several messages, at the end.
    if (text.length > output.maxTextChars) return
    current.handle = undefined
    const { reply } = current
    const opened = await handle
    // It could not begin: then all comes at the end.
    if (!opened) return
    try {
      if (!text && opened.remove) await opened.remove()
      else await opened.finalize(shown(text) || view.renderSteps(t, clock.now()))
      current.from = said.length
      reply.sentChars = said.length
    } catch (error) {
      log.info('what an answer says above a question comes below it', { error: errorText(error) })
      opened.close()
    }
    reply.liveMessageId = null
    await openReplies.note(reply)
  }

  // Turns that no message of this chat began

  /** Words from the desk are for the user alone: in a group others would read them. */
  async function findPrivateChat(sessionId: string): Promise<Conversation | undefined> {
    const conversation = await conversations.of(sessionId)
    const isOwn = conversation?.channel === connector.channel && conversation.botContextId === connector.botContextId()
    return isOwn && isPrivate(connector, conversation) ? conversation : undefined
  }

  const findFollower = async (sessionId: string) =>
    output.kind === 'rich-card' && connector.getStatus().kind === 'connected' ? findPrivateChat(sessionId) : undefined

  function leaveAll(): void {
    for (const { cancelPatch, handle } of following.values()) {
      cancelPatch?.()
      void handle?.then((opened) => opened?.close())
    }
    following.clear()
    unasked.clear()
    interrupted.clear()
  }

  const isFollowed = (sessionId: string, clientId: string) =>
    [...following.keys()].some((known) => coordinator.currentOf(sessionId, known) === clientId)

  /** The chat follows it like an answer to a message of its own. */
  async function forward(sessionId: string, clientId: string, isLate: boolean): Promise<void> {
    if (clientId.startsWith(ownClientIds(connector.channel)) || isFollowed(sessionId, clientId)) return
    const follower = await findFollower(sessionId)
    if (!follower) return
    const { channel, botContextId, userId, scopeKey } = follower
    const about = { clientId, sessionId, userMessageId: null, liveMessageId: null, sentChars: 0 }
    const reply: OpenReply = { ...{ channel, botContextId, userId, scopeKey }, ...about }
    if (!(await openReplies.add(reply)) || isOver) return
    void follow(reply, { tellHead: () => tellWritten(reply), isLate })
  }

  async function tellWritten(reply: OpenReply): Promise<void> {
    const written = oneLine(await readWritten(reply.sessionId, reply.clientId)).slice(0, MAX_WRITTEN_CHARS)
    if (!written || output.kind !== 'rich-card') return
    await output.sendMarkdownText(reply.userId, `> 🖥 ${written}`, threadOf(reply))
  }

  /** An agent goes on by itself when something has ended that it had left running. */
  function noteUnasked(sessionId: string, event: SessionEvent): void {
    if (output.kind !== 'rich-card') return
    if (coordinator.getActiveInputClientIds(sessionId).length) return void unasked.delete(sessionId)
    const view = unasked.get(sessionId) ?? new TurnView(clock.now())
    view.note(event, clock.now())
    if (view.failure) return void unasked.delete(sessionId)
    if (event.type !== 'done') return void (view.hasSpoken && unasked.set(sessionId, view))
    unasked.delete(sessionId)
    tellUnasked(sessionId, view.answer).catch((error) =>
      log.warn('a chat does not hear of what an agent did by itself', { error: errorText(error) }),
    )
  }

  async function tellUnasked(sessionId: string, answer: string): Promise<void> {
    const follower = answer && (await findFollower(sessionId))
    if (!follower || output.kind !== 'rich-card') return
    for (const { text } of markdownParts(answer, 0, output.maxTextChars)) {
      await output.sendMarkdownText(follower.userId, shown(text), threadOf(follower))
    }
  }

  const forwardQuietly = (sessionId: string, clientId: string, isLate = false) =>
    forward(sessionId, clientId, isLate).catch((error) =>
      log.warn('a chat does not hear of a turn that began elsewhere', { error: errorText(error) }),
    )
  stops.add(
    coordinator.onProjection(({ sessionId, activeClientId }) => {
      if (active.get(sessionId) === (activeClientId ?? undefined)) return
      if (activeClientId === null) return void active.delete(sessionId)
      active.set(sessionId, activeClientId)
      void forwardQuietly(sessionId, activeClientId)
    }),
    // Taken over in the middle of a turn.
    conversations.onChanged((sessionId) => {
      const { activeClientId } = coordinator.getProjection(sessionId)
      if (activeClientId) void forwardQuietly(sessionId, activeClientId, true)
    }),
  )

  const watch = (session: Pick<LiveSession, 'id' | 'onEvent'>) =>
    void session.onEvent((event) => isOver || note(session.id, event))
  for (const session of sessionHost.listActiveSessions()) watch(session)
  stops.add(sessionHost.onSession(watch))

  return {
    follow(reply: OpenReply): void {
      void follow(reply)
    },
    cut,
    /** It waits behind other work. */
    noteWaiting(clientId: string): void {
      const current = following.get(clientId)
      if (!current) return
      react(current, 'waiting')
      // What the agent asks has to be answered first: only the user can end that.
      const isAsked = Boolean(activeOf(current.reply.sessionId)?.view?.waitsFor)
      // Whoever has an outbox of its own answers only once.
      const isSilent = output.kind === 'chunked-text' && output.commitFinal && !isAsked
      if (connector.reactToMessage || isSilent) return
      output
        .sendText(current.reply.userId, t(isAsked ? 'im.turn.behindQuestion' : 'im.turn.queued'), current.place)
        .catch((error) => log.info('a chat was not told that its message waits', { error: errorText(error) }))
    },
    /** The chat that is asked what a session wants to know: a group only while it waits for an answer itself. */
    findAsked: async (sessionId: string): Promise<Conversation | undefined> =>
      (await findPrivateChat(sessionId)) ?? activeOf(sessionId)?.reply,
    setWaitsFor(sessionId: string, waitsFor: string): void {
      const current = activeOf(sessionId)
      if (!current?.view) return
      current.view.waitsFor = waitsFor
      patchSoon(current)
    },
    /** No chat hears any more of what runs now. */
    leaveAll,
    isFollowing: (clientId: string) => following.has(clientId) || interrupted.has(clientId),
    /** The bot is connected again: what did not get through goes now. */
    hurry: delivery.hurry,
    /** Who waits for what a session is working on. */
    askerOf: (sessionId: string) => activeOf(sessionId)?.reply.userId,
    /** The end of the app has cut the turn off. Half an answer does not stay without a word. */
    async tellInterrupted(reply: OpenReply): Promise<void> {
      const isWanted = () => interrupted.has(reply.clientId)
      interrupted.add(reply.clientId)
      await delivery.untilThere(async () => {
        if (!isWanted()) return
        const { text: answer } = withoutPictures(await readAnswer(reply.sessionId, reply.clientId))
        const said = answer.slice(reply.sentChars).trim()
        const [half] = markdownParts(said, 0, output.maxTextChars - 300)
        const text = [half?.text, `⚠️ ${t('im.turn.interrupted')}`].filter(Boolean).join('\n\n')
        await delivery.write(reply, text, placeOf(reply), { isWanted })
        await openReplies.end(reply)
      })
      interrupted.delete(reply.clientId)
    },
    dispose(): void {
      isOver = true
      delivery.dispose()
      leaveAll()
      stops.dispose()
    },
  }
}

export type Replies = ReturnType<typeof createReplies>

const REACTIONS = { working: '👨‍💻', waiting: '👀', done: '👍', error: '👎', aborted: '🤷' } as const
