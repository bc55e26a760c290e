/*
 * Puts a set of planned files on disk so that a failure part-way takes back what was done. First
 * each content goes to a temporary file beside its target, then the targets are created or
 * replaced one after the other. Each step that changes the disk leaves its reversal on a shared
 * list, which runs backwards on a fault.
 */
import { randomUUID } from 'node:crypto'
import fs from 'node:fs/promises'
import path from 'node:path'
import { isHardLinkUnsupported } from '@marnu/host-files/atomicFiles'
import { removeEmptyFolders } from '@marnu/host-files/emptyFolders'
import { isWithin } from '@marnu/host-files/places'
import { errorCode } from '../../../foundation/errorCode'
import { projectRoot } from '../customizationSources'
import type { PlannedFile } from './types'

/** Another program has written there meanwhile. */
export class ChangedMeanwhileError extends Error {}

/** Writes all of these files or none. Nothing that the user has not seen is replaced. */
export async function writeTogether(files: readonly PlannedFile[], workingDir: string): Promise<void> {
  const undo: (() => Promise<unknown>)[] = []
  try {
    const root = projectRoot(workingDir)
    const prepared: { readonly file: PlannedFile; readonly temporary: string; readonly target: string }[] = []
    for (const file of files) {
      const target = await prepareTarget(file, root, undo)
      const temporary = `${target}.${randomUUID()}.tmp`
      // Noted before the write, so that a half-written temporary file goes too; force makes it
      // harmless when there is none.
      undo.push(() => fs.rm(temporary, { force: true }))
      const mode = file.before === null ? (file.isExecutable ? 0o777 : 0o666) : (await fs.stat(target)).mode
      await fs.writeFile(temporary, file.content, { flag: 'wx', mode })
      prepared.push({ file, temporary, target })
    }
    for (const { file, temporary, target } of prepared) {
      if (file.before === null) {
        await createExclusively(temporary, target)
        // Noted only after the creation worked: had it failed because a file was there, undoing
        // would delete that other file.
        undo.push(() => fs.rm(target, { force: true }))
      } else {
        if ((await fs.readFile(target, 'utf8')) !== file.before) throw new ChangedMeanwhileError(target)
        const { before } = file
        await fs.rename(temporary, target)
        undo.push(() => fs.writeFile(target, before))
      }
    }
    // A file made by link or copy still has its temporary twin, while a renamed one has none left.
    for (const { temporary } of prepared) await fs.rm(temporary, { force: true })
  } catch (error) {
    // Backwards, so that files are gone before the folders made for them are tried.
    for (const step of undo.reverse()) await step().catch(() => undefined) // the first fault is the one to tell
    throw error
  }
}

/** Makes the folder of a file, which no link may lead out of the project. */
async function prepareTarget(file: PlannedFile, root: string, undo: (() => Promise<unknown>)[]): Promise<string> {
  const folder = path.dirname(file.path)
  // Checked before mkdir, which would otherwise follow a link and make folders outside. The second
  // check covers the folder as it is afterwards.
  await assertWithin(await nearestFolder(folder), root)
  const made = await fs.mkdir(folder, { recursive: true })
  if (made) undo.push(() => removeEmptyFolders(folder, path.dirname(made)))
  await assertWithin(folder, root)
  if (file.before === null) return file.path
  // Resolved, so that the later rename replaces the file behind a link and not the link itself.
  const target = await fs.realpath(file.path)
  await assertWithin(target, root)
  return target
}

async function assertWithin(place: string, root: string): Promise<void> {
  const real = await fs.realpath(place)
  if (!isWithin(root, real)) throw new Error(`${place} leads out of the project`)
}

async function nearestFolder(folder: string): Promise<string> {
  // Uses lstat, so a link that leads nowhere counts as there, and resolving it then fails instead
  // of being passed over.
  const isThere = await fs.lstat(folder).then(
    () => true,
    () => false,
  )
  return isThere ? folder : nearestFolder(path.dirname(folder))
}

/** Fails with EEXIST where something is, be it a link that leads nowhere. */
async function createExclusively(temporary: string, target: string): Promise<void> {
  try {
    await fs.link(temporary, target)
  } catch (error) {
    if (errorCode(error) === 'EEXIST' || !isHardLinkUnsupported(error)) throw error
    await fs.copyFile(temporary, target, fs.constants.COPYFILE_EXCL)
  }
}
