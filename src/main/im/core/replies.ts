import type { SessionEvent } from '@marnu/maker-shared/agentEvents'
import type { InputCoordinator, InputEnd, SessionHost } from '../../engine'
import { type Clock, systemClock } from '../../foundation/clock'
import { errorText } from '../../foundation/errorCode'
import { createStops } from '../../foundation/stops'
import type { HostText, Logger } from '../../foundation/types'
import type { SessionRecords } from '../../sessions'
import type { ImConnector, SendPlace, StreamingTextHandle, TerminalKind } from '../types'
import { failureText } from './failureText'
import { markdownParts } from './markdownParts'
import type { OpenReplies, OpenReply } from './openReplies'
import { TurnView } from './turnView'

/** Platforms count changes of a message like messages, about one a second. */
const PATCH_MS = 1200
const TRIES = 5
const RETRY_MS = 5_000

export interface AnswerMedia {
  /** The answer without what goes as a file. */
  readonly text: string
  readonly paths: readonly string[]
}

export interface RepliesDeps {
  readonly connector: ImConnector
  readonly openReplies: OpenReplies
  readonly coordinator: Pick<
    InputCoordinator,
    'follow' | 'currentOf' | 'onProjection' | 'getProjection' | 'getActiveInputClientIds'
  >
  readonly sessionHost: Pick<SessionHost, 'onSession' | 'listActiveSessions'>
  readonly records: Pick<SessionRecords, 'whenStored'>
  /** All that the agent has said since a message of the user, up to the next one. */
  readonly readAnswer: (sessionId: string, since: string) => Promise<string>
  /** Pictures and files of an answer, as far as they may leave the computer. */
  readonly mediaOf: (reply: OpenReply, text: string) => Promise<AnswerMedia>
  readonly t: HostText
  readonly log: Logger
  readonly clock?: Clock
}

interface Following {
  readonly reply: OpenReply
  readonly place: SendPlace
  view: TurnView | undefined
  /** Where in the answer the message begins that grows now. */
  from: number
  handle: Promise<StreamingTextHandle | undefined> | undefined
  cancelPatch: (() => void) | undefined
  lastPatchAt: number
  reaction: Promise<string | null>
}

