import path from 'node:path'
import { isWithin, resolveWriteTarget } from '@marnu/host-files/places'
import { hasRawBytes } from '@marnu/maker-shared/diffs/byteText'
import { gitExec, QUIET } from '../git'
import { isolateGit } from './isolatedGit'
import { resolveSavepointRepoRoot } from './repositoryRoot'
import { listChangedThen } from './returnToSavepoint'
import { listShadowSavepoints } from './savepointRefs'
import { listUnprotectedPaths } from './shadowSavepoints'

const LINK_MODE = '120000'

interface TurnPlace {
  readonly sessionId: string
  /** The client id of the message that began the turn. */
  readonly anchor: string
  readonly folder: string
}

export interface FileThen {
  readonly text: string
  readonly mode: number
}

/** What these files held when the turn began: null for one that was not there. Those that no savepoint tells of are missing. */
export async function readTurnStartFiles(
  { sessionId, anchor, folder }: TurnPlace,
  files: readonly string[],
): Promise<ReadonlyMap<string, FileThen | null>> {
  const then = new Map<string, FileThen | null>()
  const repoRoot = files.length ? await resolveSavepointRepoRoot(folder) : undefined
  if (repoRoot === undefined) return then
  const git = await isolateGit(repoRoot)
  const entries = await listShadowSavepoints(git, sessionId)
  const commit = entries.find((entry) => entry.kind === 'turn-start' && entry.anchor === anchor)?.commit
  if (!commit) return then
  const root = (await resolveWriteTarget(repoRoot, repoRoot)) ?? repoRoot
  const left = new Map<string, string>()
  for (const file of files) {
    // Git has a file that is named through a link only by its own name.
    const real = await resolveWriteTarget(folder, file)
    if (real && isWithin(root, real)) left.set(path.relative(root, real).split(path.sep).join('/'), file)
  }
  const [listed, changed] = await Promise.all([
    git.run(['ls-tree', '-z', commit, '--', ...left.keys()]),
    listChangedThen(git, commit),
  ])
  for (const line of listed.split('\0')) {
    const [, mode = '', type, name = ''] = /^(\d+) (\w+) \w+\t(.+)$/s.exec(line) ?? []
    const file = left.get(name)
    left.delete(name)
    // Of a link git has where it leads, which is no text of a file.
    if (file === undefined || type !== 'blob' || mode === LINK_MODE) continue
    // A savepoint holds changed files as they lay there, but for their line ends. Of all others it has what git has.
    const read = ['cat-file', '--filters', `${commit}:${name}`]
    const text = changed.has(name) ? await git.run(read) : (await gitExec([...QUIET, ...read], repoRoot)).stdout
    if (!hasRawBytes(text) && !text.includes('\ufffd')) then.set(file, { text, mode: Number.parseInt(mode, 8) })
  }
  if (!left.size) return then
  const names = [...left.keys()]
  const ignored = await git.run(['ls-files', '-z', '--others', '--ignored', '--exclude-standard', '--', ...names])
  const unprotected = await listUnprotectedPaths(repoRoot, names)
  const untold = new Set([...ignored.split('\0'), ...(unprotected ?? names)])
  for (const [name, file] of left) if (!untold.has(name)) then.set(file, null)
  return then
}
