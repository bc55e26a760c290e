import { randomUUID } from 'node:crypto'
import { mkdir, open, readdir, rename, rm } from 'node:fs/promises'
import path from 'node:path'
import { errorCode } from '../../foundation/errorCode'
import { readLines } from '../../foundation/readLines'

// What an agent has kept of a conversation goes on elsewhere as it is, but for its ids: two computers, or two owners on one,
// would otherwise write into the same record.

export interface RecordCopying {
  /** Ids and places that change, with what they become. */
  readonly names?: ReadonlyMap<string, string>
  /** What becomes of a line; null leaves it out. */
  readonly change?: (line: Buffer) => Buffer | null
}

/**
 * Copies a record line by line; a last one that is still being written is none. The copy appears as a whole, in the place of
 * nothing. False when no line is left of it, and then there is no copy.
 */
export async function copyRecordFile(source: string, target: string, how: RecordCopying = {}): Promise<boolean> {
  const { names = new Map(), change = (line) => line } = how
  await mkdir(path.dirname(target), { recursive: true, mode: 0o700 })
  const temporary = path.join(path.dirname(target), `.${path.basename(target)}.${randomUUID()}.tmp`)
  const file = await open(temporary, 'wx', 0o600)
  try {
    let isEmpty = true
    for await (const { bytes, from, to } of readLines(source)) {
      const isWhole = to - from > bytes.length
      const line = isWhole && bytes.length ? change(bytes) : null
      if (!line) continue
      await file.appendFile(Buffer.concat([renameIn(line, names), NEWLINE]))
      isEmpty = false
    }
    await file.sync()
    await file.close()
    if (isEmpty) return false
    await rename(temporary, target)
    return true
  } finally {
    await file.close().catch(() => {})
    await rm(temporary, { force: true })
  }
}

const NEWLINE = Buffer.from('\n')

function renameIn(line: Buffer, names: ReadonlyMap<string, string>): Buffer {
  const known = [...names].filter(([name]) => line.includes(name))
  if (!known.length) return line
  // One character for each byte, so that whatever else stands there stays as it is.
  const text = known.reduce(
    (changed, [name, next]) => changed.replaceAll(asBytes(name), () => asBytes(next)),
    line.toString('latin1'),
  )
  return Buffer.from(text, 'latin1')
}

const asBytes = (text: string) => Buffer.from(text).toString('latin1')

/** The files of a folder that have such names. None when there is no such folder. */
export async function filesIn(folder: string, name: RegExp): Promise<readonly string[]> {
  try {
    const entries = await readdir(folder, { withFileTypes: true })
    return entries.flatMap((entry) => (entry.isFile() && name.test(entry.name) ? entry.name : []))
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return []
    throw error
  }
}
