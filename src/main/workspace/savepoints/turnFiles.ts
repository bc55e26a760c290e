/*
 * Compares the trees kept before and after a turn and tells from the earlier one what files held
 * when it began. The comparison runs once, up front, and listSame and read look files up in its
 * map by absolute path. Old contents are fetched only when read is called, through a temporary
 * folder that is gone once it settles.
 */
import fs from 'node:fs/promises'
import path from 'node:path'
import { realPath } from '@marnu/host-files/places'
import type { TurnFiles } from '../../foundation/turnFiles'
import { fileAddress } from '../review/repository'
import { listSkippedSince } from './filePlaces'
import { isolateGit } from './isolatedGit'
import type { ShadowSavepoint } from './shadowSavepoints'
import { inTemporaryFolder } from './temporaryFolder'
import { listTreeChanges, type TreeChange } from './treeChanges'
import { writeFilesThen } from './writeFilesThen'

export interface KeptTurn {
  readonly repoRoot: string
  readonly startedAt: number
  readonly before: ShadowSavepoint
  readonly after: ShadowSavepoint
}

export async function readTurnFiles({ repoRoot, startedAt, before, after }: KeptTurn): Promise<TurnFiles> {
  const git = await isolateGit(repoRoot)
  const root = realPath(repoRoot)
  const placeOf = (name: string) => path.join(root, name)
  const nameOf = (file: string) => path.relative(root, file).split(path.sep).join('/')
  const changes = new Map((await listTreeChanges(git, before.tree, after.tree)).map((one) => [placeOf(one.file), one]))
  const skippedBefore = new Set(before.skipped.flatMap(({ pathsForPathspec }) => pathsForPathspec))
  const skipped = await listSkippedSince(repoRoot, after.skipped, startedAt)
  return {
    changed: [...changes.keys()],
    skipped: skipped.map(({ path: name, reason }) => ({ path: placeOf(name), reason })),
    async listSame(files) {
      const names = files.map(nameOf).filter((name) => name !== '' && !name.startsWith('../') && !path.isAbsolute(name))
      // Without a path ls-tree would list the whole tree.
      if (names.length === 0) return []
      // With -r a folder in the list yields the files below it.
      const kept = await git.run(['ls-tree', '-r', '-z', '--name-only', before.tree, '--', ...names])
      const found = kept.split('\0').flatMap((name) => (name ? placeOf(name) : []))
      return found.filter((file) => !changes.has(file))
    },
    async read(files, onFile) {
      const wanted: TreeChange[] = []
      for (const file of files) {
        const change = changes.get(file)
        // The tree has these as they were in the last commit, if at all.
        if (change && skippedBefore.has(change.file)) continue
        // Null says that the file was not there before the turn. Otherwise only regular files,
        // 100644 or 100755, go on: links (120000) and submodules get no call.
        if (change?.letter === 'A') onFile(file, null)
        else if (change?.oldMode.startsWith('100')) wanted.push(change)
      }
      const names = wanted.map(({ file }) => file)
      await inTemporaryFolder(async (folder) => {
        await writeFilesThen(git, before, { files: names, folder })
        for (const { file, oldMode } of wanted) {
          const address = fileAddress(folder, file)
          const stat = await fs.lstat(address).catch(() => undefined) // it is behind a filter
          if (!stat?.isFile()) continue
          // The mode is octal text and keeps its file type bits: "100755" becomes 33261, not 493.
          onFile(placeOf(file), { bytes: await fs.readFile(address), mode: Number.parseInt(oldMode, 8) })
        }
      })
    },
  }
}
