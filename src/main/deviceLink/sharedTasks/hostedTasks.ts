import { isDeepStrictEqual } from 'node:util'
import { sharedTaskChannels } from '@marnu/maker-shared/channels'
import type { SharedSession } from '@marnu/maker-shared/deviceLink/sharedTasks'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { createWorkQueue } from '@marnu/maker-shared/workQueue'
import type { Clock } from '../../foundation/clock'
import { errorText } from '../../foundation/errorCode'
import type { OwnerWork } from '../../foundation/ownerWork'
import type { Logger } from '../../foundation/types'
import type { GuestPeer } from '../guests'
import { createTaskRecords, type HostedTask } from './taskRecords'
import type { TaskDetail, TaskGuest, TaskService } from './taskService'

export interface HostedTasksOptions {
  readonly owner: OwnerWork
  /** The owner has signed out since the last start, which has ended all. */
  readonly isAllOver: boolean
  readonly service: TaskService
  /** Nothing reaches those guests any more, and nothing of what they have begun goes on. Never rejects. */
  readonly shutOut: (task: TaskDetail, memberId?: string) => Promise<unknown>
  readonly clock: Clock
  readonly log: Logger
}

interface FoundGuest {
  readonly task: TaskDetail
  readonly guest: TaskGuest
}

export type HostedTasks = Awaited<ReturnType<typeof createHostedTasks>>

const TELL_AGAIN_MS = 60_000
const channels = sharedTaskChannels.sharedTasks

/**
 * The sessions that this computer shares, and who is in them. What the user takes back is taken back here and now; the service
 * hears of it as soon as it can be reached, also after the next start.
 */
