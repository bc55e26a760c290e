/*
 * Lists the files of working directories and remembers the last good listing of up to eight of
 * them. A failed listing resolves as well, with the remembered files and the error's message. A
 * counter per directory keeps a listing that was overtaken by invalidate from being remembered.
 */
import { BoundedMap } from '@marnu/maker-shared/boundedMap'
import type { FileListing } from '@marnu/maker-shared/channels'

export interface FileListSnapshot {
  readonly files: readonly string[]
  readonly truncated: boolean
  readonly fetchedAt: number
  readonly error: string | null
}

export interface ListedFiles {
  readonly snap: FileListSnapshot
  readonly error: string | null
}

type List = (place: { readonly workdir: string }) => Promise<FileListing>
type Warn = (...values: readonly unknown[]) => void

const MOST_LISTS = 8

/** The files of working directories by name. A listing that fails leaves the last good one in use. */
export class FileLists {
  readonly #list: List
  readonly #warn: Warn
  readonly #known = new BoundedMap<string, FileListSnapshot>(MOST_LISTS)
  /**
   * A directory that was never invalidated has no entry, and undefined equals undefined in the
   * comparison below.
   */
  readonly #generations = new Map<string, number>()

  constructor(list: List, warn: Warn) {
    this.#list = list
    this.#warn = warn
  }

  /** What is being fetched no longer counts as the latest. */
  readonly invalidate = (workdir: string): void => {
    this.#generations.set(workdir, (this.#generations.get(workdir) ?? 0) + 1)
  }

  readonly listAllFiles = async (workdir: string): Promise<ListedFiles> => {
    // Read before the wait and compared after it. If invalidate raises the counter from undefined
    // to 1 meanwhile, the caller still gets the result, but it isn't remembered.
    const generation = this.#generations.get(workdir)
    try {
      // A listing can succeed and still bring an error of its own, which is passed on beside its
      // files.
      const { files, truncated, error = null } = await this.#list({ workdir })
      const snap = { files, truncated, fetchedAt: Date.now(), error }
      if (generation === this.#generations.get(workdir)) this.#known.set(workdir, snap)
      return { snap, error }
    } catch (failure) {
      this.#warn(`listAllFiles failed for ${workdir}`, failure)
      const error = failure instanceof Error ? failure.message : String(failure)
      // With nothing remembered the list is empty, and only the error tells this from an empty
      // directory.
      const { files, truncated } = this.#known.get(workdir) ?? { files: [], truncated: false }
      return { snap: { files, truncated, fetchedAt: Date.now(), error }, error }
    }
  }
}
