import { GitExecError } from '../git'
import { type IsolatedGit, isolatedGitExec } from './isolatedGit'
import { MAX_SNAPSHOTS } from './limits'
import { type ParsedSnapshot, parseSnapshotCommit } from './trailers'

/** Below it each session has a ref that leads to its newest savepoint, and from there to the older ones. */
export const SAVEPOINT_REF_NAMESPACE = 'refs/marnu/savepoints/'

const FIELD = '\x1f'
const RECORD = '\x1e'
const AUTHOR = Object.fromEntries(
  ['AUTHOR', 'COMMITTER'].flatMap((role) => [
    [`GIT_${role}_NAME`, 'Marnu'],
    [`GIT_${role}_EMAIL`, 'marnu@localhost'],
  ]),
)

export interface ListedSnapshot extends ParsedSnapshot {
  readonly commit: string
  /** ISO 8601. */
  readonly time: string
  readonly parentCount: number
}

export async function listSavepointRefs(
  repoRoot: string,
): Promise<readonly { readonly sessionId: string; readonly sha: string }[]> {
  const format = '--format=%(refname)%00%(objectname)'
  const refs = await isolatedGitExec(['for-each-ref', format, SAVEPOINT_REF_NAMESPACE], repoRoot)
  return refs.split('\n').flatMap((line) => {
    const [name = '', sha] = line.split('\0')
    return name.startsWith(SAVEPOINT_REF_NAMESPACE) && sha
      ? [{ sessionId: name.slice(SAVEPOINT_REF_NAMESPACE.length), sha }]
      : []
  })
}

/** The savepoints of a session, newest first. */
export async function listShadowSavepoints(git: IsolatedGit, sessionId: string): Promise<readonly ListedSnapshot[]> {
  const format = `--format=%H${FIELD}%P${FIELD}%cI${FIELD}%B${RECORD}`
  const args = ['log', '--first-parent', `--max-count=${MAX_SNAPSHOTS}`, format, refOf(sessionId), '--']
  let log: string
  try {
    log = await git.run(args)
  } catch (error) {
    if (isMissingRevision(error)) return []
    throw error
  }
  return log.split(RECORD).flatMap((record): ListedSnapshot[] => {
    const [commit = '', parents = '', time = '', ...body] = record.trimStart().split(FIELD)
    const parsed = parseSnapshotCommit(body.join(FIELD))
    if (!commit || !time || !parsed) return []
    return [{ ...parsed, commit, time, parentCount: parents.split(' ').filter(Boolean).length }]
  })
}

/** There is no commit yet, or no such ref. */
const isMissingRevision = (error: unknown) =>
  error instanceof GitExecError && /bad revision|unknown revision|does not have any commits/.test(error.stderr)

/** The ids of what these revisions name; undefined where there is no such thing. */
export async function resolveRevisions(
  git: IsolatedGit,
  revisions: readonly string[],
): Promise<readonly (string | undefined)[]> {
  const input = revisions.map((revision) => `${revision}\n`).join('')
  const answers = await git.run(['cat-file', '--batch-check=%(objectname)'], { input })
  return answers.split('\n').map((answer) => (/^[0-9a-f]+$/.test(answer) ? answer : undefined))
}

interface SavepointCommit {
  readonly tree: string
  readonly parent: string | undefined
  readonly message: string
}

/** Makes the tree the session's newest savepoint. Branches, index and files stay as they are. */
export async function commitTreeToSavepointRef(
  git: IsolatedGit,
  { sessionId, ...savepoint }: SavepointCommit & { readonly sessionId: string },
): Promise<string> {
  const commit = await commitTree(git, savepoint)
  await moveSavepointRef(git, sessionId, savepoint.parent, commit)
  return commit
}

export async function commitTree(git: IsolatedGit, { tree, parent, message }: SavepointCommit): Promise<string> {
  const parents = parent === undefined ? [] : ['-p', parent]
  const args = ['commit-tree', '--no-gpg-sign', tree, ...parents, '-F', '-']
  return (await git.run(args, { input: message, extraEnv: AUTHOR })).trim()
}

/** Fails when the newest savepoint is another one than `from`. */
export async function moveSavepointRef(
  git: IsolatedGit,
  sessionId: string,
  from: string | undefined,
  to: string,
): Promise<void> {
  // An empty old value: there must be none.
  await git.run(['update-ref', refOf(sessionId), to, from ?? ''])
}

export async function removeSavepoints(repoRoot: string, sessionId: string): Promise<void> {
  await isolatedGitExec(['update-ref', '-d', refOf(sessionId)], repoRoot)
}

export function refOf(sessionId: string): string {
  if (!/^[\w-]+$/.test(sessionId)) throw new Error('no such session')
  return SAVEPOINT_REF_NAMESPACE + sessionId
}
