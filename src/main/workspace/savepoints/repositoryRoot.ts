import fs from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { GitExecError, gitExec } from '../git'

export interface ProjectRepository {
  readonly root: string
  /** A worktree beside the main folder. It gets no savepoints. */
  readonly isLinked: boolean
}

/** The repository that a folder belongs to; undefined outside of git. */
export async function findProjectRepository(folder: string): Promise<ProjectRepository | undefined> {
  try {
    const asked = ['--path-format=absolute', '--show-toplevel', '--git-dir', '--git-common-dir']
    const [root, gitDir, commonDir] = (await gitExec(['rev-parse', ...asked], folder)).stdout.split(/\r?\n/)
    if (!root || (await holdsHome(root))) return undefined
    return { root, isLinked: gitDir !== commonDir }
  } catch {
    return undefined
  }
}

/** The repository whose files savepoints keep for this folder; undefined in linked worktrees and outside of git. */
export async function resolveSavepointRepoRoot(folder: string): Promise<string | undefined> {
  const found = await findProjectRepository(folder)
  return found?.isLinked ? undefined : found?.root
}

/** For users who want savepoints in folders without a repository. */
export async function initializeProjectGit(folder: string): Promise<void> {
  const hasNone = await gitExec(['rev-parse', '--git-dir'], folder, { extraEnv: { LC_ALL: 'C' } }).then(
    () => false,
    (error) => error instanceof GitExecError && error.stderr.includes('not a git repository'),
  )
  if (hasNone && !(await holdsHome(folder))) await gitExec(['init', '--quiet'], folder)
}

/** Some keep their settings in a repository around their home folder. Its other files are no project. */
async function holdsHome(folder: string): Promise<boolean> {
  const [real, home] = await Promise.all([folder, os.homedir()].map((one) => fs.realpath(one).catch(() => one)))
  const way = path.relative(real ?? folder, home ?? '')
  return way === '' || (way.split(path.sep)[0] !== '..' && !path.isAbsolute(way))
}
