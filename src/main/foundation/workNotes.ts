import { randomUUID } from 'node:crypto'
import fs from 'node:fs/promises'
import path from 'node:path'
import { replaceFileDurably, syncFolder } from '@marnu/host-files/durableFiles'
import { isReachable } from '@marnu/host-files/isReachable'
import { parseJson } from '@marnu/maker-shared/records'
import type * as z from 'zod'
import { createLogger } from './logger'

const log = createLogger('work-notes')

export interface WorkNotes<Work> {
  /** Before the first file changes. The answer removes the note: also when the work has failed, or it would be done again. */
  begin(work: Work): Promise<() => Promise<void>>
  /** Ends what an earlier run of the app was in the middle of. What can't be ended now is kept for the next start. */
  finishAll(finish: (work: Work) => Promise<void>): Promise<void>
}

/** Notes of work that changes a user's files, one for each piece of it, so that a crash leaves nothing half done. */
export function createWorkNotes<Work>(
  folder: string,
  schema: z.ZodType<Work>,
  /** The folder in which files change. */
  placeOf: (work: Work) => string,
): WorkNotes<Work> {
  return {
    async begin(work) {
      const note = path.join(folder, `${randomUUID()}.json`)
      await fs.mkdir(folder, { recursive: true })
      await replaceFileDurably(note, JSON.stringify(work))
      await syncFolder(folder)
      return () => fs.rm(note, { force: true })
    },
    async finishAll(finish) {
      if (!(await isReachable(folder))) return
      for (const name of await fs.readdir(folder)) {
        const note = path.join(folder, name)
        try {
          const work = name.endsWith('.json') && schema.safeParse(parseJson(await fs.readFile(note, 'utf8'))).data
          // The place may lie on a disk that is not there just now.
          if (work && !(await isReachable(placeOf(work)))) continue
          if (work) await finish(work)
          await fs.rm(note, { force: true })
        } catch (error) {
          log.error('interrupted work on files could not be ended', { note, error })
        }
      }
    },
  }
}
