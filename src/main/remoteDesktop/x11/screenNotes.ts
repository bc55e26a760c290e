import fs from 'node:fs'
import { atomicWriteFileSync, readAtomicFileSync } from '@marnu/host-files/atomicFiles'
import { parseJsonRecord, recordsIn } from '@marnu/maker-shared/records'

/** A screen that has another size than its own, by the numbers that the display gives to sizes. */
interface ChangedSize {
  readonly displayId: string
  readonly own: number
  readonly now: number
}

interface Notes {
  readonly sizes: readonly ChangedSize[]
  /** Somebody far away may hold keys. */
  readonly isHeld: boolean
}

const NONE: Notes = { sizes: [], isHeld: false }

/** What has to be undone on a display. It lies on the disk until it is done, so that it outlives every end of the app. */
export function createScreenNotes(file: string, display: string) {
  let notes = readNotes(file, display)
  const write = (next: Notes) => {
    notes = next
    atomicWriteFileSync(file, JSON.stringify({ display, ...next }))
  }
  return {
    read: () => notes,
    ownSizeOf: (displayId: string) => notes.sizes.find((size) => size.displayId === displayId)?.own,
    /** Before the size changes. */
    noteSize(size: ChangedSize): void {
      write({ ...notes, sizes: [...notes.sizes.filter(({ displayId }) => displayId !== size.displayId), size] })
    },
    noteHeld(): void {
      if (!notes.isHeld) write({ ...notes, isHeld: true })
    },
    clear(): void {
      notes = NONE
      fs.rmSync(file, { force: true })
    },
  }
}

function readNotes(file: string, display: string): Notes {
  const { display: noted, sizes, isHeld } = parseJsonRecord(readAtomicFileSync(file)) ?? {}
  if (noted !== display) return NONE
  const changed = recordsIn(sizes).flatMap(({ displayId, own, now }) =>
    typeof displayId === 'string' && typeof own === 'number' && typeof now === 'number'
      ? [{ displayId, own, now }]
      : [],
  )
  return { sizes: changed, isHeld: isHeld === true }
}
