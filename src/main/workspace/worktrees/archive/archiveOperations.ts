import { createCipheriv, createDecipheriv, createHash } from 'node:crypto'
import { createReadStream, createWriteStream } from 'node:fs'
import fs from 'node:fs/promises'
import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { createGunzip, createGzip } from 'node:zlib'
import { errorCode } from '../../../foundation/errorCode'
import { detectSensitivePath } from '../../../foundation/sensitivePaths'
import { inFolder, listTree, stampOf, type TreeEntry, toBytes } from './archivedTree'
import { padding, readTar, TAR_END, tarHeader } from './tar'

const CIPHER = 'aes-256-gcm'
const SMALL_FILE_BYTES = 1024 * 1024
const MAX_PARALLEL_WRITES = 32
const READ_AHEAD = 64

interface ArchiveFile {
  readonly file: string
  readonly key: Uint8Array
  readonly iv: Uint8Array
}

/** What the thread for archives can do. The names in the lists are bytes, one character each. */
export type ArchiveRequest =
  | { readonly operation: 'stamp'; readonly root: string; readonly leftOut: readonly string[] }
  | ({ readonly operation: 'measure' } & PackedFiles)
  | (ArchiveFile & PackedFiles & { readonly operation: 'create' })
  | (ArchiveFile & {
      readonly operation: 'extract'
      readonly tag: Uint8Array
      readonly target: string
      /** It comes from another computer: links that lead out of the folder are left out. */
      readonly isForeign?: boolean
    })

interface PackedFiles {
  readonly root: string
  /** Folders that any tool can make again, and what else is to stay where it is. */
  readonly leftOut: readonly string[]
  /** Files that git has as they are. */
  readonly inGit: readonly string[]
}

export interface ArchiveResult {
  /** Of the whole tree, with what is not in the archive. */
  readonly stamp: string
  readonly tag: Uint8Array
  /** Of what would be packed. */
  readonly measured?: MeasuredFiles
}

export interface MeasuredFiles {
  readonly count: number
  readonly bytes: number
  /** Those whose names say that they may hold keys or passwords. */
  readonly sensitive: readonly { readonly name: string; readonly bytes: number }[]
}

export async function runArchiveOperation(request: ArchiveRequest): Promise<ArchiveResult> {
  switch (request.operation) {
    case 'stamp':
      return { stamp: stampOf(await listTree(request.root, new Set(request.leftOut))), tag: new Uint8Array() }
    case 'measure':
      return { stamp: '', tag: new Uint8Array(), measured: await measure(request) }
    case 'create':
      return create(request)
    case 'extract':
      await extract(request)
      return { stamp: '', tag: request.tag }
  }
}

async function measure({ root, leftOut, inGit }: PackedFiles): Promise<MeasuredFiles> {
  const known = new Set(inGit)
  const entries = await listTree(root, new Set(leftOut))
  const files = entries
    .filter(({ name, kind }) => kind === 'file' && !known.has(name))
    .map(({ name, stats }) => ({ name, bytes: stats.size }))
  return {
    count: files.length,
    bytes: files.reduce((sum, file) => sum + file.bytes, 0),
    sensitive: files.filter(({ name }) => detectSensitivePath(toBytes(name).toString())),
  }
}

async function create(request: Extract<ArchiveRequest, { operation: 'create' }>): Promise<ArchiveResult> {
  const { root, file, key, iv } = request
  const leftOut = new Set(request.leftOut)
  const inGit = new Set(request.inGit)
  const entries = await listTree(root, leftOut)
  const stamp = stampOf(entries)
  const written = new Map<string, string>()
  const cipher = createCipheriv(CIPHER, key, iv)
  try {
    const kept = entries.filter(({ name }) => !inGit.has(name))
    await pipeline(
      Readable.from(pack(root, kept, written)),
      createGzip({ level: 3 }),
      cipher,
      createWriteStream(file, { flags: 'wx', mode: 0o600 }),
    )
    const handle = await fs.open(file, 'r+')
    await handle.sync().finally(() => handle.close())
    const tag = cipher.getAuthTag()
    for await (const { name, content } of readTar(open({ file, key, iv }, tag))) {
      if (written.get(name) !== (await hashOf(content))) throw new Error('the archive cannot be read back')
      written.delete(name)
    }
    if (written.size) throw new Error('the archive cannot be read back')
    if (stampOf(await listTree(root, leftOut)) !== stamp) throw new Error('worktree changed during archive')
    return { stamp, tag }
  } catch (error) {
    await fs.rm(file, { force: true })
    throw error
  }
}

async function* pack(root: string, entries: readonly TreeEntry[], written: Map<string, string>) {
  for (let start = 0; start < entries.length; start += READ_AHEAD) {
    const next = entries.slice(start, start + READ_AHEAD)
    const contents = await Promise.all(next.map((entry) => readAhead(root, entry)))
    for (const [index, { name, kind, stats, target = '' }] of next.entries()) {
      const size = kind === 'file' ? stats.size : 0
      yield* tarHeader({ name, kind, mode: stats.mode, mtimeSeconds: stats.mtimeMs / 1000, size, target })
      const hash = createHash('sha256')
      let left = size
      for await (const part of contents[index] ?? []) {
        left -= part.length
        if (left < 0) break
        hash.update(part)
        yield part
      }
      if (left !== 0) throw new Error('worktree changed during archive')
      yield padding(size)
      written.set(name, hash.digest('hex'))
    }
  }
  yield TAR_END
}

