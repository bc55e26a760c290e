/*
 * Keeps each memory note as a file in one folder, and after changes to the notes writes an index
 * file listing them. Methods that change notes run through one work queue: they check names and
 * versions against the disk first, then write or trash files, then rebuild the index from a fresh
 * read. Their results carry the full text from before and after, which is what takeBack needs to
 * undo a change. Reading and searching go straight to the disk, outside the queue, and pass over
 * files that cannot be parsed.
 */
import { existsSync } from 'node:fs'
import fs from 'node:fs/promises'
import path from 'node:path'
import { readBoundedFileFollowLinks } from '@marnu/host-files/boundedReads'
import { replaceFileDurably } from '@marnu/host-files/durableFiles'
import { MEMORY_TYPES, type MemoryNoteText, type MemoryType } from '@marnu/maker-shared/channels'
import { foldCase, visibleSnippet } from '@marnu/maker-shared/textMatches'
import { createWorkQueue, type WorkQueue } from '@marnu/maker-shared/workQueue'
import { errorCode, errorText } from '../foundation/errorCode'
import { MAX_MERGED, MAX_SHARDS, MEMORY_LIMITS } from './limits'
import { MemoryError } from './memoryError'
import {
  assertSafeFilename,
  formatShard,
  INDEX_FILENAME,
  META_FILENAME,
  parseFilename,
  parseRawShard,
  type Shard,
  type ShardFrontmatter,
  type ShardOptions,
  shardFilename,
  validateNoTypePrefix,
  validateOpts,
  versionOf,
} from './shards'

interface MemoryRecord {
  readonly filename: string
  readonly slug: string
  readonly frontmatter: ShardFrontmatter
  /**
   * UTF-8 bytes of the whole file, frontmatter included, not only of the body.
   */
  readonly sizeBytes: number
}

interface StoredShard extends Shard {
  /**
   * Derived from the file's whole text, so an edit by hand changes it too. Callers hand it back to
   * write or update to prove what they have read.
   */
  readonly version: string
}

/** What became of one file. Null: there is, or was, none. */
export interface FileChange {
  readonly filename: string
  /**
   * Null before and text after means a new file, text in both a replaced one, and null after one
   * that went into the trash.
   */
  readonly before: string | null
  readonly after: string | null
}

/**
 * Tells that a soft limit was passed; the write has succeeded all the same. Passing the hard limit
 * for a note is an error instead, thrown before anything is written.
 */
type MemoryWarning =
  | {
      readonly kind: 'shard-size-exceeded'
      readonly sizeBytes: number
      readonly softLimitBytes: number
      readonly hardLimitBytes: number
    }
  | { readonly kind: 'index-size-exceeded'; readonly sizeBytes: number; readonly softLimitBytes: number }

export interface Written {
  readonly filename: string
  readonly version: string
  /**
   * Everything the operation did to notes, in the order it was done. The index is not among them,
   * as it can be made again from the notes.
   */
  readonly changes: readonly FileChange[]
  readonly warning?: MemoryWarning
}

interface MemoryHit {
  readonly filename: string
  readonly type: MemoryType
  readonly title: string
  readonly snippet: string
  readonly score: number
}

interface MemoryStorageOptions {
  readonly folder: string
  /**
   * Written into the folder's meta file as absPath when that file is first made.
   */
  readonly scopeKey: string
  /** Throws when nothing may be written any more. */
  readonly beforeFileWrite?: () => void
  /**
   * Receives the full path of the note. When it rejects, the removal counts as failed and becomes
   * an io-error.
   */
  readonly trashItem: (path: string) => Promise<void>
  /** Changes of one memory follow each other, whoever makes them. */
  readonly inOrder?: WorkQueue
}

const SNIPPET_CHARS = 160

/** The notes of one memory, each a file. Users may change the files by hand, so nothing of them is kept. */
export class MemoryStorage {
  readonly #options: MemoryStorageOptions
  readonly #inOrder: WorkQueue

  constructor(options: MemoryStorageOptions) {
    this.#options = options
    // A queue of its own orders only the changes made through this instance. Several instances for
    // the same folder need to be given the same queue.
    this.#inOrder = options.inOrder ?? createWorkQueue()
  }

  async list(): Promise<readonly MemoryRecord[]> {
    // Takes the body out of each record and returns the rest, so listing costs as much reading as
    // readAll.
    return (await this.readAll()).map(({ body: _, ...record }) => record)
  }