export async function createHostedTasks({ owner, isAllOver, service, shutOut, clock, log }: HostedTasksOptions) {
  const records = createTaskRecords(owner)
  const stored = await records.read()
  const over = isAllOver ? stored.open.map(({ detail }) => detail) : []
  for (const detail of over) await records.end(detail)
  const tasks = new Map(isAllOver ? [] : stored.open.map((task) => [task.detail.sharedTaskId, task]))
  const ended = new Set([...stored.ended, ...over.map(({ sharedTaskId }) => sharedTaskId)])
  /** Those of them of which the service doesn't know yet. */
  const untold = new Set(ended)
  const inOrder = createWorkQueue()
  let isOver = false
  let cancelTelling = () => {}

  const find = (sessionId: string) => [...tasks.values()].find(({ detail }) => detail.sessionId === sessionId)
  /** Null for nobody who is in. */
  function findGuest({ scopeId, memberId, deviceId }: GuestPeer): FoundGuest | null {
    const task = tasks.get(scopeId)?.detail
    const guest = task?.guests.find((one) => one.memberId === memberId && one.deviceIds.includes(deviceId))
    return task && guest ? { task, guest } : null
  }

  const tellWindows = (sessionId: string) => owner.push(channels.onChanged, { sessionId })

  /** The service can't bring anybody back whom the user has removed. */
  async function take(detail: TaskDetail): Promise<HostedTask | undefined> {
    const { sharedTaskId, sessionId, revision } = detail
    const known = tasks.get(sharedTaskId)
    if (ended.has(sharedTaskId) || isOver) return undefined
    if (known && known.detail.revision > revision) return known
    if (!detail.isOpen) {
      tasks.delete(sharedTaskId)
      ended.add(sharedTaskId)
      await shutOut(detail)
      await records.settle(sharedTaskId)
      tellWindows(sessionId)
      return undefined
    }
    const removed = known?.removed ?? []
    const task = {
      detail: { ...detail, guests: detail.guests.filter((one) => !removed.includes(one.memberId)) },
      removed,
    }
    if (isDeepStrictEqual(task, known)) return known
    tasks.set(sharedTaskId, task)
    await records.keep(task)
    if (known?.detail.revision !== revision) tellWindows(sessionId)
    return tasks.get(sharedTaskId)
  }

  async function tellService(): Promise<void> {
    cancelTelling()
    try {
      for (const sharedTaskId of untold) {
        await service.close(sharedTaskId)
        if (isOver) return
        await records.settle(sharedTaskId)
        untold.delete(sharedTaskId)
      }
      for (const { detail, removed } of [...tasks.values()]) {
        for (const memberId of removed) {
          await service.remove(detail.sharedTaskId, memberId)
          await forgetRemoved(detail.sharedTaskId, memberId)
        }
      }
    } catch (error) {
      log.info('the service does not know yet who was shut out', { error: errorText(error) })
      if (!isOver) cancelTelling = clock.setTimer(() => void inOrder(tellService), TELL_AGAIN_MS)
    }
  }

  /** From now on he is in again only if he was invited anew. */
  async function forgetRemoved(sharedTaskId: string, memberId: string): Promise<void> {
    const detail = await service.get(sharedTaskId)
    const task = tasks.get(sharedTaskId)
    if (!task || isOver || detail.guests.some((guest) => guest.memberId === memberId)) return
    const next = { ...task, removed: task.removed.filter((one) => one !== memberId) }
    tasks.set(sharedTaskId, next)
    await records.keep(next)
    await take(detail)
  }

  const requireTask = (sessionId: string) =>
    find(sessionId) ?? throwIpcError('NOT_FOUND', 'this session is not shared from here')
  const viewOf = ({ detail }: HostedTask): SharedSession => ({
    guests: detail.guests.map(({ memberId, name }) => ({ memberId, name })),
  })

  if (untold.size || stored.open.some(({ removed }) => removed.length)) void inOrder(tellService)
  return {
    /** As the service knows it now, or as it was known last. */
    async read(sessionId: string): Promise<SharedSession | null> {
      const task = find(sessionId)
      if (!task) return null
      const detail = await service.get(task.detail.sharedTaskId).catch(() => null) // it can't be reached
      if (detail) await take(detail)
      const now = find(sessionId)
      return now ? viewOf(now) : null
    },
    async invite(sessionId: string, title: string): Promise<string> {
      // It would go on with what the user has ended.
      if (untold.size) await inOrder(tellService)
      const task = find(sessionId) ?? (await take(await service.open(sessionId, title)))
      if (!task) throwIpcError('PRECONDITION_FAILED', 'sharing this session was ended just now')
      return service.invite(task.detail.sharedTaskId)
    },
    async removeGuest(sessionId: string, memberId: string): Promise<void> {
      const { detail, removed } = requireTask(sessionId)
      const task = {
        detail: { ...detail, guests: detail.guests.filter((guest) => guest.memberId !== memberId) },
        removed: [...new Set([...removed, memberId])],
      }
      tasks.set(detail.sharedTaskId, task)
      const gone = shutOut(detail, memberId)
      await records.keep(task)
      tellWindows(sessionId)
      void inOrder(tellService)
      await gone
    },
    async end(sessionId: string): Promise<void> {
      const task = find(sessionId)
      if (!task) return
      const { sharedTaskId } = task.detail
      tasks.delete(sharedTaskId)
      ended.add(sharedTaskId)
      untold.add(sharedTaskId)
      const gone = shutOut(task.detail)
      await records.end(task.detail)
      tellWindows(sessionId)
      void inOrder(tellService)
      await gone
    },
    findGuest,
    /** He may have joined since the service was asked last. Fails where that can't be reached. */
    async lookFor(peer: GuestPeer): Promise<void> {
      const task = tasks.get(peer.scopeId)
      if (!task || findGuest(peer) || task.removed.includes(peer.memberId)) return
      await take(await service.get(peer.scopeId))
    },
    /** Right before the owner signs out: afterwards nobody could tell the service. */
    closeAll: (): Promise<unknown> => Promise.all([...tasks.keys(), ...untold].map(service.close)),
    dispose(): void {
      isOver = true
      cancelTelling()
    },
  }
}
