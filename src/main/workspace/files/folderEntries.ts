/*
 * Describes, creates, renames and removes entries of a working directory. Confinement first turns
 * the relative path into a real place, and the work is done on that place. Creating and renaming
 * make the missing folders above before they ask for the new place, because a place can only be
 * found in a folder that exists. Renaming and removing refuse anything that holds worktrees before
 * they change the disk.
 */
import fs from 'node:fs/promises'
import path from 'node:path'
import { isHardLinkUnsupported } from '@marnu/host-files/atomicFiles'
import type { EntryInfo } from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { MANAGED_WORKTREE_DIR_NAMES } from '@marnu/maker-shared/managedWorktrees'
import { errorCode } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'
import { assertInsideWorkdir, type Confinement } from './confinement'

interface Remover {
  trashItem(path: string): Promise<void>
}

/** What the tree does to files and folders. Each answers what the entry is afterwards. */
export function createEntryOperations(
  { realPathOf, placeOf, ownPlaceOf, makeFoldersAbove }: Confinement,
  remover: Remover,
  log: Pick<Logger, 'info'>,
) {
  // The status is that of the place itself, so a link counts as a file here. The path is answered
  // in its plain form: './src\app.ts' becomes 'src/app.ts'.
  async function infoOf(workdir: string, relPath: string, place: string): Promise<EntryInfo> {
    const status = await fs.lstat(place)
    const type = status.isDirectory() ? 'directory' : 'file'
    const size = type === 'file' ? status.size : 0
    return { relPath: assertInsideWorkdir(workdir, relPath), type, size, mtimeMs: status.mtimeMs }
  }

  return {
    async stat(workdir: string, relPath: string): Promise<EntryInfo> {
      return infoOf(workdir, relPath, await realPathOf(workdir, relPath))
    },

    async createFile(workdir: string, relPath: string): Promise<EntryInfo> {
      await makeFoldersAbove(workdir, relPath)
      const place = await placeOf(workdir, relPath, 'cannot create at workdir root')
      // The flag makes the write fail with EEXIST if the name is taken, so no separate check is
      // needed.
      await fs.writeFile(place, '', { flag: 'wx' })
      return infoOf(workdir, relPath, place)
    },

    async createFolder(workdir: string, relPath: string): Promise<EntryInfo> {
      await makeFoldersAbove(workdir, relPath)
      const place = await placeOf(workdir, relPath, 'cannot create at workdir root')
      await fs.mkdir(place)
      return infoOf(workdir, relPath, place)
    },

    /** Never over another entry. A link is renamed itself, not what it leads to. */
    async renameEntry(workdir: string, from: string, to: string): Promise<EntryInfo> {
      const source = await ownPlaceOf(workdir, from, 'cannot rename workdir root')
      await refuseWorktrees(source)
      await makeFoldersAbove(workdir, to)
      const target = await placeOf(workdir, to, 'cannot rename to workdir root')
      if (source === target) return infoOf(workdir, from, source)
      // The separator matters: src may become src-old, but not src/inner.
      if (target.startsWith(source + path.sep)) throwIpcError('INVALID_PARAMS', 'a folder cannot move into itself')
      const refuse = () => throwIpcError('ALREADY_EXISTS', `目标已存在: ${to}`)
      // Inode numbers can exceed what a plain number holds exactly, hence bigint.
      const [present, taken] = await Promise.all([fs.lstat(source, { bigint: true }), lstatIfPresent(target)])
      // Where letter case doesn't count, the entry stands in its own way.
      const isItself = source.toLowerCase() === target.toLowerCase()
      // Renaming README.md to Readme.md may find the file itself. Same device and inode alone
      // would not do, as two hard links with different names share them too.
      if (taken && !(isItself && taken.dev === present.dev && taken.ino === present.ino)) refuse()
      // A plain rename would replace a file at the target, so files go through moveFile. Folders
      // can't have hard links and are renamed directly.
      if (taken || !present.isFile()) await fs.rename(source, target)
      else if (!(await moveFile(source, target))) refuse()
      return infoOf(workdir, to, target)
    },

    /** False when there is no trash that takes it. */
    async removeEntry(workdir: string, relPath: string, forGood: boolean): Promise<boolean> {
      // Unlike renaming, this doesn't check where a link leads, so one that points outside can
      // still be removed.
      const place = await placeOf(workdir, relPath, 'cannot remove workdir root')
      await fs.lstat(place)
      await refuseWorktrees(place)
      if (forGood) await fs.rm(place, { recursive: true })
      else {
        try {
          await remover.trashItem(place)
        } catch (error) {
          log.info('the trash took nothing', { place, error })
          return false
        }
      }
      return true
    },
  }
}

/** Sessions work there, and what they have not committed lies nowhere else: worktrees come and go with their sessions. */
async function refuseWorktrees(place: string): Promise<void> {
  const isManaged = (folder: string) => MANAGED_WORKTREE_DIR_NAMES.some((name) => name === path.basename(folder))
  const isFolder = (await fs.lstat(place)).isDirectory()
  // A container is searched itself, any other folder one level down for containers. One that holds
  // nothing but its .gitignore may go.
  const folders = isManaged(place) ? [place] : MANAGED_WORKTREE_DIR_NAMES.map((name) => path.join(place, name))
  const held = isFolder ? await Promise.all(folders.map(listIfPresent)) : []
  if (isManaged(path.dirname(place)) || held.flat().some((name) => name !== '.gitignore')) {
    throwIpcError('PERMISSION_DENIED', 'worktrees of sessions lie here')
  }
}

const listIfPresent = (folder: string) =>
  fs.readdir(folder).catch((error): string[] => {
    if (errorCode(error) !== 'ENOENT') throw error
    return []
  })

const lstatIfPresent = (place: string) =>
  fs.lstat(place, { bigint: true }).catch((error) => {
    if (errorCode(error) !== 'ENOENT') throw error
    return null
  })

/** False when something has taken the name meanwhile: a second name is never given over an existing one. */
async function moveFile(source: string, target: string): Promise<boolean> {
  try {
    // Linking fails on an existing name, where a rename would replace it. The old name goes only
    // afterwards, so the file is never without one.
    await fs.link(source, target)
  } catch (error) {
    if (errorCode(error) === 'EEXIST') return false
    if (!isHardLinkUnsupported(error)) throw error
    await fs.rename(source, target)
    return true
  }
  await fs.unlink(source)
  return true
}
