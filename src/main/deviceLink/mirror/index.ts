/*
 * Keeps the session lists and the ends of conversations of other computers, in memory and in
 * files. Answers and pushes that were overheard are handled one after the other in a queue, which
 * also loads the files first and serves the reads. Changes are marked per device and written
 * together after a short wait, while removals are written at once. A conversation that is not in
 * memory is read from its file when someone wants to see it.
 */
import { sessionChannels } from '@marnu/maker-shared/channels'
import type { SeenComputer, SeenConversation } from '@marnu/maker-shared/deviceLink/devices'
import { type JsonRecord, recordOf, textOf } from '@marnu/maker-shared/records'
import type { SessionMessage, SessionRow } from '@marnu/maker-shared/sessionRecords'
import { createWorkQueue } from '@marnu/maker-shared/workQueue'
import { type Clock, systemClock } from '../../foundation/clock'
import { errorText } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'
import { sessionTopic } from '../protocol'
import { MAX_DEVICES, MAX_MESSAGES, WRITE_MS } from './limits'
import { createMirrorFiles } from './mirrorFiles'
import { readMessages, readRows, takeListPage, takeMessage, takeRow } from './sightings'

export interface MirrorOptions {
  readonly folder: string
  readonly clock?: Clock
  readonly log: Logger
}

export type Mirror = ReturnType<typeof createMirror>

interface Device {
  name: string
  sessions: readonly SessionRow[]
  /** The ends of conversations that are followed, in step with the device. */
  readonly conversations: Map<string, readonly SessionMessage[]>
  /**
   * Ids of conversations that changed since they were written, and `LIST` for the list itself. Any
   * entry has the list written too.
   */
  readonly unwritten: Set<string>
}

const { sessions, sessionsPush, messages } = sessionChannels.localDb
const LIST = ''

/**
 * What was last seen of the other computers, for when they are off: the host listens to what they answer and tell anyway.
 * Losing it costs nothing, so whatever is in doubt is left out.
 */