/** The content of a small file at once, that of a large one while it is packed. */
async function readAhead(root: string, { name, kind, stats }: TreeEntry): Promise<Parts> {
  if (kind !== 'file' || !stats.size) return []
  if (stats.size > SMALL_FILE_BYTES) return readLarge(inFolder(root, name))
  return [await fs.readFile(inFolder(root, name))]
}

/** Opens the file only when its turn has come. */
async function* readLarge(path: Buffer): AsyncGenerator<Buffer> {
  yield* createReadStream(path) as AsyncIterable<Buffer>
}

/** Writes the files over what the folder holds already. */
async function extract({
  target: root,
  tag,
  isForeign,
  ...archive
}: Extract<ArchiveRequest, { operation: 'extract' }>) {
  // Only the end of the stream tells whether it is genuine, and nothing else may name a file.
  for await (const _ of readTar(open(archive, tag)));
  const directories: { readonly path: Buffer; readonly mode: number }[] = []
  const places = new ArchivedPlaces()
  const writes = new ParallelWrites()
  for await (const { name, kind, mode, mtimeSeconds, size, target, content } of readTar(open(archive, tag))) {
    places.check(name, kind)
    const path = inFolder(root, name)
    if (kind === 'directory') {
      // Through a link it would lead to another place.
      if ((await fs.lstat(path).catch(() => null))?.isSymbolicLink()) await fs.rm(path)
      await fs.mkdir(path, { recursive: true })
      directories.push({ path, mode })
      continue
    }
    if (kind === 'link' && isForeign && !staysInside(name, target)) continue
    if (kind === 'link') {
      await fs.rm(path, { force: true })
      await fs.symlink(toBytes(target), path)
      continue
    }
    const isSmall = size <= SMALL_FILE_BYTES
    const writing = writeFile(path, isSmall ? await collect(content) : content, mode, mtimeSeconds)
    if (isSmall) await writes.add(writing)
    else await writing
  }
  await writes.finish()
  // Last and from below: some of them allow no new files.
  for (const { path, mode } of directories.reverse()) await fs.chmod(path, mode)
}

/** Archives come from other computers, too. Nothing in one is written outside of its folder, or into git's own entry. */
class ArchivedPlaces {
  readonly #directories = new Set([''])

  check(name: string, kind: TreeEntry['kind']): void {
    const segments = name.split('/')
    const isPlain = segments.every(
      (segment) => !/^\.{0,2}$/.test(segment) && !segment.includes('\0') && !leads(segment),
    )
    const parent = segments.slice(0, -1).join('/')
    if (!isPlain || /^\.git[ .]*$/i.test(segments[0] ?? '') || !this.#directories.has(parent)) {
      throw new Error('the archive names a place outside of its folder')
    }
    if (kind === 'directory') this.#directories.add(name)
    else if (this.#directories.has(name)) throw new Error('the archive names a place twice')
  }
}

/** Only at its start a link may lead upwards: further on another link could stand before that. */
function staysInside(name: string, target: string): boolean {
  const segments = target.split('/')
  const down = segments.findIndex((segment) => segment !== '..')
  const ups = down < 0 ? segments.length : down
  return (
    !target.startsWith('/') && ups < name.split('/').length && !segments.slice(ups).includes('..') && !leads(target)
  )
}

/** Characters that lead elsewhere on Windows alone. */
const leads = (segment: string) => process.platform === 'win32' && /[\\:]/.test(segment)

type Parts = Iterable<Buffer> | AsyncIterable<Buffer>

async function writeFile(path: Buffer, parts: Parts, mode: number, mtimeSeconds: number): Promise<void> {
  const create = () => fs.open(path, 'wx', 0o600)
  const file = await create().catch(async (error) => {
    if (errorCode(error) !== 'EEXIST') throw error
    await fs.rm(path)
    return create()
  })
  try {
    for await (const part of parts) await file.writeFile(part)
    await file.chmod(mode)
    await file.utimes(mtimeSeconds, mtimeSeconds)
  } finally {
    await file.close()
  }
}

/** Most of a project are small files, and each of them waits for the disk several times. */
class ParallelWrites {
  readonly #running = new Set<Promise<void>>()
  #failure: { readonly error: unknown } | undefined

  async add(write: Promise<void>): Promise<void> {
    const settled = write
      .catch((error: unknown) => {
        this.#failure ??= { error }
      })
      .then(() => void this.#running.delete(settled))
    this.#running.add(settled)
    if (this.#running.size >= MAX_PARALLEL_WRITES) await Promise.race(this.#running)
    this.#check()
  }

  async finish(): Promise<void> {
    await Promise.all(this.#running)
    this.#check()
  }

  #check(): void {
    if (this.#failure) throw this.#failure.error
  }
}

async function collect(content: AsyncIterable<Buffer>): Promise<readonly Buffer[]> {
  const parts: Buffer[] = []
  for await (const part of content) parts.push(part)
  return parts
}

function open({ file, key, iv }: ArchiveFile, tag: Uint8Array): AsyncIterable<Buffer> {
  const decipher = createDecipheriv(CIPHER, key, iv)
  decipher.setAuthTag(tag)
  const plain = createGunzip()
  // A failure of any of them reaches the reader through the last one.
  pipeline(createReadStream(file), decipher, plain).catch(() => undefined)
  return plain
}

async function hashOf(content: AsyncIterable<Buffer>): Promise<string> {
  const hash = createHash('sha256')
  for await (const part of content) hash.update(part)
  return hash.digest('hex')
}
