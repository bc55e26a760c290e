/*
 * Keeps texts by key in memory and writes them to a folder a little later. A change marks its key
 * and sets a timer; the flush that follows writes the marked keys one by one, after any flush
 * still under way. What can't be written stays marked and is tried again. Reading is answered from
 * memory, which the constructor fills from the folder.
 */
import { createHash } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import { isUnfinishedWrite, replaceFileDurably, syncFolder } from '@marnu/host-files/durableFiles'
import * as z from 'zod'
import { errorCode } from '../foundation/errorCode'
import type { Logger } from '../foundation/types'
import { MAX_DRAFTS, RETRY_DELAY_MS, WRITE_DELAY_MS } from './limits'

const storedDraft = z.object({ key: z.string(), text: z.string(), savedAt: z.number() })
type Draft = z.infer<typeof storedDraft>

/** The drafts of one owner, a file each, so that typing writes only what has changed. */
export class DraftFolder {
  readonly #folder: string
  readonly #log: Logger
  /** The oldest first. */
  readonly #drafts: Map<string, Draft>
  /**
   * Keys and not texts: a write takes the draft as it is by then, and a key without a draft has
   * its file removed.
   */
  readonly #unsaved = new Set<string>()
  /**
   * The end of the chain of flushes. It never rejects, because `#retry` takes the error, so one
   * failure doesn't block the next flush.
   */
  #writing: Promise<void> = Promise.resolve()
  #timer: NodeJS.Timeout | undefined
  #isFailing = false

  constructor(folder: string, log: Logger) {
    this.#folder = folder
    this.#log = log
    const drafts = readDrafts(folder, log).sort((a, b) => a.savedAt - b.savedAt)
    this.#drafts = new Map(drafts.map((draft) => [draft.key, draft]))
    this.#dropOldest()
  }

  texts(): Record<string, string> {
    return Object.fromEntries([...this.#drafts.values()].map(({ key, text }) => [key, text]))
  }

  text(key: string): string | undefined {
    return this.#drafts.get(key)?.text
  }

  /** True when that changes the draft. */
  save(key: string, text: string | null): boolean {
    // A missing draft counts as `null`, so removing an unknown key changes nothing.
    if ((this.#drafts.get(key)?.text ?? null) === text) return false
    // Deleted first so that the key moves to the end of the map. Setting it alone would keep its
    // old place, and a draft just edited could be dropped as the oldest.
    this.#drafts.delete(key)
    if (text !== null) this.#drafts.set(key, { key, text, savedAt: Date.now() })
    this.#mustWrite(key)
    this.#dropOldest()
    return true
  }

  /** Resolves once everything saved so far lies on the disk, and rejects when it can't. */
  flush(): Promise<void> {
    clearTimeout(this.#timer)
    this.#timer = undefined
    const written = this.#writing.then(() => this.#writeUnsaved())
    this.#writing = written.catch((error) => this.#retry(error))
    return written
  }

  #dropOldest() {
    // Empty up to the limit. With a limit of 3, four keys give only the first.
    for (const key of [...this.#drafts.keys()].slice(0, -MAX_DRAFTS)) {
      this.#drafts.delete(key)
      this.#mustWrite(key)
    }
  }

  #mustWrite(key: string) {
    this.#unsaved.add(key)
    this.#flushAfter(WRITE_DELAY_MS)
  }

  #flushAfter(delayMs: number) {
    // `??=` keeps a running timer, so steady typing can't put the write off. `unref` lets the
    // process end without waiting for it.
    this.#timer ??= setTimeout(() => void this.flush().catch(() => {}), delayMs).unref() // tried again by itself
  }

  async #writeUnsaved(): Promise<void> {
    const keys = [...this.#unsaved]
    if (!keys.length) return
    await fs.promises.mkdir(this.#folder, { recursive: true, mode: 0o700 })
    for (const key of keys) {
      // Unmarked before the write, so that a change made meanwhile marks the key again and isn't
      // lost.
      this.#unsaved.delete(key)
      try {
        await this.#write(key)
      } catch (error) {
        this.#unsaved.add(key)
        throw error
      }
    }
    await syncFolder(this.#folder)
    this.#isFailing = false
  }

  #write(key: string): Promise<void> {
    // The hash makes a valid file name of any key; the key itself is read back from the content.
    const file = path.join(this.#folder, `${createHash('sha256').update(key).digest('hex')}.json`)
    const draft = this.#drafts.get(key)
    return draft ? replaceFileDurably(file, JSON.stringify(draft)) : fs.promises.rm(file, { force: true })
  }

  #retry(error: unknown) {
    // Warns once, and not again until a write has succeeded.
    if (!this.#isFailing) this.#log.warn('drafts can not be written', { error })
    this.#isFailing = true
    this.#flushAfter(RETRY_DELAY_MS)
  }
}

function readDrafts(folder: string, log: Logger): Draft[] {
  const read = (name: string): Draft[] => {
    const file = path.join(folder, name)
    if (isUnfinishedWrite(name)) fs.rmSync(file)
    return name.endsWith('.json') ? [storedDraft.parse(JSON.parse(fs.readFileSync(file, 'utf8')))] : []
  }
  // Each file is tried by itself, so a damaged one costs only its own draft. A missing folder is
  // normal before the first write and isn't logged.
  const attempt = <T>(what: string, step: () => T[]): T[] => {
    try {
      return step()
    } catch (error) {
      if (errorCode(error) !== 'ENOENT') log.warn(`${what} can not be read`, { folder, error })
      return []
    }
  }
  const names = attempt('the drafts', () => fs.readdirSync(folder))
  return names.flatMap((name) => attempt(`the draft ${name}`, () => read(name)))
}
