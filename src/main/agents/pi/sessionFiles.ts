import { randomUUID } from 'node:crypto'
import fs from 'node:fs'
import { open, readdir, rename, rm, stat } from 'node:fs/promises'
import path from 'node:path'
import { type JsonRecord, parseJsonRecord } from '@marnu/maker-shared/records'
import type { PackedConversation } from '../../engine/types'
import { errorCode } from '../../foundation/errorCode'
import { readLines } from '../../foundation/readLines'
import { copyRecordFile, filesIn } from '../shared/packedRecord'
import { findBranch } from './recordLines'

/** A new record has its session by then, and who has gone back to an earlier one has taken it. */
const LEFT_MS = 7 * 24 * 60 * 60_000

/** pi's own records of its conversations: JSON lines, the first of which says where the conversation takes place. */
export class PiSessionFiles {
  constructor(readonly folder: string) {}

  async find(sessionId: string): Promise<string | undefined> {
    const name = (await this.#list()).find((file) => file.endsWith(`_${sessionId}.jsonl`))
    return name && path.join(this.folder, name)
  }

  #list(): Promise<readonly string[]> {
    return readdir(this.folder).catch((error) => {
      if (errorCode(error) === 'ENOENT') return []
      throw error
    })
  }

  /** pi goes on where the record says, so that has to follow a conversation that has moved. */
  async moveTo(file: string, workingDir: string): Promise<void> {
    const { header, end } = await readHeader(file)
    if (!header || header.cwd === workingDir) return
    await writeRecord(file, { ...header, cwd: workingDir }, file, [{ from: end }])
  }

  /** A copy that ends with the given entry, or a whole one. */
  async copy(sessionId: string, { lastEntryId, workingDir }: CopyRequest): Promise<string> {
    const file = await this.find(sessionId)
    if (!file) throw new Error(`pi has no record of the conversation ${sessionId}`)
    const { header, end } = await readHeader(file)
    const kept = lastEntryId ? await findBranch(file, lastEntryId) : [{ from: end }]
    const id = randomUUID()
    const timestamp = new Date().toISOString()
    const target = path.join(this.folder, `${timestamp.replace(/[:.]/g, '-')}_${id}.jsonl`)
    await writeRecord(target, { ...header, id, timestamp, cwd: workingDir, parentSession: file }, file, kept)
    return id
  }

  async pack(sessionId: string, folder: string): Promise<boolean> {
    const file = await this.find(sessionId)
    return file !== undefined && copyRecordFile(file, path.join(folder, path.basename(file)))
  }

  /** Where the conversation takes place, the record learns with its next use. */
  async unpack({ folder, packedId, sdkSessionId }: PackedConversation): Promise<boolean> {
    const [name] = await filesIn(folder, /^[\w-]+\.jsonl$/)
    const target = `${new Date().toISOString().replace(/[:.]/g, '-')}_${sdkSessionId}.jsonl`
    const names = new Map([[packedId, sdkSessionId]])
    return name !== undefined && copyRecordFile(path.join(folder, name), path.join(this.folder, target), { names })
  }

  /** Unless somebody has written to it since this time. */
  async remove(sessionId: string, since = Number.POSITIVE_INFINITY): Promise<void> {
    const file = await this.find(sessionId)
    if (file && Math.floor((await stat(file)).mtimeMs) <= since) await rm(file, { force: true })
  }

  /** Removes the records that no session goes on with any more. */
  async removeLeft(used: ReadonlySet<string>, now: number): Promise<void> {
    for (const name of await this.#list()) {
      const [, id] = /_([^_]+)\.jsonl$/.exec(name) ?? []
      if (id && !used.has(id)) await this.remove(id, now - LEFT_MS)
    }
  }
}

interface CopyRequest {
  readonly lastEntryId?: string | undefined
  readonly workingDir: string
}

/** Tells whether another record has taken the place of this one. What pi adds to it is no replacement. */
export function watchReplacement(record: string | undefined): () => boolean {
  const identify = () => record && fs.statSync(record, { bigint: true, throwIfNoEntry: false })?.ino
  const before = identify()
  return () => ![undefined, before].includes(identify())
}

async function readHeader(file: string): Promise<{ readonly header?: JsonRecord | undefined; readonly end: number }> {
  for await (const { bytes, to } of readLines(file)) return { header: parseJsonRecord(bytes.toString('utf8')), end: to }
  return { end: 0 }
}

/** Writes parts of a record under another first line. It takes its name, or the place of the old one, as a whole. */
async function writeRecord(
  target: string,
  header: JsonRecord,
  source: string,
  parts: readonly { readonly from: number; readonly to?: number }[],
): Promise<void> {
  const temporary = `${target}.${randomUUID()}.tmp`
  try {
    const file = await open(temporary, 'wx', 0o600)
    try {
      await file.appendFile(`${JSON.stringify(header)}\n`)
      for (const { from, to = Number.POSITIVE_INFINITY } of parts) {
        const part = fs.createReadStream(source, { start: from, end: to - 1, highWaterMark: BLOCK_BYTES })
        for await (const block of part) await file.appendFile(block)
      }
      await file.sync()
    } finally {
      await file.close()
    }
    await rename(temporary, target)
  } catch (error) {
    await rm(temporary, { force: true })
    throw error
  }
}

const BLOCK_BYTES = 1024 * 1024
