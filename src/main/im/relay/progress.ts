/*
 * Turns the events of running sessions into one chat message per request, which is sent, edited as
 * the work goes on and deleted at the end. Events go through note into a TurnView, and patchSoon
 * sets a timer after which patch renders the view and sends or edits. The map shown holds this
 * state by request id, and end or dispose clears it.
 */
import type { SessionEvent } from '@marnu/maker-shared/agentEvents'
import { HOOK_FEATURE_TELEGRAM_PROGRESS_OPS } from '@marnu/slack-hook-protocol/values'
import type { LiveSession, SessionHost } from '../../engine'
import { type Clock, systemClock } from '../../foundation/clock'
import { errorText } from '../../foundation/errorCode'
import type { HostText, Logger } from '../../foundation/types'
import { TurnView } from '../core/turnView'
import { growingMessage } from '../streaming'
import type { StreamingTextHandle } from '../types'
import type { RelayConnection } from './connection'
import { TelegramMsgOpError, writeMessage } from './messageOps'
import type { Tasks } from './tasks'

/** Chats count changes of a message like messages. */
const PATCH_MS = 2000

interface Shown {
  readonly requestId: string
  readonly view: TurnView
  /**
   * A promise, set as soon as the send begins, so that a later patch waits for it and does not
   * send a second message. It resolves to undefined if the send failed, and that request then gets
   * no further try.
   */
  handle: Promise<StreamingTextHandle | undefined> | undefined
  cancelPatch: (() => void) | undefined
  nextPatchAt: number
}

interface ProgressDeps {
  readonly sessionHost: Pick<SessionHost, 'onSession' | 'listActiveSessions'>
  readonly tasks: Pick<Tasks, 'activeIn'>
  readonly connection: () => RelayConnection | undefined
  readonly t: HostText
  readonly log: Logger
  readonly clock?: Clock
}

/** One message in the chat that tells what the agent is doing. It goes once the relay has the answer. */
export function createProgress({ sessionHost, tasks, connection, t, log, clock = systemClock }: ProgressDeps) {
  const shown = new Map<string, Shown>()
  let isOver = false

  function note(sessionId: string, event: SessionEvent): void {
    // Asked at each event, since the connection and its features can change while a session runs.
    if (event.turnScope === 'background' || !connection()?.has(HOOK_FEATURE_TELEGRAM_PROGRESS_OPS)) return
    const requestId = tasks.activeIn(sessionId)?.userMessageId
    if (requestId === undefined) return
    const now = clock.now()
    const current = shown.get(requestId) ?? {
      ...{ requestId, view: new TurnView(now), handle: undefined, cancelPatch: undefined },
      // Short answers come without it.
      nextPatchAt: now + PATCH_MS,
    }
    shown.set(requestId, current)
    if (current.view.note(event, now)) patchSoon(current)
  }

  function patchSoon(current: Shown): void {
    const delay = Math.max(0, current.nextPatchAt - clock.now())
    // One timer at a time: events that come while it runs are covered by its patch, which renders
    // the view as it is then.
    current.cancelPatch ??= clock.setTimer(() => void patch(current), delay)
  }

  async function patch(current: Shown): Promise<void> {
    // Cleared before any await, so that events during a slow send can set the next timer.
    current.cancelPatch = undefined
    current.nextPatchAt = clock.now() + PATCH_MS
    const text = current.view.render(t, clock.now())
    // The question says so itself.
    if (!text || (current.view.waitsFor && !current.handle)) return
    if (current.handle) (await current.handle)?.replace(text)
    else current.handle = begin(current, text)
  }

  const write = (current: Shown, op: 'send' | 'edit' | 'delete', messageId: string | null, text: string) =>
    writeMessage(connection(), { requestId: current.requestId, op, messageId, text, buttons: [] }).catch((error) => {
      // A refusal with retryAfter 5 moves nextPatchAt to at least 5000 ms from now; other errors
      // leave it as it is. The error goes on to the caller.
      const { retryAfter = 0 } = error instanceof TelegramMsgOpError ? error : {}
      current.nextPatchAt = Math.max(current.nextPatchAt, clock.now() + retryAfter * 1000)
      throw error
    })

  async function begin(current: Shown, text: string): Promise<StreamingTextHandle | undefined> {
    try {
      const { messageId } = await write(current, 'send', null, text)
      return growingMessage({ messageId, text, edit: (next) => write(current, 'edit', messageId, next), log })
    } catch (error) {
      log.info('the chat does not see what the agent does', { error: errorText(error) })
      return undefined
    }
  }

  // Waits for a send still under way, because the id to delete is known after it. The entry leaves
  // the map and its timer stops before that wait. Without a message there is nothing to delete.
  async function end(requestId: string): Promise<void> {
    const current = shown.get(requestId)
    shown.delete(requestId)
    current?.cancelPatch?.()
    const handle = await current?.handle
    if (!current || !handle) return
    handle.close()
    await write(current, 'delete', handle.messageId, '')
  }

  // The listeners are not taken off one by one, so isOver silences them after dispose.
  const watch = (session: Pick<LiveSession, 'id' | 'onEvent'>) =>
    void session.onEvent((event) => isOver || note(session.id, event))
  for (const session of sessionHost.listActiveSessions()) watch(session)
  const stopWatching = sessionHost.onSession(watch)

  // A caller should end a request before dispose if its message is to go, as dispose drops the
  // entries and deletes nothing in the chat.
  return {
    /** Something is asked there, or was answered. */
    setWaitsFor(sessionId: string, waitsFor: string): void {
      const current = shown.get(tasks.activeIn(sessionId)?.userMessageId ?? '')
      if (!current) return
      current.view.waitsFor = waitsFor
      patchSoon(current)
    },
    end: (requestId: string) =>
      void end(requestId).catch((error) => log.info('a message stays in the chat', { error: errorText(error) })),
    dispose(): void {
      isOver = true
      stopWatching()
      for (const { cancelPatch } of shown.values()) cancelPatch?.()
      shown.clear()
    },
  }
}
