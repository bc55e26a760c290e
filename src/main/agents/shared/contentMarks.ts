import { createHash } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import { entriesIn, type Patience, walk } from './folderReader'

const MAX_FILES = 2000
const MAX_ENTRIES = 4000
const MAX_BYTES = 32 * 1024 * 1024
/** Each takes some thousandths of a millisecond, before each message. */
const MAX_TIMED_FOLDERS = 5000
const MAX_TIMED_ENTRIES = 100_000
/** Two changes that follow each other closely can leave the same time. */
const SETTLED_MS = 2000

interface KnownFile {
  readonly state: string
  readonly hash: string
}

interface KnownFolder {
  readonly ctimeNs: bigint
  readonly folders: readonly string[]
}

/** Tells by their content whether files have changed, wherever their links lead. */
export class ContentMarks {
  /** The user is waited for in between: what nobody has written to is not read again. */
  #known = new Map<string, KnownFile>()
  #knownFolders = new Map<string, KnownFolder>()

  /** A mark for a file or a folder with all that lies in it; nothing when that can't be looked at, or is too much. */
  of(place: string): string | undefined {
    const known = new Map<string, KnownFile>()
    const hash = createHash('sha256')
    let bytes = 0
    try {
      for (const found of walk(place, { left: MAX_ENTRIES })) {
        const { place: at, stats } = found
        if (found.kind === 'folder') {
          hash.update(JSON.stringify([at, found.real].map((folder) => path.relative(place, folder))))
          continue
        }
        bytes += Number(stats.size)
        if (known.size >= MAX_FILES || bytes > MAX_BYTES) return undefined
        const state = [stats.ino, stats.size, stats.mtimeNs, stats.ctimeNs].join(' ')
        const before = this.#known.get(at)
        const read = before?.state === state ? before : { state, hash: hashOf(at) }
        known.set(at, read)
        hash.update(JSON.stringify([path.relative(place, at), read.hash]))
      }
    } catch {
      return undefined // Nobody can tell what is there.
    }
    this.#known = new Map([...this.#known, ...known])
    return hash.digest('hex').slice(0, 12)
  }

  /**
   * A mark for a folder with too many files to look at: by the times of all folders in it. They change when something
   * comes, goes or is replaced, as a pull and an installation do it. Nothing for one with too many folders.
   */
  ofTimes(place: string): string | undefined {
    const known = new Map<string, KnownFolder>()
    const hash = createHash('sha256')
    let left = MAX_TIMED_FOLDERS
    const patience = { left: MAX_TIMED_ENTRIES }
    const look = (folder: string): boolean => {
      if (left-- === 0) return false
      const { ctimeNs, ctimeMs } = fs.statSync(folder, { bigint: true })
      hash.update(JSON.stringify([path.relative(place, folder), String(ctimeNs)]))
      const before = this.#knownFolders.get(folder)
      const read = before?.ctimeNs === ctimeNs ? before : { ctimeNs, folders: foldersIn(folder, patience) }
      if (Date.now() - Number(ctimeMs) > SETTLED_MS) known.set(folder, read)
      return read.folders.every(look)
    }
    try {
      return look(place) ? hash.digest('hex').slice(0, 12) : undefined
    } catch {
      return undefined // Nobody can tell what is there.
    } finally {
      this.#knownFolders = known
    }
  }
}

const foldersIn = (folder: string, patience: Patience) =>
  entriesIn(folder, patience)
    .flatMap((entry) => (entry.isDirectory() ? path.join(folder, entry.name) : []))
    .sort()

function hashOf(file: string): string {
  try {
    return createHash('sha256').update(fs.readFileSync(file)).digest('hex')
  } catch {
    return '' // What can't be read can't be run either.
  }
}
