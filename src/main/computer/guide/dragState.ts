/*
 * Keeps two flags in memory and in a JSON file, one for each guided permission. The file is read
 * once, on first use; after that the copy in memory is what counts, and each write replaces it
 * whole and saves it.
 */
import fs from 'node:fs'
import { atomicWriteFileSync } from '@marnu/host-files/atomicFiles'
import { parseJsonRecord } from '@marnu/maker-shared/records'
import { errorText } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'
import type { GuidedPermission } from './panes'

/** Into which lists the user has dragged the driver's app. */
export type DragState = Readonly<Record<GuidedPermission, boolean>>

/** Remembered over restarts, since the system asks for one. */
export function createDragState(file: string, log: Pick<Logger, 'warn'>) {
  let kept: DragState | undefined
  const read = (): DragState => {
    kept ??= load(file)
    return kept
  }
  return {
    read,
    write(permission: GuidedPermission, hasDragged: boolean): void {
      // Builds on `read()` so that the flag of the other permission survives, also when this write
      // is the first use. Memory changes before the disk: if saving fails, the new flag still
      // holds until the app ends.
      kept = { ...read(), [permission]: hasDragged }
      try {
        atomicWriteFileSync(file, `${JSON.stringify(kept)}\n`)
      } catch (error) {
        log.warn('failed to persist Computer Use permission drag state', { error: errorText(error) })
      }
    },
  }
}

function load(file: string): DragState {
  const stored = fs.existsSync(file) ? parseJsonRecord(fs.readFileSync(file, 'utf8')) : undefined
  // Only a literal true counts. A missing file, a missing key or another value such as 'true' or 1
  // reads as not dragged.
  return { accessibility: stored?.accessibility === true, screenRecording: stored?.screenRecording === true }
}
