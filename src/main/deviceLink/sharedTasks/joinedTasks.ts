/*
 * Keeps the list of joined sessions in memory and in a file, and tries to hold a connection to the
 * host of each. Joining asks the service, notes the entry and then connects; at a start the noted
 * entries are connected again. A failed attempt either sets a timer for the next one or, if the
 * service confirms that the user is out, takes the entry off the list. Changes to the list go
 * through note, so that memory, file and windows agree.
 */
import { atomicWriteFileSync, readAtomicFileSync, removeAtomicMarker } from '@marnu/host-files/atomicFiles'
import { sharedTaskChannels } from '@marnu/maker-shared/channels'
import { type JoinedSession, parseInvitationLink } from '@marnu/maker-shared/deviceLink/sharedTasks'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { parseJsonRecord, recordsIn, textOf } from '@marnu/maker-shared/records'
import type { Clock } from '../../foundation/clock'
import { errorCode, errorText } from '../../foundation/errorCode'
import type { OwnerWork } from '../../foundation/ownerWork'
import type { Logger } from '../../foundation/types'
import { peerKeyOf } from '../line/peerKeys'
import type { PeerKey } from '../types'
import { isMissing, type TaskDetail, type TaskService } from './taskService'

export interface JoinedTasksOptions {
  readonly owner: Pick<OwnerWork, 'push'>
  readonly service: TaskService
  /** Where it is noted into which sessions the user was let. */
  readonly file: string
  /** Address of the service that this account asks. */
  readonly server: () => string
  /** Who the user is there, and on which device. */
  readonly self: () => Promise<{ readonly name: string; readonly deviceId: string }>
  /**
   * The code of the error with which reach rejects decides whether the entry is put in doubt or
   * just tried again later.
   */
  readonly line: {
    reach(peer: PeerKey): Promise<unknown>
    isReady(peer: PeerKey): boolean
    onRouteChange(listener: (peer: PeerKey) => void): () => void
  }
  readonly clock: Clock
  readonly log: Logger
}

type Joined = Pick<TaskDetail, 'sharedTaskId' | 'sessionId' | 'title' | 'ownerName' | 'hostDeviceId'>

const MAX_JOINED = 100
const TRY_AGAIN_MS = 15_000
/** By these the other computer, or the relay, says that the user is not in any more. */
const REFUSED = new Set(['ACCESS_REVOKED', 'LINK_NOT_OPEN', 'DEVICE_LINK_ACCESS_REVOKED', 'DEVICE_LINK_NOT_CONNECTED'])

/**
 * The shared task is part of the key, not just the device, as one computer can host several of
 * them.
 */
const keyOf = ({ sharedTaskId, hostDeviceId }: Joined): PeerKey =>
  peerKeyOf({ scope: 'sharedTask', scopeId: sharedTaskId, role: 'host', deviceId: hostDeviceId })

