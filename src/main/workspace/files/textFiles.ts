import { createHash, randomUUID } from 'node:crypto'
import fs from 'node:fs/promises'
import path from 'node:path'
import type { FileVersion, OpenedFile, SaveResult } from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { errorCode } from '../../foundation/errorCode'
import { assertInsideWorkdir, type Confinement } from './confinement'
import { MAX_TEXT_BYTES, PROBE_BYTES } from './limits'

const BYTE_ORDER_MARK = Buffer.from('\uFEFF')

/** Reads files for the editor, and writes back what was changed there. */
export function createTextFiles({ realPathOf, placeOf, makeFoldersAbove }: Confinement) {
  async function readFile(workdir: string, relPath: string): Promise<OpenedFile> {
    const inside = assertInsideWorkdir(workdir, relPath)
    if (!inside) throwIpcError('INVALID_PARAMS', 'cannot read workdir root as file')
    const { bytes, size, mtimeMs, version } = await stateOf(await realPathOf(workdir, relPath), relPath)
    const info = { relPath: inside, type: 'file', size, mtimeMs } as const
    if (isBinary(bytes)) return { ...info, kind: 'binary' }
    const truncated = size > bytes.length
    const { text, isWhole } = decode(truncated ? withoutCutCharacter(bytes) : bytes)
    return {
      ...info,
      kind: 'text',
      content: text,
      version,
      truncated,
      isEditable: isWhole && !truncated,
    }
  }

  /** Replaces the file only while it is what the user's changes stand on. */
  async function writeFile(
    workdir: string,
    relPath: string,
    content: string,
    version: FileVersion,
  ): Promise<SaveResult> {
    const place = await realPathOf(workdir, relPath).catch((error) => {
      if (errorCode(error) !== 'ENOENT') throw error
      return null
    })
    if (place === null) {
      if (version !== null) return { saved: false, version: null }
      // Its folder may be gone, too; the user's text is still there.
      await makeFoldersAbove(workdir, relPath)
      const created = await placeOf(workdir, relPath, 'cannot write workdir root')
      await fs.writeFile(created, content, { flag: 'wx', flush: true })
      return savedAs(await stateOf(created, relPath))
    }
    const present = await stateOf(place, relPath)
    if (present.version !== version) return { saved: false, version: present.version }
    const mode = present.mode & 0o7777
    const temporary = path.join(path.dirname(place), `.${randomUUID()}.tmp`)
    try {
      await fs.writeFile(temporary, present.hasMark ? `\uFEFF${content}` : content, { flag: 'wx', mode, flush: true })
      await fs.chmod(temporary, mode)
      // An agent may have been faster while the new text was written.
      const latest = await stateOf(place, relPath)
      if (latest.version !== version) return { saved: false, version: latest.version }
      await fs.rename(temporary, place)
    } finally {
      await fs.rm(temporary, { force: true })
    }
    return savedAs(await stateOf(place, relPath))
  }

  return { readFile, writeFile }
}

interface FileState {
  readonly bytes: Buffer
  readonly size: number
  readonly mtimeMs: number
  readonly mode: number
  readonly version: string
  readonly hasMark: boolean
}

/** A file and its beginning, as far as the editor shows it. */
async function stateOf(place: string, relPath: string): Promise<FileState> {
  // A pipe would keep the reader waiting for ever.
  const file = await fs.open(place, fs.constants.O_RDONLY | (fs.constants.O_NONBLOCK ?? 0))
  try {
    const status = await file.stat()
    if (status.isDirectory()) throwIpcError('INVALID_PARAMS', `is a directory: ${relPath}`)
    if (!status.isFile()) throwIpcError('INVALID_PARAMS', `not a regular file: ${relPath}`)
    const bytes = await readUpTo(file, Math.min(status.size, MAX_TEXT_BYTES))
    const { size, mtimeMs, mode } = status
    const hash = createHash('sha256').update(bytes).digest('hex')
    // Of a larger file the rest may have changed.
    const version = size > bytes.length ? `${hash}:${size}:${mtimeMs}` : hash
    const hasMark = bytes.subarray(0, BYTE_ORDER_MARK.length).equals(BYTE_ORDER_MARK)
    return { bytes, size, mtimeMs, mode, version, hasMark }
  } finally {
    await file.close()
  }
}

async function readUpTo(file: fs.FileHandle, length: number): Promise<Buffer> {
  const bytes = Buffer.alloc(length)
  let filled = 0
  while (filled < length) {
    const { bytesRead } = await file.read(bytes, filled, length - filled, filled)
    if (!bytesRead) break
    filled += bytesRead
  }
  return bytes.subarray(0, filled)
}

const savedAs = ({ version, mtimeMs, size }: FileState): SaveResult => ({ saved: true, version, mtimeMs, size })

const isBinary = (bytes: Buffer) => bytes.subarray(0, PROBE_BYTES).includes(0)

/** Text in another encoding can be read more or less, but would be lost when it is written back. */
function decode(bytes: Uint8Array): { readonly text: string; readonly isWhole: boolean } {
  try {
    return { text: new TextDecoder('utf-8', { fatal: true }).decode(bytes), isWhole: true }
  } catch {
    return { text: new TextDecoder('utf-8').decode(bytes), isWhole: false }
  }
}

/** The bytes up to the last whole character. */
function withoutCutCharacter(bytes: Buffer): Buffer {
  let end = bytes.length
  while (end > bytes.length - 4 && ((bytes[end - 1] ?? 0) & 0xc0) === 0x80) end--
  return bytes.subarray(0, Math.max(0, end - 1))
}
