import type { FileDiffRequest, HostBridge } from '@marnu/maker-shared/channels'
import { FILE_READS_AT_ONCE, KEPT_FILE_DIFFS } from './limits'
import type { FileRead } from './model/listRows'
import type { ReviewFile } from './model/reviewSections'

interface FileReadsOptions {
  readonly read: HostBridge['review']['fileDiff']
  readonly onChanged: (reads: ReadonlyMap<string, FileRead>) => void
  /** A file has no such change any more: the list is out of date. */
  readonly onGone: () => void
  readonly warn: (...values: readonly unknown[]) => void
}

/** The diffs that are read one by one, a few at a time, when there are too many for one answer. */
export class FileReads {
  readonly #options: FileReadsOptions
  /** By the key of their file, the oldest first. */
  #reads: ReadonlyMap<string, FileRead> = new Map()
  /** What each file was when its diff was asked for. */
  readonly #stamps = new Map<string, string>()
  readonly #waiting: (() => Promise<void>)[] = []
  #underWay = 0

  constructor(options: FileReadsOptions) {
    this.#options = options
  }

  dispose(): void {
    this.#waiting.length = 0
  }

  /** Does nothing when this state of the file, in this view, was asked for already. */
  read(
    { key, diff }: ReviewFile,
    view: string,
    again: boolean,
    request: FileDiffRequest & { readonly sessionId: string },
  ): void {
    const stamp = JSON.stringify([view, diff.version, diff.additions, diff.deletions])
    if (this.#stamps.get(key) === stamp && !again) return
    this.#stamps.set(key, stamp)
    if (!('hunks' in (this.#reads.get(key) ?? {}))) this.#set(key, { state: 'reading' })
    this.#waiting.push(async () => {
      const answer = await this.#options.read(request).catch((failure: unknown) => {
        this.#options.warn('git review file diff failed', failure)
        return null
      })
      if (this.#stamps.get(key) !== stamp) return
      this.#set(key, answer?.diff ?? { state: 'failed' })
      if (answer?.diff === null) this.#options.onGone()
    })
    void this.#next()
  }

  async #next(): Promise<void> {
    if (this.#underWay >= FILE_READS_AT_ONCE) return
    const read = this.#waiting.shift()
    if (!read) return
    this.#underWay++
    await read()
    this.#underWay--
    void this.#next()
  }

  #set(key: string, read: FileRead): void {
    const reads = new Map(this.#reads)
    reads.delete(key)
    reads.set(key, read)
    for (const oldest of reads.keys()) {
      if (reads.size <= KEPT_FILE_DIFFS) break
      reads.delete(oldest)
      this.#stamps.delete(oldest)
    }
    this.#reads = reads
    this.#options.onChanged(reads)
  }
}
