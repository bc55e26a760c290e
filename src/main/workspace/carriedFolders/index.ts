import os from 'node:os'
import path from 'node:path'
import { isWithin } from '@marnu/host-files/places'
import { removeTree } from '../../foundation/removeTree'
import { gitExec } from '../git'
import { archiveThreads, type RunArchiveOperation } from '../worktrees/archive'
import { detectCwd } from '../worktrees/repositories'
import { toWorktreeName } from '../worktrees/worktreeNames'
import { findFolderToCarry, measureFolder } from './folderToCarry'
import { carriedFolder, packFolder } from './packFolder'
import { makeFreeFolder, unpackFolder } from './unpackFolder'

interface CarriedFoldersOptions {
  readonly runArchiveOperation?: RunArchiveOperation
  readonly workersDir: string
  /** The folders in which the user has worked, the last one first. */
  readonly listProjects: () => Promise<readonly string[]>
  readonly makeWorktree: (worktree: {
    readonly sessionId: string
    readonly folder: string
    readonly name: string
    readonly commit: string
  }) => Promise<{ readonly workingDir: string }>
}

/** Folders with their work go from one computer to another one. */
export function createCarriedFolders(options: CarriedFoldersOptions) {
  const { workersDir, listProjects, makeWorktree, runArchiveOperation: run = archiveThreads(workersDir) } = options

  /** Beside what the user has worked on last, if that lies among his own files. */
  async function placeForProjects(): Promise<string> {
    const home = os.homedir()
    const [last] = await listProjects()
    const parent = last && path.dirname(last)
    return parent && isWithin(home, parent) ? parent : home
  }

  return {
    async find(folder: string, options: { readonly isAlone: boolean }) {
      const found = await findFolderToCarry(folder, options)
      return {
        ...found,
        measure: (known: string | null) => measureFolder(found, known, run),
        pack: (how: Omit<Parameters<typeof packFolder>[1], 'run'>) => packFolder(found, { ...how, run }),
      }
    },

    async findRepository(commits: readonly string[]): Promise<{ root: string; commit: string } | null> {
      if (!commits.length) return null
      const input = Buffer.from(commits.map((commit) => `${commit}^{commit}\n`).join(''))
      const seen = new Set<string>()
      for (const project of await listProjects()) {
        const { repoRoot, isInsideWorktree } = await detectCwd(project).catch(() => ({
          repoRoot: null,
          isInsideWorktree: false,
        }))
        if (!repoRoot || isInsideWorktree || seen.has(repoRoot)) continue
        seen.add(repoRoot)
        const { stdout } = await gitExec(['cat-file', '--batch-check'], repoRoot, { input })
        // It answers line by line, and with "missing" for what it doesn't have.
        const at = stdout.split('\n').findIndex((line) => / commit \d+$/.test(line))
        const commit = commits[at]
        if (commit) return { root: repoRoot, commit }
      }
      return null
    },

    /** `dialogue`: a folder of the app, in which the files lie alone. `note` hears of a new folder before it holds anything. */
    async unpack(
      carried: unknown,
      source: string,
      place: {
        readonly sessionId: string
        readonly dialogue: string | null
        readonly repository: string | null
        readonly note: (made: string) => Promise<void>
        readonly signal: AbortSignal
      },
    ): Promise<string> {
      const folder = carriedFolder.parse(carried)
      const { git, name } = folder
      const { sessionId, dialogue, note, signal } = place
      const repository = (!dialogue && git?.head && place.repository) || undefined
      const make = async () => {
        if (repository && git?.head) {
          const worktree = { sessionId, folder: repository, name: toWorktreeName(name) || 'moved', commit: git.head }
          return (await makeWorktree(worktree)).workingDir
        }
        const made = dialogue ?? (await makeFreeFolder(await placeForProjects(), name))
        await note(made)
        return made
      }
      return unpackFolder(folder, source, { make, repository }, (request) => run(request, signal))
    },

    /** Of a session that didn't come. */
    remove: removeTree,
  }
}
