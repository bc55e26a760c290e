import { mkdir, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { isReachable } from '@marnu/host-files/isReachable'
import { isWithin } from '@marnu/host-files/places'
import { fileNameFrom } from '@marnu/maker-shared/paths'
import { gitExec, WITHOUT_HOOKS } from '../git'
import { isolatedGitExec } from '../savepoints/isolatedGit'
import type { RunArchiveOperation } from '../worktrees/archive'
import { type CarriedFolder, COMMITS, FILES, safeOrigin } from './packFolder'

const MAX_NAME_CHARS = 80
const LARGE = { timeoutMs: 60 * 60_000 }

interface Place {
  /** Makes the folder in which the files go: empty, or a checkout of the commit. */
  readonly make: () => Promise<string>
  /** The repository that has it already; undefined where the folder gets one of its own. */
  readonly repository?: string | undefined
}

/** Makes the folder anew of its files below `source`. Answers where in it the session works. */
export async function unpackFolder(
  folder: CarriedFolder,
  source: string,
  { make, repository }: Place,
  run: RunArchiveOperation,
): Promise<string> {
  const { git, files, subfolder } = folder
  // First: the checkout begins at one of these commits.
  if (git && repository) await fetchCommits(git, source, repository)
  const root = await make()
  if (git) {
    if (!repository) await beginRepository(git, source, root)
    // Filters may want a server; what they would change is among the files.
    await isolatedGitExec(['read-tree', '--reset', '-u', git.filesTree], root, LARGE)
  }
  const [key = new Uint8Array(), iv = new Uint8Array(), tag = new Uint8Array()] = [files.key, files.iv, files.tag].map(
    (text) => new Uint8Array(Buffer.from(text, 'base64')),
  )
  await run({ operation: 'extract', file: path.join(source, FILES), target: root, isForeign: true, key, iv, tag })
  if (git) {
    await gitExec(['read-tree', git.stagedTree], root)
    // Git looks at every file once, or each later command would. It says no where something has changed.
    await gitExec(['update-index', '-q', '--refresh'], root).catch(() => undefined)
    await gitExec(['update-ref', '-d', git.ref], root)
  }
  const workingDir = path.resolve(root, subfolder)
  const isThere = isWithin(root, workingDir) && (await isReachable(workingDir))
  return isThere ? workingDir : root
}

type Commits = NonNullable<CarriedFolder['git']>

const fetchCommits = ({ ref }: Commits, source: string, repository: string) =>
  gitExec(
    [
      ...WITHOUT_HOOKS,
      'fetch',
      '--quiet',
      '--no-tags',
      '--no-write-fetch-head',
      '--',
      path.join(source, COMMITS),
      `+${ref}:${ref}`,
    ],
    repository,
    LARGE,
  )

async function beginRepository(git: Commits, source: string, root: string): Promise<void> {
  const { head, headRef, shallow } = git
  await gitExec(['init', '--quiet', '--template='], root)
  if (shallow.length) await writeFile(path.join(root, '.git', 'shallow'), `${shallow.join('\n')}\n`)
  await fetchCommits(git, source, root)
  const branch = headRef?.startsWith('refs/heads/') ? headRef : null
  if (branch) await gitExec(['symbolic-ref', 'HEAD', branch], root)
  if (head) await gitExec(['update-ref', ...(branch ? [] : ['--no-deref']), 'HEAD', head], root)
  const origin = safeOrigin(git.origin)
  if (origin) await gitExec(['remote', 'add', '--', 'origin', origin], root)
}

/** A folder of this name that was not there before. */
export async function makeFreeFolder(parent: string, name: string): Promise<string> {
  const plain = fileNameFrom(name, MAX_NAME_CHARS) || 'files'
  for (let number = 1; ; number++) {
    const folder = path.join(parent, number === 1 ? plain : `${plain}-${number}`)
    if (await isReachable(folder)) continue
    await mkdir(folder)
    return folder
  }
}