export function createMirror({ folder, clock = systemClock, log }: MirrorOptions) {
  const files = createMirrorFiles(folder, clock.now)
  const devices = new Map<string, Device>()
  /** Those on which this computer may work, by the latest list; null before there is one. */
  let allowed: ReadonlyMap<string, string> | null = null
  // Set while a write is planned; one timer serves all devices.
  let cancelWrite: (() => void) | undefined
  // A failure of queued work is logged and its promise still resolves, so the calls below that
  // nobody awaits leave no unhandled rejection.
  const queue = createWorkQueue()
  /** After all that was said before. */
  const inOrder = (work: () => unknown): Promise<void> =>
    queue(work).then(
      () => {},
      (error) => log.warn('what was seen of other computers is not kept', { error: errorText(error) }),
    )

  // Queued before anything else, so answers and pushes find the stored lists already in `devices`.
  void inOrder(async () => {
    for (const list of await files.open((list) => readRows(list.entries).map(({ id }) => id))) {
      const deviceId = textOf(list.deviceId) ?? ''
      devices.set(deviceId, newDevice(textOf(list.name) ?? deviceId, readRows(list.entries)))
    }
  })

  /** Undefined for one that may not be seen. */
  function deviceOf(deviceId: string): Device | undefined {
    // Before the first list, only devices known from the files count. Afterwards the list alone
    // decides.
    const name = allowed ? allowed.get(deviceId) : devices.get(deviceId)?.name
    // When the map is full, devices in it are still served and only new ones are turned away.
    if (name === undefined || (devices.size >= MAX_DEVICES && !devices.has(deviceId))) return undefined
    const device = devices.get(deviceId) ?? newDevice(name, [])
    devices.set(deviceId, device)
    return device
  }

  async function write(): Promise<void> {
    // Cancels the timer when the write comes early, and lets the next change start a new one.
    cancelWrite?.()
    cancelWrite = undefined
    for (const [deviceId, device] of devices) {
      const { name, conversations, unwritten } = device
      if (!unwritten.size) continue
      const changed = [...unwritten]
      // Cleared before the writing, because the loop puts back ids that are not listed yet.
      // Clearing afterwards would lose them.
      unwritten.clear()
      await files.writeList(deviceId, { name }, device.sessions)
      for (const sessionId of changed) {
        const conversation = conversations.get(sessionId)
        // `LIST` has no conversation, and one that was dropped from memory in the meantime has
        // nothing to write.
        if (sessionId === LIST || !conversation) continue
        const isListed = device.sessions.some(({ id }) => id === sessionId)
        // The file holds the messages in the reverse of the order in memory; `getMessages` turns
        // them round again.
        if (isListed) await files.writeConversation(deviceId, sessionId, conversation.toReversed())
        else unwritten.add(sessionId) // the list may still be on its way
      }
    }
  }

  function writeSoon(device: Device, changed: string): void {
    device.unwritten.add(changed)
    // Only the first change starts the timer. Later ones join it without putting it off, so a
    // steady flow of changes can't delay the write for ever.
    cancelWrite ??= clock.setTimer(() => void inOrder(write), WRITE_MS)
  }

  /** What is gone there doesn't wait. */
  async function takeSessions(deviceId: string, device: Device, next: readonly SessionRow[]): Promise<void> {
    // With a, b and c known and a, c and d in `next`, b is gone: its conversation leaves memory,
    // the list is written without it, and then its file is removed.
    const ids = new Set(next.map(({ id }) => id))
    const gone = device.sessions.filter(({ id }) => !ids.has(id))
    device.sessions = next
    writeSoon(device, LIST)
    if (!gone.length) return
    for (const { id } of gone) device.conversations.delete(id)
    try {
      await write()
    } finally {
      // The file goes even when the list could not be written; the error still reaches the log
      // afterwards.
      for (const { id } of gone) await files.removeConversation(deviceId, id)
    }
  }

  function takeConversation(device: Device, sessionId: string, next: readonly SessionMessage[]): void {
    device.conversations.set(sessionId, next)
    writeSoon(device, sessionId)
  }

  async function hearPush(deviceId: string, channel: string, payload: JsonRecord): Promise<void> {
    const device = deviceOf(deviceId)
    const sessionId = textOf(payload.sessionId)
    if (!device || !sessionId) return
    // Undefined for a conversation that is not held in memory. Single messages for it are ignored,
    // since there is nothing they could be joined to.
    const known = device.conversations.get(sessionId)
    if (channel === sessionsPush.onCreated.name || channel === sessionsPush.onPatched.name) {
      const before = device.sessions.find(({ id }) => id === sessionId)
      // A created session comes whole, a patch is laid over the known row. A patch for a session
      // that is not listed has no row to build on.
      const [row] = readRows([payload.session ?? (before && { ...before, ...recordOf(payload.patch) })])
      // The id is compared because a patch could carry another one and would then change the wrong
      // row.
      if (row?.id === sessionId) await takeSessions(deviceId, device, takeRow(device.sessions, row))
    } else if (known && channel === messages.onCreated.name) {
      const [message] = readMessages([payload.message])
      if (message) takeConversation(device, sessionId, takeMessage(known, message))
    } else if (known && channel === messages.onDeleted.name) {
      // Without a list of ids nothing is taken out.
      const gone = new Set(Array.isArray(payload.clientIds) ? payload.clientIds : [])
      const left = known.filter(({ clientId }) => !gone.has(clientId))
      takeConversation(device, sessionId, left)
      // Deleted messages leave the file now and don't wait for the timer.
      await write()
    }
  }

  async function removeDevice(deviceId: string): Promise<void> {
    // Its unwritten changes go with it, so a later write can't bring the files back.
    devices.delete(deviceId)
    await files.removeDevice(deviceId)
  }

  return {
    /** The latest list of the devices on which this computer may work. What was seen of others goes. */
    allowOnly: (list: ReadonlyMap<string, string>): Promise<void> =>
      inOrder(async () => {
        allowed = list
        // Goes through the known devices only. One that is new on the list gets its entry with the
        // first thing heard from it.
        for (const [deviceId, device] of [...devices]) {
          const name = list.get(deviceId)
          if (name === undefined) await removeDevice(deviceId)
          else if (name !== device.name) {
            device.name = name
            // The name is stored with the list, so a new name means writing the list again.
            writeSoon(device, LIST)
          }
        }
      }),
    /** Resolves when nothing of it is left. It is seen again once a list allows it. */
    forget: (deviceId: string): Promise<void> =>
      inOrder(async () => {
        // Before there is a list, the known devices stand in for it: with a and b known,
        // forgetting a leaves just b allowed, and what a still sends is dropped.
        const names = allowed ?? new Map([...devices].map(([id, { name }]) => [id, name]))
        // A new map, because the present one may belong to the caller of `allowOnly`.
        allowed = new Map([...names].filter(([id]) => id !== deviceId))
        await removeDevice(deviceId)
      }),
    noteAnswer(deviceId: string, channel: string, args: readonly unknown[], answer: unknown): void {
      if (channel === sessions.list.name) {
        const { limit, status, before } = recordOf(args[0])
        // Other lists would show only sessions of another status, and without a limit it is
        // unclear how far the answer reaches.
        if (status !== 'active' || typeof limit !== 'number') return
        const updatedAt = textOf(recordOf(before).updatedAt)
        // Tells `takeListPage` which part of the list the answer speaks for; without `before` it
        // is the first page.
        const stretch = { limit, before: updatedAt === undefined ? undefined : { updatedAt } }
        void inOrder(async () => {
          // Looked up when its turn comes, so a `forget` that was queued earlier already counts.
          const device = deviceOf(deviceId)
          if (device) await takeSessions(deviceId, device, takeListPage(device.sessions, stretch, readRows(answer)))
        })
      } else if (channel === messages.list.name && isNewestPage(args[1])) {
        const sessionId = String(args[0])
        void inOrder(() => {
          const device = deviceOf(deviceId)
          // Keeps the last messages of a page that is too long.
          const page = readMessages(recordOf(answer).messages).slice(-MAX_MESSAGES)
          if (device) takeConversation(device, sessionId, page)
        })
      }
    },
    notePush(deviceId: string, channel: string, payload: unknown): void {
      if (HEARD.has(channel)) void inOrder(() => hearPush(deviceId, channel, recordOf(payload)))
    },
    /** Not all that happens there is told any more: these conversations stay as they are until they are read again. */
    noteGap: (deviceId: string, topics: readonly string[]): Promise<void> =>
      inOrder(async () => {
        // Not `deviceOf`, which would make an entry for a device that has none.
        const device = devices.get(deviceId)
        const ended = [...(device?.conversations.keys() ?? [])].filter((id) => topics.includes(sessionTopic(id)))
        if (!device || !ended.length) return
        // Comes before the removal, since `write` passes over conversations that are no longer in
        // memory. What was known stays readable from the file.
        await write()
        for (const sessionId of ended) device.conversations.delete(sessionId)
      }),
    async getSessionList(): Promise<readonly SeenComputer[]> {
      // Waits for the loading and for all that was heard before the call.
      await inOrder(() => {})
      return [...devices].map(([deviceId, device]) => ({ deviceId, name: device.name, sessions: device.sessions }))
    },
    // Null when the session is not listed, when nothing of its conversation is kept, or when
    // reading it fails.
    async getMessages(deviceId: string, sessionId: string): Promise<SeenConversation | null> {
      let seen: SeenConversation | null = null
      await inOrder(async () => {
        const device = devices.get(deviceId)
        const session = device?.sessions.find(({ id }) => id === sessionId)
        if (!session) return
        const known = device?.conversations.get(sessionId)
        // The file is read only when memory has nothing, as memory may be ahead of it.
        const stored = known ? null : await files.readConversation(deviceId, sessionId)
        if (!known && !stored) return
        const found = known ?? readMessages(stored?.entries).toReversed()
        // Nobody goes on with a text that was being written then.
        seen = { session, messages: found.map(({ isStreaming: _, ...message }) => message) }
      })
      return seen
    },
    /** Resolves when all is written. */
    dispose: (): Promise<void> => inOrder(write),
  }
}

/**
 * Has to name each channel that `hearPush` handles; others are dropped before they reach the
 * queue.
 */
const HEARD: ReadonlySet<string> = new Set(
  [sessionsPush.onCreated, sessionsPush.onPatched, messages.onCreated, messages.onDeleted].map(({ name }) => name),
)

/**
 * Conversations start empty also for a device that comes from the files; they are read when asked
 * for.
 */
const newDevice = (name: string, known: readonly SessionRow[]): Device => ({
  ...{ name, sessions: known },
  ...{ conversations: new Map(), unwritten: new Set() },
})

/**
 * Only such a page may replace a whole conversation. `{ limit: 50, cutsResults: true }` passes;
 * with `before` it would be an older part, with `parentToolUseId` not the conversation itself.
 */
function isNewestPage(request: unknown): boolean {
  const { before, after, around, fromStart, parentToolUseId, cutsResults } = recordOf(request)
  return cutsResults === true && !(before || after || around || fromStart || parentToolUseId)
}
