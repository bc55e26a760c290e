import fs from 'node:fs'
import path from 'node:path'
import type { FolderProgram } from '@marnu/maker-shared/interactions'
import { isRecord, type JsonRecord } from '@marnu/maker-shared/records'
import { parse as parseJsonc } from 'jsonc-parser'
import { errorCode } from '../../foundation/errorCode'
import { readBeginning } from './readRegularFile'

// Others may have filled the folders that are read here: with links that lead back, pipes, and files of any size and number.
// It happens on the host's own loop and before each message, so that there is a limit to what one look may cost.

const MAX_ENTRIES = 5000
const MAX_FILE_BYTES = 1024 * 1024
const MAX_BYTES = 8 * 1024 * 1024

/** How many entries of folders may still be looked at. */
export interface Patience {
  left: number
}

class TooMuchError extends Error {}

export type WalkedPlace = {
  readonly place: string
  readonly stats: fs.BigIntStats
} & (
  | { readonly kind: 'file' }
  /** Of one that was walked through before, nothing more follows. */
  | { readonly kind: 'folder'; readonly real: string }
)

/**
 * A place with all that lies in it, in a lasting order, wherever links lead. Each real folder is walked through once. It throws
 * when that is too much, or when nobody can tell what is there.
 */
export function* walk(
  start: string,
  patience: Patience,
  enters: (name: string) => boolean = () => true,
): Generator<WalkedPlace> {
  const seen = new Set<string>()
  const waiting = [start]
  for (let place = waiting.pop(); place !== undefined; place = waiting.pop()) {
    const stats = statsOf(place)
    if (stats?.isFile()) yield { kind: 'file', place, stats }
    if (!stats?.isDirectory()) continue
    const real = fs.realpathSync.native(place)
    yield { kind: 'folder', place, real, stats }
    if (seen.has(real)) continue
    seen.add(real)
    for (const name of namesIn(place, patience).reverse()) if (enters(name)) waiting.push(path.join(place, name))
  }
}

/** What leads nowhere or is closed to the user, no agent of theirs can read either. */
const NOT_THERE = ['ENOENT', 'ENOTDIR', 'ELOOP', 'EACCES', 'EPERM', 'ENAMETOOLONG']

/** Nothing for what no agent can reach either, such as a link to itself. */
export function statsOf(place: string): fs.BigIntStats | undefined {
  try {
    return fs.statSync(place, { bigint: true })
  } catch (error) {
    if (NOT_THERE.includes(errorCode(error) ?? '')) return undefined
    throw error
  }
}

function namesIn(folder: string, patience: Patience): string[] {
  try {
    return entriesIn(folder, patience)
      .map(({ name }) => name)
      .sort()
  } catch (error) {
    if (NOT_THERE.includes(errorCode(error) ?? '')) return []
    throw error
  }
}

/** What lies in a folder. It throws when that is too much. */
export function entriesIn(folder: string, patience: Patience): readonly fs.Dirent[] {
  const entries: fs.Dirent[] = []
  const open = fs.opendirSync(folder)
  try {
    for (let entry = open.readSync(); entry; entry = open.readSync()) {
      if (patience.left-- <= 0) throw new TooMuchError(`there is too much in ${folder}`)
      entries.push(entry)
    }
  } finally {
    open.closeSync()
  }
  return entries
}

interface FilesWanted {
  /** By the name of the file; missing: all. */
  readonly takes?: (name: string) => boolean
  /** By the name of a folder or a file; missing: all. */
  readonly enters?: (name: string) => boolean
}

/** One look at what a folder brings along. It notes what it could not look at whole: nobody may take that for harmless. */
export class FolderReader {
  readonly #patience: Patience = { left: MAX_ENTRIES }
  readonly #texts = new Map<string, string | undefined>()
  readonly #unread = new Set<string>()
  #bytesLeft = MAX_BYTES

  /** The places of which more is there than was read. */
  get unread(): readonly string[] {
    return [...this.#unread]
  }

  noteUnread(place: string): void {
    this.#unread.add(place)
  }

  /** The names in a folder, without what lies deeper. */
  names(folder: string): readonly string[] {
    try {
      return statsOf(folder)?.isDirectory() ? namesIn(folder, this.#patience) : []
    } catch {
      this.#unread.add(folder)
      return []
    }
  }

  /** The place itself when it is a file, or those below it. */
  files(place: string, { takes = () => true, enters }: FilesWanted = {}): readonly string[] {
    const files: string[] = []
    try {
      for (const found of walk(place, this.#patience, enters)) {
        if (found.kind === 'file' && takes(path.basename(found.place))) files.push(found.place)
      }
    } catch {
      this.#unread.add(place)
    }
    return files
  }

  /** Nothing for what isn't there or is no file. */
  text(file: string): string | undefined {
    if (!this.#texts.has(file)) this.#texts.set(file, this.#read(file))
    return this.#texts.get(file)
  }

  /** Of a broken file, whatever can be read of it counts. */
  settings(file: string): JsonRecord | undefined {
    const text = this.text(file)
    const content: unknown = text && parseJsonc(text, [], { allowTrailingComma: true, allowEmptyContent: true })
    return isRecord(content) ? content : undefined
  }

  #read(file: string): string | undefined {
    const maxBytes = Math.min(MAX_FILE_BYTES, this.#bytesLeft)
    try {
      const { text, size } = readBeginning(file, maxBytes)
      this.#bytesLeft -= Math.min(size, maxBytes)
      if (size > maxBytes) this.#unread.add(file)
      return text
    } catch {
      return undefined // Most of these files are missing nearly everywhere.
    }
  }
}

/** So that the user is told of what nobody has seen. */
export const unreadPrograms = (reader: FolderReader, nameOf: (place: string) => string): readonly FolderProgram[] =>
  reader.unread.map((place) => ({ kind: 'unread', name: nameOf(place), command: nameOf(place), source: nameOf(place) }))