/** Sessions of others into which the user was let. The way there is kept open, so that it is known who can be reached. */
export function createJoinedTasks(options: JoinedTasksOptions) {
  const { owner, service, file, line, clock, log } = options
  let joined: readonly Joined[] = readJoined(file)
  // Cancels the next attempt, by peer.
  const waiting = new Map<PeerKey, () => void>()
  let isOver = false

  const list = (): readonly JoinedSession[] =>
    joined.map((task) => {
      const { sharedTaskId, sessionId, title, ownerName } = task
      const deviceId = keyOf(task)
      // What windows get as deviceId is the peer key, not the plain hostDeviceId.
      return { sharedTaskId, sessionId, title, ownerName, deviceId, isOnline: line.isReady(deviceId) }
    })
  const tellWindows = () => owner.push(sharedTaskChannels.sharedTasks.joined.onChanged, list())

  function note(next: readonly Joined[]): void {
    // New entries stand at the end, so the oldest fall out: with 101 entries the first one goes.
    joined = next.slice(-MAX_JOINED)
    if (joined.length) atomicWriteFileSync(file, JSON.stringify({ joined }))
    // Where it is, each start of the app connects.
    else removeAtomicMarker(file)
    tellWindows()
  }

  // Joining again puts the fresh entry behind these, so a shared task isn't listed twice.
  const others = (sharedTaskId: string) => joined.filter((task) => task.sharedTaskId !== sharedTaskId)

  async function connect(task: Joined): Promise<void> {
    const peer = keyOf(task)
    // An attempt made early, for instance after a lost route, takes the place of the one still
    // waiting.
    waiting.get(peer)?.()
    waiting.delete(peer)
    try {
      if (!line.isReady(peer)) await line.reach(peer)
      tellWindows()
    } catch (error) {
      // The service is asked only after a refusal. Other errors, such as a lost network, lead
      // straight to the next try.
      const isOut = REFUSED.has(errorCode(error) ?? '') && (await isShutOut(task))
      // While this waited, the user may have left or dispose may have run. Without this check a
      // timer would be set for an entry that is gone.
      if (isOver || !joined.some(({ sharedTaskId }) => sharedTaskId === task.sharedTaskId)) return
      if (isOut) return note(others(task.sharedTaskId))
      waiting.set(
        peer,
        clock.setTimer(() => void connect(task), TRY_AGAIN_MS),
      )
    }
  }

  /** The service has the last word: the other computer may just not know yet. */
  async function isShutOut({ sharedTaskId }: Joined): Promise<boolean> {
    try {
      const { isOpen, guests } = await service.get(sharedTaskId)
      return !isOpen || !(await findSelf(guests))
    } catch (error) {
      if (isMissing(error)) return true
      log.info('whether a shared session is still open is not known', { error: errorText(error) })
      // In doubt the entry stays, since dropping it would lose a session that may still be open.
      return false
    }
  }

  // Matches by device, not by name, which guests could have in common. Gives undefined if no guest
  // has this device.
  async function findSelf(guests: TaskDetail['guests']) {
    const { deviceId } = await options.self()
    return guests.find(({ deviceIds }) => deviceIds.includes(deviceId))
  }

  const stopListening = line.onRouteChange((peer) => {
    const task = joined.find((one) => keyOf(one) === peer)
    if (!task) return
    tellWindows()
    // Who was shut out learns that from the next try.
    if (!line.isReady(peer)) void connect(task)
  })
  // Not awaited, so a host that can't be reached doesn't hold up the start.
  for (const task of joined) void connect(task)

  return {
    list,
    async join(link: string): Promise<JoinedSession> {
      const invitation = parseInvitationLink(link.trim())
      if (!invitation) throwIpcError('INVALID_PARAMS', 'this is no invitation')
      const addressOf = (server: string) => new URL(server).href
      // Compared in normalised form, so a missing slash after the host name makes no difference.
      if (addressOf(invitation.server) !== addressOf(options.server())) {
        throwIpcError('REGION_MISMATCH', 'the invitation belongs to another service')
      }
      const detail = await service.join(invitation.invitation, (await options.self()).name)
      const { sharedTaskId, sessionId, title, ownerName, hostDeviceId } = detail
      const task = { sharedTaskId, sessionId, title, ownerName, hostDeviceId }
      // Noted before connecting, because connect gives up on tasks that aren't in the list.
      note([...others(sharedTaskId), task])
      await connect(task)
      // Gone only if connect found the user shut out. A host that is merely unreachable still
      // gives a session, with isOnline false.
      const found = list().find((one) => one.sharedTaskId === sharedTaskId)
      return found ?? throwIpcError('NOT_FOUND', 'the session is not shared any more')
    },
    async leave(sharedTaskId: string): Promise<void> {
      const { guests } = await service.get(sharedTaskId).catch((error) => {
        // If the service no longer knows the task, there is nobody to remove and only the local
        // entry goes. Other errors are thrown on, and the entry stays.
        if (isMissing(error)) return { guests: [] }
        throw error
      })
      const self = await findSelf(guests)
      if (self) await service.remove(sharedTaskId, self.memberId)
      note(others(sharedTaskId))
    },
    dispose(): void {
      isOver = true
      stopListening()
      for (const cancel of waiting.values()) cancel()
    },
  }
}

function readJoined(file: string): readonly Joined[] {
  return recordsIn(parseJsonRecord(readAtomicFileSync(file))?.joined).flatMap((record) => {
    const [sharedTaskId, sessionId, hostDeviceId] = [record.sharedTaskId, record.sessionId, record.hostDeviceId].map(
      textOf,
    )
    // An entry lacking one of the three ids can't be connected or looked up and is skipped, while
    // the rest of the file still counts. A missing title or owner name becomes empty instead.
    if (!sharedTaskId || !sessionId || !hostDeviceId) return []
    return [
      {
        sharedTaskId,
        sessionId,
        hostDeviceId,
        title: textOf(record.title) ?? '',
        ownerName: textOf(record.ownerName) ?? '',
      },
    ]
  })
}
