/*
 * Hands out the stores of one data owner's memory and does what concerns several projects at once.
 * Each scope key leads to one folder below the base path, and work on a folder is queued under its
 * name. getStore makes a new store at each call, so the queue, the owner check and the reset
 * counter live here and reach the store as callbacks. The reverse way, from folder to key, goes
 * through the metadata file in each folder.
 */
import fs from 'node:fs/promises'
import path from 'node:path'
import { readBoundedFileFollowLinks } from '@marnu/host-files/boundedReads'
import { parseJsonRecord, textOf } from '@marnu/maker-shared/records'
import { createKeyedQueue } from '@marnu/maker-shared/workQueue'
import type { RequestText } from '../providers'
import { MAX_SCOPES } from './limits'
import { MemoryError } from './memoryError'
import { memoryScopeDirName } from './scopeKeys'
import { META_FILENAME } from './shards'
import { MemoryStorage } from './storage'

const MAX_META_BYTES = 16 * 1024
const MAX_REVIEWED_CHARS = 60_000
const MAX_REVIEW_CHARS = 200

const REVIEW = `You look after the notes that agents keep of a project. Say in at most ${MAX_REVIEW_CHARS} characters what to merge or delete and what contradicts, by file name. If all is well, say so.`

export interface MemoryManagerOptions {
  /** Where the memory of this data owner lies. */
  readonly basePath: string
  readonly isEnabled: () => boolean
  /** False once another owner is there. */
  readonly isCurrent: () => boolean
  readonly trashItem: (path: string) => Promise<void>
  readonly requestText: RequestText
}

/** All memories of one data owner. */
export class MakerMemoryManager {
  readonly #options: MemoryManagerOptions
  /**
   * Shared by all stores: two of them for the same scope still wait for each other.
   */
  readonly #inOrder = createKeyedQueue()
  /**
   * A counter and no flag: when two resets overlap, the end of the first must not let writes
   * through while the second runs.
   */
  #resetInFlight = 0

  constructor(options: MemoryManagerOptions) {
    this.#options = options
  }

  /** `skipDisabledCheck`: for who shows or corrects notes while agents don't get them. */
  getStore(scopeKey: string, { skipDisabledCheck = false } = {}): MemoryStorage {
    this.#assertOwner()
    if (!skipDisabledCheck && !this.#options.isEnabled()) {
      throw new MemoryError('not-ready', 'memory disabled: the user has switched it off')
    }
    const name = memoryScopeDirName(scopeKey)
    return new MemoryStorage({
      scopeKey,
      folder: path.join(this.#options.basePath, name),
      trashItem: this.#options.trashItem,
      inOrder: (work) => this.#inOrder(name, work),
      // Checked again at the write, since a store may have been handed out, or its work queued,
      // before the owner changed or a reset began.
      beforeFileWrite: () => {
        this.#assertOwner()
        if (this.#resetInFlight) throw new MemoryError('not-ready', 'memory reset in progress; store operation aborted')
      },
    })
  }

  /** The projects that have a memory. */
  async listScopeKeys(): Promise<readonly string[]> {
    // A base folder that can't be read, as before the first note, counts as no memories.
    const names = await fs.readdir(this.#options.basePath).catch((): string[] => [])
    const keys = await Promise.all(names.slice(0, MAX_SCOPES).map((name) => this.#readScopeKey(name)))
    return keys.filter((key) => key !== undefined)
  }

  /** Puts the memories of all projects into the trash. */
  async reset(): Promise<void> {
    this.#assertOwner()
    // Raised before the folders are listed, so that no store writes into one that is about to go.
    this.#resetInFlight++
    try {
      for (const key of await this.listScopeKeys()) {
        const name = memoryScopeDirName(key)
        // Waits in the folder's queue until work begun earlier is done. If one folder fails, those
        // after it stay.
        await this.#inOrder(name, () => this.#options.trashItem(path.join(this.#options.basePath, name)))
      }
    } finally {
      this.#resetInFlight--
    }
  }

  /** What a small model thinks of the notes. It changes nothing. */
  async runReview(scopeKey: string): Promise<string> {
    const notes = await this.getStore(scopeKey).readAll()
    if (!notes.length) return 'There are no notes yet.'
    const told = notes.map(({ filename, frontmatter: { title, description }, body }) =>
      [`[${filename}] ${title}`, description, body].join('\n'),
    )
    // The notes are cut at 60,000 characters in all, so the model does not see what lies beyond.
    const answer = await this.#options.requestText({
      purpose: 'memory review',
      system: REVIEW,
      prompt: told.join('\n\n').slice(0, MAX_REVIEWED_CHARS),
      maxTokens: 200,
    })
    if (!answer.ok) throw new Error(`no small model has answered: ${answer.reason}`)
    // The model may write more than it was asked to, so the limit is enforced here.
    return answer.text.trim().slice(0, MAX_REVIEW_CHARS)
  }

  #assertOwner(): void {
    if (!this.#options.isCurrent()) throw new MemoryError('not-ready', 'owner scope unavailable')
  }

  /** Undefined for a folder that is none of ours. */
  async #readScopeKey(name: string): Promise<string | undefined> {
    const place = path.join(this.#options.basePath, name, META_FILENAME)
    const meta = await readBoundedFileFollowLinks(place, MAX_META_BYTES).catch(() => null)
    const key = textOf(parseJsonRecord(meta?.toString('utf8'))?.absPath)
    // The key must lead back to this very folder name. A folder that was renamed or copied would
    // otherwise pass for the memory of a project that lies elsewhere.
    return key && memoryScopeDirName(key) === name ? key : undefined
  }
}
