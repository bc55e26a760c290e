import { createHash } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'

const MAX_FILES = 2000
const MAX_BYTES = 32 * 1024 * 1024
/** Each takes some thousandths of a millisecond, before each message. */
const MAX_TIMED_FOLDERS = 5000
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
    const folders = new Set<string>()
    const hash = createHash('sha256')
    let bytes = 0

    const look = (file: string): boolean => {
      const stat = fs.statSync(file, { bigint: true, throwIfNoEntry: false })
      // A pattern, or a link that leads nowhere.
      if (!stat) return true
      if (stat.isDirectory()) {
        const real = fs.realpathSync(file)
        hash.update(JSON.stringify([file, real].map((folder) => path.relative(place, folder))))
        if (folders.has(real)) return true
        folders.add(real)
        return (
          folders.size <= MAX_FILES &&
          fs
            .readdirSync(file)
            .sort()
            .every((name) => look(path.join(file, name)))
        )
      }
      if (!stat.isFile()) return true
      bytes += Number(stat.size)
      if (known.size >= MAX_FILES || bytes > MAX_BYTES) return false
      const state = [stat.ino, stat.size, stat.mtimeNs, stat.ctimeNs].join(' ')
      const before = this.#known.get(file)
      const read = before?.state === state ? before : { state, hash: hashOf(file) }
      known.set(file, read)
      hash.update(JSON.stringify([path.relative(place, file), read.hash]))
      return true
    }

    try {
      if (!look(place)) return undefined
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
    const look = (folder: string): boolean => {
      if (left-- === 0) return false
      const { ctimeNs, ctimeMs } = fs.statSync(folder, { bigint: true })
      hash.update(JSON.stringify([path.relative(place, folder), String(ctimeNs)]))
      const before = this.#knownFolders.get(folder)
      const read = before?.ctimeNs === ctimeNs ? before : { ctimeNs, folders: foldersIn(folder) }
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

const foldersIn = (folder: string) =>
  fs
    .readdirSync(folder, { withFileTypes: true })
    .flatMap((entry) => (entry.isDirectory() ? path.join(folder, entry.name) : []))
    .sort()

function hashOf(file: string): string {
  try {
    return createHash('sha256').update(fs.readFileSync(file)).digest('hex')
  } catch {
    return '' // What can't be read can't be run either.
  }
}
