import { copyFile, type FileHandle, mkdir, open, rename, rm, stat } from 'node:fs/promises'
import path from 'node:path'
import { parseJsonRecord, textOf } from '@marnu/maker-shared/records'
import { errorCode } from '../../foundation/errorCode'

// The app has a folder of its own for pi, and goes on from a copy of the user's record there.

const BLOCK_BYTES = 1024 * 1024
const NEWLINE = 0x0a
/** What pi notes when it is only started. */
const SETTINGS = ['model_change', 'thinking_level_change']

/**
 * Brings the copy up to date, or makes it. False when a conversation has gone on in the copy: then that stays, and lacks
 * what the record says since.
 */
export async function updatePiCopy(record: string, folder: string, { isNew }: { isNew: boolean }): Promise<boolean> {
  const copy = path.join(folder, path.basename(record))
  const known = await sizeOf(copy)
  if (!isNew && known !== undefined && (await hasOwnPart(copy, record))) return false
  await mkdir(folder, { recursive: true, mode: 0o700 })
  const temporary = `${copy}.tmp`
  try {
    await copyFile(record, temporary)
    // pi may have begun to write meanwhile.
    if (!isNew && (await sizeOf(copy)) !== known) return false
    await rename(temporary, copy)
    return true
  } finally {
    await rm(temporary, { force: true })
  }
}

async function sizeOf(file: string): Promise<number | undefined> {
  try {
    return (await stat(file)).size
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return undefined
    throw error
  }
}

/** Whether something was said in the copy that the record doesn't hold. */
async function hasOwnPart(copy: string, record: string): Promise<boolean> {
  const [own, other] = [await open(copy), await open(record)]
  try {
    // The first lines may name different folders.
    let place = await endOfLine(own)
    const shift = (await endOfLine(other)) - place
    let lineStart = place
    for (;;) {
      const block = await readBlock(own, place)
      if (!block.length) return false
      const same = (await readBlock(other, place + shift)).subarray(0, block.length)
      const isSame = block.equals(same)
      const upTo = isSame ? block.length : firstDifference(block, same)
      const newline = upTo ? block.lastIndexOf(NEWLINE, upTo - 1) : -1
      if (newline >= 0) lineStart = place + newline + 1
      if (!isSame) break
      place += block.length
    }
    const rest = await readBlock(own, lineStart)
    const types = rest
      .toString('utf8')
      .split('\n')
      .filter(Boolean)
      .map((line) => textOf(parseJsonRecord(line)?.type) ?? '')
    return types.some((type) => !SETTINGS.includes(type))
  } finally {
    await Promise.all([own.close(), other.close()])
  }
}

async function readBlock(file: FileHandle, place: number): Promise<Buffer> {
  const { buffer, bytesRead } = await file.read(Buffer.allocUnsafe(BLOCK_BYTES), 0, BLOCK_BYTES, place)
  return buffer.subarray(0, bytesRead)
}

const endOfLine = async (file: FileHandle) => (await readBlock(file, 0)).indexOf(NEWLINE) + 1

function firstDifference(a: Buffer, b: Buffer): number {
  const index = a.findIndex((byte, at) => byte !== b[at])
  return index < 0 ? a.length : index
}
