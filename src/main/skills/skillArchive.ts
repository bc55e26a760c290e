/*
 * Lists the files of a zip archive within the same limits as skill folders, and turns its errors
 * into refusals that name the entry, or the archive if no entry is known.
 */
import fs from 'node:fs/promises'
import { type ArchivedFile, ArchiveError, listArchivedFiles } from '../foundation/archivedFiles'
import { SkillError } from './refusal'
import { isLeftover, MAX_BYTES, MAX_FILES } from './skillFiles'

export type { ArchivedFile }

/** The files of a zip archive. One whose names lead out of it is refused as a whole. */
export async function openArchive(file: string): Promise<readonly ArchivedFile[]> {
  const { size } = await fs.stat(file)
  // Looked at before reading, so that an archive over the limit never fills the memory.
  if (size > MAX_BYTES) throw new SkillError('too-large', file)
  const bytes = await fs.readFile(file)
  const explain = (error: unknown) =>
    error instanceof ArchiveError ? new SkillError(error.code, error.entry ?? file) : error
  try {
    const files = listArchivedFiles(bytes, { maxBytes: MAX_BYTES, maxFiles: MAX_FILES, isLeftover })
    return files.map(({ path, read }) => ({
      path,
      // Runs after the `try` has ended, so the `catch` below wouldn't see its errors.
      read: () => read().catch((error) => Promise.reject(explain(error))),
    }))
  } catch (error) {
    throw explain(error)
  }
}
