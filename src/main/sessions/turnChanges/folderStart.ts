import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { findRepository, isWithin, realPath } from '@marnu/host-files/places'
import { isMadeByPrograms } from './commandPaths'
import type { TextFile } from './filePatch'
import { MAX_CAPTURE_FILE_BYTES, MAX_START_BYTES, MAX_START_FILES } from './limits'

/** Files that are read at the same time. The message is on its way meanwhile, and needs the host, too. */
const AT_ONCE = 4

interface FolderStartOptions {
  readonly folder: string
  /** What was changed later may be the agent's work. */
  readonly startedAt: number
  /** By the absolute path. */
  readonly isSensitive: (file: string) => boolean
}

/**
 * What the files of a folder held when a turn began, for agents that tell of their commands too late. It is read while
 * the model thinks, until its first tool runs. A folder with too many files is known in part.
 */
export class FolderStart {
  readonly #options: FolderStartOptions
  readonly #names = new Map<string, ReadonlySet<string>>()
  readonly #texts = new Map<string, TextFile>()
  #bytes = 0
  #isOver = false

  constructor(options: FolderStartOptions) {
    this.#options = options
    const folder = realPath(options.folder)
    // Around the home folder lies everything that somebody has. Elsewhere savepoints tell more, without reading it all.
    if (!isWithin(folder, realPath(os.homedir())) && !hasSavepoints(folder)) void this.#read()
  }

  /** What is read from now on may be the work of the turn, or of whoever comes after it. */
  stop(): void {
    this.#isOver = true
  }

  /** Nothing when nobody can tell. */
  find(file: string): TextFile | undefined {
    const known = this.#texts.get(file)
    if (known) return known
    for (let at = file; path.dirname(at) !== at; at = path.dirname(at)) {
      const names = this.#names.get(path.dirname(at))
      if (names) return names.has(comparable(path.basename(at))) ? undefined : { exists: false, text: '', mode: null }
    }
    return undefined
  }

  async #read(): Promise<void> {
    const folders = [path.resolve(this.#options.folder)]
    let left = MAX_START_FILES
    for (const folder of folders) {
      if (--left < 0) return
      const entries = await fs.promises.readdir(folder, { withFileTypes: true }).catch(() => undefined)
      if (this.#isOver) return
      if (!entries) continue
      this.#names.set(folder, new Set(entries.map(({ name }) => comparable(name))))
      const wanted = entries.filter(({ name }) => !isMadeByPrograms(name))
      for (const entry of wanted) if (entry.isDirectory()) folders.push(path.join(folder, entry.name))
      const files = wanted.filter((entry) => entry.isFile()).map(({ name }) => path.join(folder, name))
      for (let from = 0; from < files.length; from += AT_ONCE) {
        const next = files.slice(from, from + AT_ONCE)
        left -= next.length
        if (left < 0) return
        await Promise.all(next.map((file) => this.#readFile(file)))
        if (this.#isOver) return
      }
    }
  }

  async #readFile(file: string): Promise<void> {
    const { startedAt, isSensitive } = this.#options
    if (isSensitive(file)) return
    try {
      const { size, mode } = await fs.promises.stat(file)
      if (size > MAX_CAPTURE_FILE_BYTES || this.#bytes + size > MAX_START_BYTES) return
      this.#bytes += size
      // Some that a system makes up look empty, and never end.
      const text = size ? decoder.decode(await fs.promises.readFile(file)) : ''
      const { mtimeMs, ctimeMs } = await fs.promises.stat(file)
      if (!this.#isOver && Math.max(mtimeMs, ctimeMs) < startedAt) this.#texts.set(file, { exists: true, text, mode })
    } catch {
      // It is no text, or has just gone.
    }
  }
}

const decoder = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true })

/** Many file systems take "Readme" and "README" for one file. Taking back the turn would delete one that seems new. */
const comparable = (name: string) => name.normalize('NFC').toLowerCase()

/** Linked worktrees have none, nor has a repository that the user keeps around the home folder. */
function hasSavepoints(folder: string): boolean {
  const repository = findRepository(folder)
  if (repository === undefined || isWithin(repository, os.homedir())) return false
  return fs.existsSync(path.join(repository, '.git/HEAD'))
}
