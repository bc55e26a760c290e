import { atomicWriteFileSync, readAtomicFileSync } from '@marnu/host-files/atomicFiles'
import { parseJsonRecord, recordOf, recordsIn, textOf } from '@marnu/maker-shared/records'
import { createKeyedQueue } from '@marnu/maker-shared/workQueue'
import type { AppWindow } from '../../../shell/types'
import { requireString } from '../../foundation/arguments'
import { errorText } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'

/** By what was asked for last. */
const PHASES = ['reserved', 'precreated', 'session-create-started'] as const

interface Beginning {
  readonly deviceId: string
  readonly sessionId: string
  readonly phase: (typeof PHASES)[number]
  readonly createdAt: number
  /** The user has taken back what the session was for. */
  readonly isGivenUp: boolean
}

export interface BeginningsOptions {
  /** Where they are noted. */
  readonly file: string
  readonly invoke: (deviceId: string, channel: string, args: readonly unknown[]) => Promise<unknown>
  readonly log: Logger
  readonly now?: () => number
}

const MAX_RECORDS = 200
/** By then the device has cleaned up by itself. */
const MAX_AGE_MS = 30 * 24 * 60 * 60_000
const requireId = (value: unknown) => requireString(value, 'sessionId', { maxLength: 200 })

/**
 * The sessions that this computer begins on others, until they are there. Each is noted before the device makes a worktree for
 * it: when the page that wanted it ends in between, or the device can't be reached, what came of it is taken back later.
 */
export function createBeginnings({ file, invoke, log, now = Date.now }: BeginningsOptions) {
  /** Those for which a page still waits. */
  const wanted = new Map<string, () => void>()
  /** Those that the device is making at this moment. */
  const inHand = new Set<string>()
  const inOrder = createKeyedQueue()

  const read = (): readonly Beginning[] =>
    recordsIn(parseJsonRecord(readAtomicFileSync(file))?.records).flatMap((record) => {
      const { createdAt, isGivenUp } = record
      const [deviceId, sessionId] = [textOf(record.deviceId), textOf(record.sessionId)]
      const phase = PHASES.find((known) => known === record.phase)
      if (!deviceId || !sessionId || !phase || typeof createdAt !== 'number' || now() - createdAt > MAX_AGE_MS)
        return []
      return [{ deviceId, sessionId, phase, createdAt, isGivenUp: isGivenUp === true }]
    })
  const others = (sessionId: string) => read().filter((record) => record.sessionId !== sessionId)

  function note(record: Omit<Beginning, 'createdAt' | 'isGivenUp'>, isGivenUp = false): void {
    const known = read().find(({ sessionId }) => sessionId === record.sessionId)
    const next = { ...record, createdAt: known?.createdAt ?? now(), isGivenUp }
    atomicWriteFileSync(file, JSON.stringify({ records: [next, ...others(record.sessionId)].slice(0, MAX_RECORDS) }))
  }

  function forget(sessionId: string): void {
    wanted.get(sessionId)?.()
    const rest = others(sessionId)
    if (rest.length < read().length) atomicWriteFileSync(file, JSON.stringify({ records: rest }))
  }

  /** As long as the page stands that asks for it. */
  function keepFor(window: AppWindow, { deviceId, sessionId }: Pick<Beginning, 'deviceId' | 'sessionId'>): void {
    if (wanted.has(sessionId)) return
    const end = () => {
      for (const stop of stops) stop()
      wanted.delete(sessionId)
    }
    const leave = () => {
      end()
      void settle(deviceId)
    }
    const stops = [window.on('ready', leave), window.on('crashed', leave), window.on('closed', leave)]
    wanted.set(sessionId, end)
  }

  /** Passes on what a page asks of a device, and notes what it begins there. */
  async function pass(
    window: AppWindow,
    deviceId: string,
    channel: string,
    args: readonly unknown[],
    ask: () => Promise<unknown>,
  ): Promise<unknown> {
    const request = recordOf(args[0])
    if (channel === 'worktree:create') {
      const sessionId = requireId(request.sessionId)
      keepFor(window, { deviceId, sessionId })
      note({ deviceId, sessionId, phase: 'reserved' })
      const answer = await ask()
      if (recordOf(answer).ok !== true) forget(sessionId)
      else if (!isGivenUp(sessionId)) note({ deviceId, sessionId, phase: 'precreated' })
      return answer
    }
    const sessionId = channel === 'maker:create-session' ? textOf(request.id) : undefined
    if (!sessionId || !read().some((record) => record.sessionId === sessionId)) return ask()
    note({ deviceId, sessionId, phase: 'session-create-started' })
    inHand.add(sessionId)
    try {
      const answer = await ask()
      if (recordOf(answer).sessionId === sessionId && !isGivenUp(sessionId)) forget(sessionId)
      return answer
    } finally {
      inHand.delete(sessionId)
      if (isGivenUp(sessionId)) void settle(deviceId)
    }
  }

  const isGivenUp = (id: string) => read().some((record) => record.sessionId === id && record.isGivenUp)

  const settle = (deviceId: string) => inOrder(deviceId, () => settleAll(deviceId))

  async function settleAll(deviceId: string): Promise<void> {
    for (const record of read()) {
      const { sessionId, isGivenUp } = record
      if (record.deviceId !== deviceId || inHand.has(sessionId) || (wanted.has(sessionId) && !isGivenUp)) continue
      try {
        if (await takeBack(record)) forget(sessionId)
      } catch (error) {
        log.info('what was begun on a device is taken back later', { deviceId, sessionId, error: errorText(error) })
      }
    }
  }

  /** False while the session may still come to be. */
  async function takeBack({ deviceId, sessionId, phase, isGivenUp }: Beginning): Promise<boolean> {
    const session = await invoke(deviceId, 'local-db:sessions:get', [sessionId])
    if (session) {
      // Whoever has written there meanwhile wants it.
      const isUnused = !recordOf(session).messageCount && !recordOf(session).turnStartedAt
      if (isGivenUp && isUnused) await invoke(deviceId, 'local-db:sessions:set-status', [sessionId, 'deleted'])
      return true
    }
    if (phase === 'session-create-started' && !isGivenUp) return false
    await invoke(deviceId, 'worktree:discard-precreated', [{ sessionId }])
    return true
  }

  return {
    pass,
    /** Nobody wants this session any more. What there is of it goes as soon as the device can be reached. */
    giveUp(deviceId: string, sessionId: string): void {
      const phase = read().find((record) => record.sessionId === sessionId)?.phase ?? 'session-create-started'
      note({ deviceId, sessionId: requireId(sessionId), phase }, true)
      void settle(deviceId)
    },
    /** A device is there, or all of them may be. */
    settle(deviceId?: string): void {
      const devices = deviceId === undefined ? new Set(read().map((record) => record.deviceId)) : [deviceId]
      for (const id of devices) void settle(id)
    },
    dispose(): void {
      for (const end of [...wanted.values()]) end()
    },
  }
}
