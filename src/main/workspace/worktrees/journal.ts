import fs from 'node:fs/promises'
import path from 'node:path'
import { replaceFileDurably, syncFolder } from '@marnu/host-files/durableFiles'
import * as z from 'zod'
import { errorCode, errorText } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'
import { archiveManifest } from './archive'
import { type ManagedWorktree, managedWorktree } from './types'
import { worktreeSnapshot } from './worktreeSnapshot'

/** The way of a worktree that its session needs no more, and back. What a phase destroys is saved before it begins. */
export const recycleRecord = z.object({
  version: z.literal(1),
  requestedAt: z.string(),
  phase: z.enum(['requested', 'removing', 'removed', 'restoring', 'restored']),
  meta: managedWorktree,
  /** Both are missing when the user had deleted the folder by hand. */
  snapshot: worktreeSnapshot.optional(),
  archive: archiveManifest.optional(),
  /** When the phase began. */
  phaseAt: z.string(),
  /** Why the last try did not finish. */
  reason: z.string().optional(),
  state: z.enum(['waiting', 'kept', 'retrying', 'paused']),
  failures: z.number(),
  failedWorkMs: z.number(),
  /** No try before this time; 0 when nothing is planned. */
  nextAttemptAt: z.number(),
})
export type RecycleRecord = z.infer<typeof recycleRecord>

export function newRecycleRecord(meta: ManagedWorktree, now: number, nextAttemptAt = 0): RecycleRecord {
  const time = new Date(now).toISOString()
  const start = { requestedAt: time, phaseAt: time, phase: 'requested', state: 'waiting' } as const
  return { version: 1, ...start, meta, failures: 0, failedWorkMs: 0, nextAttemptAt }
}

const SUFFIX = '.json'

/** One file for each worktree, under the id of its generation. A worktree that returns and goes again begins a new one. */
export class RecycleJournal {
  readonly #folder: string
  readonly #log: Logger

  constructor(folder: string, log: Logger) {
    this.#folder = folder
    this.#log = log
  }

  async list(): Promise<readonly RecycleRecord[]> {
    const read = (await this.listGenerations()).map((generation) =>
      this.#read(generation).catch((error) => {
        this.#log.warn('invalid worktree recycle request preserved', { generation, error: errorText(error) })
        return undefined
      }),
    )
    return (await Promise.all(read)).filter((record) => record !== undefined)
  }

  /** Also those whose record can't be read. */
  async listGenerations(): Promise<readonly string[]> {
    const names = await fs.readdir(this.#folder).catch((error) => {
      if (errorCode(error) === 'ENOENT') return []
      throw error
    })
    return names.filter((name) => name.endsWith(SUFFIX)).map((name) => name.slice(0, -SUFFIX.length))
  }

  /** The newest record of a worktree at this path. */
  async find(worktree: string): Promise<RecycleRecord | undefined> {
    const own = (await this.list()).filter(({ meta }) => path.resolve(meta.path) === path.resolve(worktree))
    return own.sort((a, b) => b.requestedAt.localeCompare(a.requestedAt))[0]
  }

  /** Fails when there is a record that can't be read: it may hold the only key to an archive. */
  get({ generation }: RecycleRecord['meta']): Promise<RecycleRecord | undefined> {
    return this.#read(generation)
  }

  /** Once this resolves, a crash can't undo it. */
  async write(record: RecycleRecord): Promise<RecycleRecord> {
    await fs.mkdir(this.#folder, { recursive: true, mode: 0o700 })
    await replaceFileDurably(this.#fileOf(record.meta.generation), JSON.stringify(record))
    await syncFolder(this.#folder)
    return record
  }

  enter(
    record: RecycleRecord,
    phase: RecycleRecord['phase'],
    more: Partial<RecycleRecord> = {},
  ): Promise<RecycleRecord> {
    return this.write({ ...record, ...more, phase, phaseAt: new Date().toISOString() })
  }

  async delete(record: RecycleRecord): Promise<void> {
    await fs.rm(this.#fileOf(record.meta.generation), { force: true })
    await syncFolder(this.#folder)
  }

  #fileOf(generation: string): string {
    return path.join(this.#folder, `${path.basename(generation)}${SUFFIX}`)
  }

  async #read(generation: string): Promise<RecycleRecord | undefined> {
    try {
      return recycleRecord.parse(JSON.parse(await fs.readFile(this.#fileOf(generation), 'utf8')))
    } catch (error) {
      if (errorCode(error) === 'ENOENT') return undefined
      throw new Error(`the record of a worktree cannot be read: ${this.#fileOf(generation)}`, { cause: error })
    }
  }
}
