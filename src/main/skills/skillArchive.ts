import fs from 'node:fs/promises'
import { listZip, ZipError } from '../foundation/unzip'
import { SkillError } from './refusal'
import { isLeftover, MAX_BYTES, MAX_FILES, type SkillFile } from './skillFiles'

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
    throw explain(error, file)
  }
}

const explain = (error: unknown, name: string) => (error instanceof ZipError ? new SkillError(error.code, name) : error)

function listFiles(archive: Buffer): readonly ArchivedFile[] {
  const files: ArchivedFile[] = []
  const names = new Set<string>()
  let left = MAX_BYTES
  for (const { name, isOrdinary, isExecutable, read } of listZip(archive)) {
    if (isLeftover(name)) continue
    if (leadsOut(name)) throw new SkillError('unsafe', name)
    if (name.endsWith('/')) continue
    // Some systems would write both into one file.
    const key = name.normalize('NFC').toLowerCase()
    if (names.has(key)) throw new SkillError('unsafe', name)
    names.add(key)
    if (files.length === MAX_FILES) throw new SkillError('too-large', name)
    files.push({
      path: name,
      async read() {
        // A link would lead anywhere once it is written.
        if (!isOrdinary) throw new SkillError('unsafe', name)
        const bytes = await read(left).catch((error) => Promise.reject(explain(error, name)))
        left -= bytes.length
        if (left < 0) throw new SkillError('too-large', name)
        return { path: name, bytes, isExecutable }
      },
    })
  }
  return files
}

/** Also by a name that only Windows reads as one: a drive, or a second stream of a file. */
function leadsOut(name: string): boolean {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is looked for
  return /[\0-\x1f:]/.test(name) || name.startsWith('/') || name.split('/').some((part) => /^\.{1,2}\s*$/.test(part))
}
