import { mkdir } from 'node:fs/promises'
import path from 'node:path'
import { readAtomicFileSync } from '@marnu/host-files/atomicFiles'
import { replaceFileDurably, syncFolder } from '@marnu/host-files/durableFiles'
import { MOVE_FAILURES, type SessionMove } from '@marnu/maker-shared/deviceLink/moves'
import { parseJsonRecord, recordsIn } from '@marnu/maker-shared/records'
import { createWorkQueue } from '@marnu/maker-shared/workQueue'
import * as z from 'zod'

const departure = z.object({
  /** The same for all that both computers say about it. */
  moveId: z.string(),
  /** Its own, and those of its workers. */
  sessionIds: z.array(z.string()).min(1),
  deviceId: z.string(),
  deviceName: z.string(),
  stage: z.enum(['preparing', 'transferring', 'handing-over', 'complete', 'failed']),
  failure: z.enum(MOVE_FAILURES).nullable(),
  targetSessionId: z.string().nullable(),
  /** The other computer knows of it, and has not heard yet where the session goes on. */
  isOpenThere: z.boolean(),
})
export type Departure = z.infer<typeof departure>

/** Older ones are forgotten: their sessions stay in the archive. */
const MAX_DEPARTURES = 500

/**
 * What has become of the sessions that leave this computer. A change counts once it is on the disk: by this file alone is
 * decided on which of the two computers a session goes on.
 */
export class MoveBook {
  readonly #file: string
  readonly #inOrder = createWorkQueue()
  #departures: readonly Departure[]

  constructor(file: string) {
    this.#file = file
    const { moves } = parseJsonRecord(readAtomicFileSync(file)) ?? {}
    this.#departures = recordsIn(moves).flatMap((stored) => departure.safeParse(stored).data ?? [])
  }

  list(): readonly Departure[] {
    return this.#departures
  }

  get(moveId: string): Departure | undefined {
    return this.#departures.find((departure) => departure.moveId === moveId)
  }

  /** The last move of a session. */
  find(sessionId: string): Departure | undefined {
    return this.#departures.findLast(({ sessionIds }) => sessionIds.includes(sessionId))
  }

  /** It takes the place of an earlier move of the same session, unless the other computer still has to hear of that. */
  write(departure: Departure): Promise<void> {
    return this.#change((all) => {
      if (all.some(({ moveId }) => moveId === departure.moveId)) {
        return all.map((one) => (one.moveId === departure.moveId ? departure : one))
      }
      const isOver = (one: Departure) => one.sessionIds[0] === departure.sessionIds[0] && !one.isOpenThere
      return [...all.filter((one) => !isOver(one)), departure]
    })
  }

  forget(moveId: string): Promise<void> {
    return this.#change((all) => all.filter((departure) => departure.moveId !== moveId))
  }

  /** It goes on on the other computer, or may do so soon. */
  isElsewhere(sessionId: string): boolean {
    const stage = this.find(sessionId)?.stage
    return stage === 'transferring' || stage === 'handing-over' || stage === 'complete'
  }

  #change(change: (all: readonly Departure[]) => readonly Departure[]): Promise<void> {
    return this.#inOrder(async () => {
      const next = withoutOldest(change(this.#departures))
      try {
        await mkdir(path.dirname(this.#file), { recursive: true, mode: 0o700 })
        await replaceFileDurably(this.#file, JSON.stringify({ moves: next }))
        await syncFolder(path.dirname(this.#file))
      } finally {
        // On a full disk a session can still go on here.
        this.#departures = next
      }
    })
  }
}

function withoutOldest(departures: readonly Departure[]): readonly Departure[] {
  const done = departures.filter(({ stage, isOpenThere }) => stage === 'complete' && !isOpenThere)
  const forgotten = new Set(done.slice(0, Math.max(0, departures.length - MAX_DEPARTURES)))
  return departures.filter((departure) => !forgotten.has(departure))
}

export const toSessionMove = (departure: Departure, part: number): SessionMove => {
  const { sessionIds, deviceId, deviceName, stage, failure, targetSessionId } = departure
  const canCancel = stage === 'preparing' || stage === 'transferring'
  return { sessionId: sessionIds[0] ?? '', deviceId, deviceName, stage, part, canCancel, failure, targetSessionId }
}