  /** In the order of types and names. A file that is no note is passed over. */
  async readAll(): Promise<readonly (MemoryRecord & { readonly body: string })[]> {
    // The names come sorted, so the cut at MAX_SHARDS takes the same files each time while the
    // folder stays as it is.
    const names = (await this.#names()).slice(0, MAX_SHARDS)
    const records = await Promise.all(
      names.map(async (filename) => {
        const { slug = '' } = parseFilename(filename) ?? {}
        try {
          const text = await this.#readText(filename)
          // The file can vanish between listing the folder and reading it. An empty array drops
          // out when the results are flattened below.
          if (text === null) return []
          return [{ filename, slug, ...parseRawShard(text, filename), sizeBytes: Buffer.byteLength(text) }]
        } catch {
          return [] // somebody writes it just now, or has broken it
        }
      }),
    )
    return records
      .flat()
      .sort((a, b) => a.frontmatter.type.localeCompare(b.frontmatter.type) || a.slug.localeCompare(b.slug))
  }

  async read(filename: string): Promise<StoredShard> {
    assertSafeFilename(filename)
    const text = await this.#readText(filename)
    if (text === null) throw new MemoryError('not-found', `${filename} 不存在`)
    // Unlike readAll, a note that cannot be parsed makes this call fail, since the caller asked
    // for this very file.
    return { ...parseRawShard(text, filename), version: versionOf(text) }
  }

  /** Without a version it makes a new note. With one it replaces what was read as that. */
  write(options: ShardOptions, expectedVersion?: string): Promise<Written> {
    // Reading, checking and writing happen as one queued step, so no other change in the same
    // queue can come between the version check and the write.
    return this.#inOrder(async () => {
      const type = validateOpts(options)
      validateNoTypePrefix(type, options.name)
      const filename = shardFilename(type, options.name)
      const before = await this.#readText(filename)
      if (expectedVersion === undefined) {
        if (before !== null) throw new MemoryError('already-exists', `${filename} 已存在`)
        // Only a new note needs room; replacing one leaves the number of files as it was.
        await this.#requireRoom()
      } else this.#requireVersion(filename, before, expectedVersion)
      return this.#finish(filename, [await this.#put(filename, before, formatNow(options, type))])
    })
  }

  /** The same for one that is there, whatever it is called. */
  update(filename: string, text: MemoryNoteText, expectedVersion: string): Promise<Written> {
    const { type = '', slug: name = '' } = parseFilename(filename) ?? {}
    assertSafeFilename(filename)
    // Type and name come from the filename, so the note is written back under the name it has. The
    // queue is entered in write, not here.
    return this.write({ ...text, type, name }, expectedVersion)
  }

  /** Makes one note of several. */
  consolidate(filenames: readonly string[], options: ShardOptions): Promise<Written> {
    return this.#inOrder(async () => {
      const type = validateOpts(options)
      validateNoTypePrefix(type, options.name)
      // A name given twice counts once, both for the limit and for the trash, which could not take
      // the same file a second time.
      const merged = [...new Set(filenames)]
      if (merged.length > MAX_MERGED) throw new MemoryError('too-many-shards', `at most ${MAX_MERGED} at a time`)
      // All sources are read before the first write, so one missing or unreadable source ends the
      // call with nothing changed.
      const sources = await Promise.all(
        merged.map(async (filename) => {
          assertSafeFilename(filename)
          const before = await this.#readText(filename)
          if (before === null) throw new MemoryError('not-found', `${filename} 不存在`)
          return { filename, before }
        }),
      )
      const target = shardFilename(type, options.name)
      const known = await this.#readText(target)
      // An existing note may be overwritten only when it is itself one of the sources, because
      // then its text is part of the merge.
      if (known !== null && !merged.includes(target)) throw new MemoryError('already-exists', `${target} 已存在`)
      // The merged note is written before any source goes. If this write fails, all sources are
      // still in place.
      const changes = [await this.#put(target, known, formatNow(options, type))]
      for (const { filename, before } of sources) {
        // The target may be one of the sources. It already holds the merged text by now and must
        // not be trashed.
        if (filename !== target) changes.push(await this.#remove(filename, before))
      }
      return this.#finish(target, changes)
    })
  }

  /** Puts it into the trash. */
  deleteFile(filename: string): Promise<FileChange> {
    return this.#inOrder(async () => {
      assertSafeFilename(filename)
      const before = await this.#readText(filename)
      if (before === null) throw new MemoryError('not-found', `${filename} 不存在`)
      const change = await this.#remove(filename, before)
      await this.#rebuildIndex()
      return change
    })
  }

  /** Brings back what was there before. False, and nothing is done, when a file is another one by now. */
  takeBack(changes: readonly FileChange[]): Promise<boolean> {
    return this.#inOrder(async () => {
      // The first pass only compares, the second changes. With both in one loop, a mismatch in the
      // third file would leave the first two already taken back.
      for (const { filename, after } of changes) {
        assertSafeFilename(filename)
        if ((await this.#readText(filename)) !== after) return false
      }
      // For a merge of a and b into a new c, c goes to the trash and a and b are written again
      // with their old text. A change with null on both sides needs nothing.
      for (const { filename, before, after } of changes) {
        if (before !== null) await this.#put(filename, after, before)
        else if (after !== null) await this.#remove(filename, after)
      }
      await this.#rebuildIndex()
      return true
    })
  }

  /** Finds the words as they stand, the best first. */
  async search(
    query: string,
    { type, limit = 10 }: { readonly type?: MemoryType | undefined; readonly limit?: number | undefined } = {},
  ): Promise<readonly MemoryHit[]> {
    const phrase = foldCase(query.trim())
    // An empty phrase would match everywhere, so a blank query finds nothing.
    if (!phrase) return []
    const hits = (await this.readAll()).flatMap(({ filename, frontmatter, body }) => {
      const { title, description } = frontmatter
      if (type && frontmatter.type !== type) return []
      // Splitting at the phrase gives one piece more than there are matches: two matches make
      // three pieces. The whole query is one phrase, not separate words.
      const found = [title, description, body].map((text) => foldCase(text).split(phrase).length - 1)
      const [inTitle = 0, inDescription = 0, inBody = 0] = found
      // Title and description count once however often they match, the body up to four times. A
      // match in the title and six in the body give 8 + 0 + 4 = 12; the highest score is 16.
      const score = Math.min(inTitle, 1) * 8 + Math.min(inDescription, 1) * 4 + Math.min(inBody, 4)
      if (!score) return []
      // The snippet comes from the body if it matches at all, even when the title brought most of
      // the score.
      const shown = inBody ? body : inDescription ? description : title
      return [{ filename, type: frontmatter.type, title, snippet: markedSnippet(shown, phrase), score }]
    })
    // Sorting is stable, so notes with equal scores stay in the order of types and names.
    return hits.sort((a, b) => b.score - a.score).slice(0, limit)
  }

  async #finish(filename: string, changes: readonly FileChange[]): Promise<Written> {
    const index = await this.#rebuildIndex()
    // Version and warning are taken from the text just written, without reading the file again.
    const text = changes.find((change) => change.filename === filename)?.after ?? ''
    const warning = computeWarning(text, index)
    return { filename, version: versionOf(text), changes, ...(warning && { warning }) }
  }

  #requireVersion(filename: string, text: string | null, expected: string): void {
    if (text === null) throw new MemoryError('not-found', `${filename} 不存在`)
    // The caller read an older text. Refusing here keeps a change made meanwhile, by hand or by
    // another session, from being overwritten.
    if (versionOf(text) !== expected) {
      throw new MemoryError('version-conflict', `${filename} has changed since it was read`)
    }
  }

  async #requireRoom(): Promise<void> {
    if ((await this.#names()).length < MAX_SHARDS) return
    throw new MemoryError('too-many-shards', `there are ${MAX_SHARDS} notes: merge or delete some first`)
  }

  async #names(): Promise<readonly string[]> {
    try {
      return (await fs.readdir(this.#options.folder)).filter((name) => parseFilename(name)).sort()
    } catch (error) {
      // The folder is made with the first write, so before that a memory simply has no notes.
      if (errorCode(error) === 'ENOENT') return []
      throw new MemoryError('io-error', `readdir failed: ${errorText(error)}`, error)
    }
  }

  async #readText(filename: string): Promise<string | null> {
    const { folder } = this.#options
    try {
      // Reads at most the hard limit and keeps links from leading out of the memory's folder.
      const bytes = await readBoundedFileFollowLinks(path.join(folder, filename), MEMORY_LIMITS.hardShardBytes, {
        containWithin: folder,
      })
      if (bytes) return bytes.toString('utf8')
    } catch (error) {
      // Only a missing file becomes null. Other failures must throw, or write would take an
      // unreadable note for a free name.
      if (errorCode(error) === 'ENOENT') return null
      throw new MemoryError('io-error', `read failed: ${errorText(error)}`, error)
    }
    throw new MemoryError('io-error', `${filename} is no file, or too large`)
  }

  async #put(filename: string, before: string | null, after: string): Promise<FileChange> {
    const { hardShardBytes } = MEMORY_LIMITS
    // Limits are in bytes, not characters: a Chinese character takes three bytes in UTF-8.
    const size = Buffer.byteLength(after)
    if (size > hardShardBytes) throw new MemoryError('shard-too-large', `${size} bytes > ${hardShardBytes}`)
    await this.#writeFile(filename, after)
    return { filename, before, after }
  }

  async #remove(filename: string, before: string): Promise<FileChange> {
    // Stands outside the try, so what it throws reaches the caller as it is and not as an
    // io-error.
    this.#options.beforeFileWrite?.()
    try {
      await this.#options.trashItem(path.join(this.#options.folder, filename))
    } catch (error) {
      throw new MemoryError('io-error', `the trash did not take it: ${errorText(error)}`, error)
    }
    return { filename, before, after: null }
  }

  async #rebuildIndex(): Promise<string> {
    // Reads the notes from the disk again, so files that users added, edited or deleted by hand
    // are taken in with the next change.
    const index = describeIndex(await this.list())
    await this.#writeFile(INDEX_FILENAME, index)
    return index
  }

  async #writeFile(name: string, text: string): Promise<void> {
    const { folder, beforeFileWrite } = this.#options
    beforeFileWrite?.()
    try {
      // Runs before every write, so the folder and its meta file exist before the first note does.
      await this.#init()
      await replaceFileDurably(path.join(folder, name), text)
    } catch (error) {
      throw new MemoryError('io-error', `write failed: ${errorText(error)}`, error)
    }
  }

  /** Without this file nobody knows any more whose notes lie there. */
  async #init(): Promise<void> {
    const { folder, scopeKey } = this.#options
    const place = path.join(folder, META_FILENAME)
    await fs.mkdir(folder, { recursive: true, mode: 0o700 })
    // An existing meta file is left alone, which keeps its createdAt.
    if (existsSync(place)) return
    const now = new Date().toISOString()
    await replaceFileDurably(place, JSON.stringify({ absPath: scopeKey, createdAt: now, lastUsedAt: now }, null, 2))
  }
}

