import fs from 'node:fs/promises'
import path from 'node:path'
import { bytesOfText } from '@marnu/maker-shared/diffs/byteText'
import { gitExec, gitExecBytes, QUIET } from '../git'
import { fileAddress } from '../review/repository'
import type { IsolatedGit } from './isolatedGit'
import { READ_AT_ONCE_BYTES } from './limits'
import { giveLineEndsBack } from './lineEnds'
import { inTemporaryFolder } from './temporaryFolder'
import { parseSnapshotCommit } from './trailers'
import { listTreeChanges } from './treeChanges'

/** A tree or commit that holds files, and the commit that was checked out then. */
export interface FilesThen {
  readonly tree: string
  readonly baseHead?: string | undefined
}

export async function findFilesThen(git: IsolatedGit, commit: string): Promise<FilesThen> {
  const about = parseSnapshotCommit(await git.run(['log', '-1', '--format=%B', commit, '--']))
  return { tree: commit, baseHead: about?.baseHead }
}

interface Writing {
  readonly files: readonly string[]
  readonly folder: string
  /** The programs may run that the repository names for its files. Without, those behind one are left out. */
  readonly mayRunFilters?: boolean
  /** Gets them in two parts, each as soon as it is written. */
  readonly onWritten?: (files: readonly string[]) => Promise<void>
}

/**
 * Writes files below a folder as they were: first those that were not as in the last commit, byte for byte. All others come
 * from git, and through filters where it has only the name of a large one. Which filters there are can stand in the first
 * part.
 */
export async function writeFilesThen(
  git: IsolatedGit,
  { tree, baseHead }: FilesThen,
  { files, folder, mayRunFilters = false, onWritten = async () => {} }: Writing,
): Promise<void> {
  if (files.length === 0) return
  const left = new Set(files)
  const changed = await listTreeChanges(git, baseHead, tree).catch(() => []) // git has thrown that commit away
  const own = changed.filter(({ file, newMode }) => left.has(file) && newMode.startsWith('100'))
  await inTemporaryFolder(async (temporary) => {
    // An index of its own: what the user has staged stays staged. Git refuses a tree that names places it must not write.
    const extraEnv = { GIT_INDEX_FILE: path.join(temporary, 'index') }
    await git.run(['read-tree', tree], { extraEnv })
    const ids = own.map(({ newId }) => newId)
    for await (const [at, content] of readObjects(git.repoRoot, ids)) {
      const { file = '', newMode } = own[at] ?? {}
      await fs.mkdir(fileAddress(folder, path.posix.dirname(file)), { recursive: true })
      await fs.writeFile(fileAddress(folder, file), content, { mode: newMode === '100755' ? 0o777 : 0o666 })
      left.delete(file)
    }
    if (own.length > 0) await onWritten(own.map(({ file }) => file))
    if (!mayRunFilters) for (const file of await listFiltered(git, [...left])) left.delete(file)
    if (left.size === 0) return
    const input = inputOf([...left])
    const write = ['checkout-index', '--force', `--prefix=${folder}/`, '-z', '--stdin']
    if (mayRunFilters) await gitExec([...QUIET, ...write], git.repoRoot, { extraEnv, input, programs: 'ordered' })
    else await git.run(write, { extraEnv, input })
    await giveLineEndsBack(git, [...left], folder, { extraEnv })
    await onWritten([...left])
  })
}

const inputOf = (files: readonly string[]) => bytesOfText(files.map((file) => `${file}\0`).join(''))

async function listFiltered(git: IsolatedGit, files: readonly string[]): Promise<readonly string[]> {
  if (files.length === 0) return []
  const input = inputOf(files)
  const items = (await git.run(['check-attr', '-z', '--stdin', 'filter'], { input })).split('\0')
  return files.filter((_, at) => !['unspecified', 'unset'].includes(items[at * 3 + 2] ?? ''))
}

/** The objects with their places in the list. Together they may be too much for the memory. */
async function* readObjects(repoRoot: string, ids: readonly string[]): AsyncGenerator<readonly [number, Buffer]> {
  const ask = async (command: string, some: readonly string[], maxOutputBytes?: number) => {
    const input = some.map((id) => `${id}\n`).join('')
    const options = { input, ...(maxOutputBytes && { maxOutputBytes }) }
    return (await gitExecBytes([...QUIET, 'cat-file', command], repoRoot, options)).stdout
  }
  const sizes = ids.length > 0 ? (await ask('--batch-check=%(objectsize)', ids)).toString().split('\n').map(Number) : []
  if (sizes.some(Number.isNaN)) throw new Error('a file of a savepoint is no longer in the repository')
  for (let from = 0; from < ids.length; ) {
    let to = from + 1
    let bytes = sizes[from] ?? 0
    while (to < ids.length && bytes + (sizes[to] ?? 0) <= READ_AT_ONCE_BYTES) bytes += sizes[to++] ?? 0
    const output = await ask('--batch', ids.slice(from, to), bytes + (to - from) * MAX_HEADER_BYTES)
    for (let at = 0; from < to; from++) {
      const begin = output.indexOf('\n', at) + 1
      const end = begin + (sizes[from] ?? 0)
      yield [from, output.subarray(begin, end)]
      at = end + 1
    }
  }
}

/** What git writes before and after each object. */
const MAX_HEADER_BYTES = 200