/** Brings answers into the chats that wait for them: as they grow where the platform can show that, whole in any case. */
export function createReplies(deps: RepliesDeps) {
  const { connector, openReplies, coordinator, sessionHost, records, readAnswer, mediaOf, t, log } = deps
  const { clock = systemClock } = deps
  const { output } = connector
  const following = new Map<string, Following>()
  const stops = createStops(log)
  let isOver = false

  const activeOf = (sessionId: string): Following | undefined => {
    const active = coordinator.getActiveInputClientIds(sessionId)
    return [...following.values()].find(
      ({ reply }) => reply.sessionId === sessionId && active.includes(coordinator.currentOf(sessionId, reply.clientId)),
    )
  }

  function note(sessionId: string, event: SessionEvent): void {
    const current = event.turnScope === 'background' ? undefined : activeOf(sessionId)
    if (!current) return
    current.view ??= beginView(current)
    if (current.view.note(event, clock.now())) patchSoon(current)
  }

  function beginView(current: Following): TurnView {
    const { reply, place } = current
    if (output.kind === 'chunked-text') output.beginReply?.(reply.userId, place)
    react(current, 'working')
    return new TurnView(clock.now())
  }

  function patchSoon(current: Following): void {
    if (output.kind !== 'rich-card' || current.cancelPatch) return
    const delay = Math.max(0, current.lastPatchAt + PATCH_MS - clock.now())
    current.cancelPatch = clock.setTimer(() => {
      current.cancelPatch = undefined
      current.lastPatchAt = clock.now()
      void patch(current)
    }, delay)
  }

  async function patch(current: Following): Promise<void> {
    const text = current.view?.render(t, clock.now(), current.from)
    if (!text || output.kind !== 'rich-card') return
    if (current.handle) return (await current.handle)?.replace(text)
    const { reply, place } = current
    current.handle = output.startStreamingText(reply.userId, text, place).then(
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

  const placeOf = ({ scopeKey, userMessageId }: OpenReply): SendPlace => ({
    threadTs: scopeKey || undefined,
    replyTo: userMessageId ?? undefined,
  })

  async function follow(reply: OpenReply): Promise<void> {
    const place = placeOf(reply)
    const current: Following = {
      ...{ reply, place, view: undefined, from: reply.sentChars, handle: undefined, cancelPatch: undefined },
      ...{ lastPatchAt: 0, reaction: Promise.resolve(null) },
    }
    following.set(reply.clientId, current)
    const end = await coordinator.follow(reply.sessionId, reply.clientId)
    // The next start goes on with it.
    if (end.kind === 'left' || isOver) return
    try {
      await finish(current, end)
    } catch (error) {
      if (!isOver)
        log.error('an answer did not get to its chat', { channel: connector.channel, error: errorText(error) })
    } finally {
      if (!isOver) following.delete(reply.clientId)
    }
  }

  async function finish(current: Following, end: InputEnd): Promise<void> {
    const { reply, view } = current
    current.cancelPatch?.()
    await records.whenStored()
    const answer = end.wasTaken ? view?.answer || (await readAnswer(reply.sessionId, reply.clientId)) : ''
    const terminal = end.kind === 'done' ? 'done' : end.kind === 'error' ? 'error' : 'aborted'
    const { text, paths } = await mediaOf(reply, answer.slice(reply.sentChars))
    const last =
      end.kind === 'error' ? failureText(t, end) : end.kind === 'cancelled' && end.wasTaken ? t('im.turn.stopped') : ''
    const whole =
      [text.trim(), last].filter(Boolean).join('\n\n') ||
      (end.kind === 'done' && !paths.length ? t('im.turn.nothing') : '')
    react(current, terminal)
    if (output.kind === 'chunked-text' && output.commitFinal) {
      await output.commitFinal({
        ...{ userId: reply.userId, ...current.place, text: whole, terminal, mediaAbsPaths: paths },
        ...(end.reason !== undefined && { errorCode: end.reason }),
      })
    } else await deliver(current, whole, paths)
    await openReplies.end(reply)
  }

  /** What is there is noted after each message, so that a crash repeats one at most. */
  async function deliver(current: Following, whole: string, paths: readonly string[]): Promise<void> {
    const { reply, place } = current
    const begun = reply.sentChars
    const handle = await current.handle
    for (const [index, part] of markdownParts(whole, 0, output.maxTextChars).entries()) {
      const isFirst = index === 0
      await persistently(async () => {
        if (isFirst && handle) return handle.finalize(part.text)
        if (isFirst && reply.liveMessageId !== null && output.kind === 'rich-card') {
          return output.patchMarkdownCard(reply.liveMessageId, part.text)
        }
        const to = isFirst ? place : { threadTs: place.threadTs }
        if (output.kind === 'rich-card') await output.sendMarkdownText(reply.userId, part.text, to)
        else await output.sendText(reply.userId, part.text, to)
      })
      reply.sentChars = begun + part.end
      reply.liveMessageId = null
      await openReplies.note(reply)
    }
    if (!whole) handle?.close()
    for (const absPath of paths) {
      const sent = await output.sendFile(reply.userId, absPath, { threadTs: place.threadTs })
      if (!sent.ok) log.warn('a file of an answer was not sent', { reason: sent.reason })
    }
  }

  async function persistently(send: () => Promise<unknown>): Promise<void> {
    for (let attempt = 1; ; attempt++) {
      try {
        await send()
        return
      } catch (error) {
        if (isOver || attempt === TRIES) throw error
        log.warn('a part of an answer is sent again', { attempt, error: errorText(error) })
        await new Promise<void>((resolve) => clock.setTimer(resolve, attempt * RETRY_MS))
      }
    }
  }

  /** What the user reads next comes below: the message that grows ends here, and another one begins. */
  async function cut(sessionId: string): Promise<void> {
    const current = activeOf(sessionId)
    const { handle, view } = current ?? {}
    if (!current || !handle || !view) return
    current.cancelPatch?.()
    current.cancelPatch = undefined
    const said = view.answer
    const text = said.slice(current.from).trim()
    // So much can only go as several messages, at the end.
    if (text.length > output.maxTextChars) return
    current.handle = undefined
    await (await handle)?.finalize(text || t('im.turn.working'))
    current.from = said.length
    const { reply } = current
    reply.sentChars = said.length
    reply.liveMessageId = null
    await openReplies.note(reply)
  }

  const watch = (session: { readonly id: string; onEvent(listener: (event: SessionEvent) => void): () => void }) =>
    stops.add(session.onEvent((event) => note(session.id, event)))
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
      if (current) react(current, 'waiting')
    },
    setWaitsFor(sessionId: string, waitsFor: string): void {
      const current = activeOf(sessionId)
      if (!current?.view) return
      current.view.waitsFor = waitsFor
      patchSoon(current)
    },
    isFollowing: (clientId: string) => following.has(clientId),
    /** Who waits for what a session is working on. */
    askerOf: (sessionId: string) => activeOf(sessionId)?.reply.userId,
    /** The end of the app has cut the turn off. Half an answer does not stay without a word. */
    async tellInterrupted(reply: OpenReply): Promise<void> {
      const said = (await readAnswer(reply.sessionId, reply.clientId)).slice(reply.sentChars).trim()
      const [half] = markdownParts(said, 0, output.maxTextChars - 300)
      const text = [half?.text, `⚠️ ${t('im.turn.interrupted')}`].filter(Boolean).join('\n\n')
      if (output.kind === 'chunked-text') await output.sendText(reply.userId, text, placeOf(reply))
      else if (reply.liveMessageId !== null) await output.patchMarkdownCard(reply.liveMessageId, text)
      else await output.sendMarkdownText(reply.userId, text, placeOf(reply))
      await openReplies.end(reply)
    },
    dispose(): void {
      isOver = true
      for (const { cancelPatch, handle } of following.values()) {
        cancelPatch?.()
        void handle?.then((opened) => opened?.close())
      }
      following.clear()
      stops.dispose()
    },
  }
}

export type Replies = ReturnType<typeof createReplies>

const REACTIONS = { working: '👨‍💻', waiting: '👀', done: '👍', error: '👎', aborted: '🤷' } as const
