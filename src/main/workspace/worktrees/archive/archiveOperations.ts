import { createCipheriv, createDecipheriv, createHash } from 'node:crypto'
import { createReadStream, createWriteStream } from 'node:fs'
import fs from 'node:fs/promises'
import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { createGunzip, createGzip } from 'node:zlib'
import { errorCode } from '../../../foundation/errorCode'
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
  | (ArchiveFile & {
      readonly operation: 'create'
      readonly root: string
      /** Folders that any tool can make again. */
      readonly leftOut: readonly string[]
      /** Files that git has as they are. */
      readonly inGit: readonly string[]
    })
  | (ArchiveFile & { readonly operation: 'extract'; readonly tag: Uint8Array; readonly target: string })

export interface ArchiveResult {
  /** Of the whole tree, with what is not in the archive. */
  readonly stamp: string
  readonly tag: Uint8Array
}

export async function runArchiveOperation(request: ArchiveRequest): Promise<ArchiveResult> {
  switch (request.operation) {
    case 'stamp':
      return { stamp: stampOf(await listTree(request.root, new Set(request.leftOut))), tag: new Uint8Array() }
    case 'create':
      return create(request)
    case 'extract':
      await extract(request)
      return { stamp: '', tag: request.tag }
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
async function extract({ target: root, tag, ...archive }: Extract<ArchiveRequest, { operation: 'extract' }>) {
  // Only the end of the stream tells whether it is genuine, and nothing else may name a file.
  for await (const _ of readTar(open(archive, tag)));
  const directories: { readonly path: Buffer; readonly mode: number }[] = []
  const writes = new ParallelWrites()
  for await (const { name, kind, mode, mtimeSeconds, size, target, content } of readTar(open(archive, tag))) {
    const path = inFolder(root, name)
    if (kind === 'directory') {
      await fs.mkdir(path, { recursive: true })
      directories.push({ path, mode })
      continue
    }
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
