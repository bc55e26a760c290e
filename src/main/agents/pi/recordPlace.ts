import { mkdir } from 'node:fs/promises'
import { PiSessionFiles } from './sessionFiles'

export interface RecordPlace {
  readonly folder: string
  /** Missing: pi begins a new one there. */
  readonly file?: string | undefined
}

/** Finds the record of a conversation among those in a folder. It goes on in this working directory. */
export async function findRecord(folder: string, piSessionId: string, workingDir: string): Promise<RecordPlace> {
  const sessions = new PiSessionFiles(folder)
  await mkdir(folder, { recursive: true, mode: 0o700 })
  const file = await sessions.find(piSessionId)
  if (file) await sessions.moveTo(file, workingDir)
  return { folder, file }
}