const formatNow = (options: ShardOptions, type: MemoryType) => formatShard(options, type, new Date().toISOString())

function computeWarning(content: string, index: string): MemoryWarning | undefined {
  const { maxShardBytes, hardShardBytes, maxIndexBytes } = MEMORY_LIMITS
  const sizeBytes = Buffer.byteLength(content)
  // At most one warning is given, and the note's own size comes first. Exactly the soft limit is
  // still fine.
  if (sizeBytes > maxShardBytes) {
    return { kind: 'shard-size-exceeded', sizeBytes, softLimitBytes: maxShardBytes, hardLimitBytes: hardShardBytes }
  }
  const indexBytes = Buffer.byteLength(index)
  if (indexBytes <= maxIndexBytes) return undefined
  return { kind: 'index-size-exceeded', sizeBytes: indexBytes, softLimitBytes: maxIndexBytes }
}

function describeIndex(records: readonly MemoryRecord[]): string {
  const groups = MEMORY_TYPES.flatMap((type) => {
    const own = records.filter(({ frontmatter }) => frontmatter.type === type)
    const lines = own.map(({ filename, frontmatter }) => {
      return `- [${filename}] ${frontmatter.title} — ${frontmatter.description}`
    })
    // A type without notes gets no heading. The empty string makes a blank line between groups and
    // ends the file with a line break.
    return lines.length ? [`## ${type}`, ...lines, ''] : []
  })
  const shown = groups.length ? groups : ['_(empty — no memories saved yet for this workdir)_', '']
  return ['# Memory Index', '', ...shown].join('\n')
}

function markedSnippet(text: string, phrase: string): string {
  const start = foldCase(text).indexOf(phrase)
  const snippet = visibleSnippet(text, { start, end: start + phrase.length }, SNIPPET_CHARS)
  // The phrase is looked up again because its position in the snippet differs from that in the
  // text. If the snippet does not hold it, it is returned unmarked.
  const at = foldCase(snippet).indexOf(phrase)
  if (at < 0) return snippet
  const end = at + phrase.length
  return `${snippet.slice(0, at)}<mark>${snippet.slice(at, end)}</mark>${snippet.slice(end)}`
}
