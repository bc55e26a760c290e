import fs from 'node:fs/promises'
import { promisify } from 'node:util'
import { crc32, inflateRaw } from 'node:zlib'
import { SkillError } from './refusal'
import { isLeftover, MAX_BYTES, MAX_FILES, type SkillFile } from './skillFiles'

const inflate = promisify(inflateRaw)

const END_OF_ARCHIVE = 0x06054b50
const END_LENGTH = 22
const MAX_COMMENT = 0xffff
const LISTED_ENTRY = 0x02014b50
const LISTED_LENGTH = 46
const ENTRY = 0x04034b50
const ENTRY_LENGTH = 30
const ENCRYPTED = 1
const STORED = 0
const DEFLATED = 8
const FILE_TYPE = 0o170000
const REGULAR_FILE = 0o100000
/** Text shrinks to a tenth, seldom to a fiftieth. What grows more was made to fill a disk. */
const MAX_GROWTH = 200
const GROWS_FREELY = 1024 * 1024

/** A file of a zip archive that is not unpacked yet. */
export interface ArchivedFile {
  readonly path: string
  read(): Promise<SkillFile>
}

/** The files of a zip archive. One whose names lead out of it is refused as a whole. */
export async function openArchive(file: string): Promise<readonly ArchivedFile[]> {
  const { size } = await fs.stat(file)
  if (size > MAX_BYTES) throw new SkillError('too-large', file)
  const bytes = await fs.readFile(file)
  try {
    return listFiles(bytes)
  } catch (error) {
    // It says that something lies where the archive has ended.
    if (error instanceof RangeError) throw new SkillError('damaged', file)
    throw error
  }
}

function listFiles(archive: Buffer): readonly ArchivedFile[] {
  const end = findEnd(archive)
  const count = archive.readUInt16LE(end + 10)
  const files: ArchivedFile[] = []
  const names = new Set<string>()
  const budget = { left: MAX_BYTES }
  for (let at = archive.readUInt32LE(end + 16), index = 0; index < count; index++) {
    if (archive.readUInt32LE(at) !== LISTED_ENTRY) throw new SkillError('damaged')
    const [nameLength, extraLength, commentLength] = [28, 30, 32].map((offset) => archive.readUInt16LE(at + offset))
    const nameEnd = at + LISTED_LENGTH + (nameLength ?? 0)
    const name = archive.toString('utf8', at + LISTED_LENGTH, nameEnd).replaceAll('\\', '/')
    const entry = at
    at = nameEnd + (extraLength ?? 0) + (commentLength ?? 0)
    if (isLeftover(name)) continue
    if (leadsOut(name)) throw new SkillError('unsafe', name)
    if (name.endsWith('/')) continue
    // Some systems would write both into one file.
    const key = name.normalize('NFC').toLowerCase()
    if (names.has(key)) throw new SkillError('unsafe', name)
    names.add(key)
    if (files.length === MAX_FILES) throw new SkillError('too-large', name)
    files.push({ path: name, read: () => readEntry(archive, entry, name, budget) })
  }
  return files
}

function findEnd(archive: Buffer): number {
  const first = Math.max(0, archive.length - END_LENGTH - MAX_COMMENT)
  for (let at = archive.length - END_LENGTH; at >= first; at--) {
    if (archive.readUInt32LE(at) === END_OF_ARCHIVE) return at
  }
  throw new SkillError('damaged')
}

/** Also by a name that only Windows reads as one: a drive, or a second stream of a file. */
function leadsOut(name: string): boolean {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is looked for
  return /[\0-\x1f:]/.test(name) || name.startsWith('/') || name.split('/').some((part) => /^\.{1,2}\s*$/.test(part))
}

async function readEntry(archive: Buffer, entry: number, name: string, budget: { left: number }): Promise<SkillFile> {
  const flags = archive.readUInt16LE(entry + 8)
  const method = archive.readUInt16LE(entry + 10)
  const checksum = archive.readUInt32LE(entry + 16)
  const packedSize = archive.readUInt32LE(entry + 20)
  const mode = archive.readUInt32LE(entry + 38) >>> 16
  const start = archive.readUInt32LE(entry + 42)
  // A link would lead anywhere once it is written.
  if (mode & FILE_TYPE && (mode & FILE_TYPE) !== REGULAR_FILE) throw new SkillError('unsafe', name)
  if (flags & ENCRYPTED || (method !== STORED && method !== DEFLATED)) throw new SkillError('damaged', name)
  if (start + ENTRY_LENGTH > archive.length || archive.readUInt32LE(start) !== ENTRY) {
    throw new SkillError('damaged', name)
  }
  const dataStart = start + ENTRY_LENGTH + archive.readUInt16LE(start + 26) + archive.readUInt16LE(start + 28)
  const packed = archive.subarray(dataStart, dataStart + packedSize)
  if (packed.length !== packedSize) throw new SkillError('damaged', name)
  const bytes = method === STORED ? packed : await unpack(packed, name, budget.left)
  budget.left -= bytes.length
  if (budget.left < 0) throw new SkillError('too-large', name)
  if (crc32(bytes) !== checksum) throw new SkillError('damaged', name)
  return { path: name, bytes, isExecutable: (mode & 0o100) !== 0 }
}

/** What the archive says of the size counts for nothing. */
async function unpack(packed: Buffer, name: string, left: number): Promise<Buffer> {
  const maxOutputLength = Math.max(1, Math.min(left, Math.max(GROWS_FREELY, packed.length * MAX_GROWTH)))
  try {
    return await inflate(packed, { maxOutputLength })
  } catch (error) {
    throw new SkillError(error instanceof RangeError ? 'too-large' : 'damaged', name)
  }
}
