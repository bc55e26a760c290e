import fs from 'node:fs'
import type { ReadEntry } from 'tar'

const FILES_AND_FOLDERS: readonly string[] = ['File', 'OldFile', 'ContiguousFile', 'Directory']

/**
 * Unpacks an archive as npm makes them, without the folder that everything in it lies in. They hold files and folders
 * only; an archive with an entry of another kind, or one that leads out of the target, is refused.
 */
export async function extractPackage(archive: string, target: string): Promise<void> {
  const { extract } = await import('tar')
  fs.mkdirSync(target, { recursive: true })
  let refusal: string | undefined
  await extract({
    file: archive,
    cwd: target,
    strip: 1,
    strict: true,
    filter(name, entry) {
      const { type } = entry as ReadEntry
      if (!FILES_AND_FOLDERS.includes(type)) refusal ??= `the package holds something that is no file: ${name}`
      else if (leadsOut(name)) refusal ??= `the package holds an unsafe path: ${name}`
      return !refusal
    },
  })
  if (refusal) throw new Error(refusal)
}

const leadsOut = (name: string) => name.startsWith('/') || /[\\:]|(?:^|\/)\.\.(?:\/|$)/.test(name)
