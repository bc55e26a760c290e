/*
 * Finds out through git what the current branch can be compared with, and which commits lie
 * between. `listBranchBaseCandidates` ranks the branches, `pickBranchBase` takes the requested one
 * or the first of that list, and `resolveBranchComparison` adds HEAD and the merge base. What is
 * missing for a comparison comes back as null with a warning, so the caller can still show the
 * rest. `listCommits` and `readCommitIdentity` read the commits themselves.
 */
import type { BranchBaseCandidate, BranchWarning, ReviewCommit } from '@marnu/maker-shared/channels'
import { MAX_BASE_CANDIDATES, MAX_LISTED_COMMITS, SUMMARY_MAX_STDOUT_BYTES } from './limits'
import type { Repository } from './repository'
import { isSafeBranchBaseRef, isSafeGitObjectOid } from './repositoryNames'

/** The branches that the current one can be compared with, the likeliest first. */
export async function listBranchBaseCandidates(
  repository: Repository,
  branch: string | null,
): Promise<readonly BranchBaseCandidate[]> {
  // `git config --get` ends with 1 when the key isn't set, so that code is allowed and gives an
  // empty name.
  const [output, initBranch] = await Promise.all([
    repository.read(['for-each-ref', `--format=${REF_FORMAT}`, 'refs/heads', 'refs/remotes'], {
      maxStdoutBytes: SUMMARY_MAX_STDOUT_BYTES,
    }),
    repository.read(['config', '--get', 'init.defaultBranch'], { allowedExitCodes: [0, 1] }),
  ])
  // Ref names can't contain spaces, so the split is unambiguous. An empty field still keeps its
  // place: without a symref two spaces follow each other, and the upstream stays fourth.
  const refs = output.split('\n').flatMap((line) => {
    const [fullRef = '', oid = '', target = '', upstream = ''] = line.split(' ')
    return fullRef ? { fullRef, oid, target, upstream } : []
  })
  const remoteDefault = refs.find(({ fullRef }) => fullRef === 'refs/remotes/origin/HEAD')?.target
  const upstream = refs.find(({ fullRef }) => fullRef === `refs/heads/${branch}`)?.upstream
  // When `origin/HEAD` points to `refs/remotes/origin/develop`, only `develop` counts as the
  // default. The usual names are a guess for repositories where it is absent.
  const defaultNames = remoteDefault ? [withoutRemote(remoteDefault)] : [initBranch.trim(), 'main', 'master']
  const oids = new Map(refs.map(({ fullRef, oid }) => [fullRef, oid]))
  // Leaves out the HEAD pointers, which only repeat another branch, and the current branch, which
  // can't be its own base.
  return refs
    .filter(({ fullRef, oid }) => !fullRef.endsWith('/HEAD') && oid && fullRef !== `refs/heads/${branch}`)
    .map(({ fullRef, oid }): BranchBaseCandidate => {
      const isLocal = fullRef.startsWith('refs/heads/')
      const refName = shortRefFromFullRef(fullRef)
      // Only local branches have a counterpart. If `main` and `origin/main` stand at different
      // commits, the local one is marked as possibly stale.
      const counterpart = isLocal ? oids.get(`refs/remotes/origin/${refName}`) : undefined
      // The first match wins, so a branch that is both the remote's default and the upstream is a
      // `remote-default`.
      const kind =
        fullRef === remoteDefault ? 'remote-default' : fullRef === upstream ? 'upstream' : isLocal ? 'local' : 'remote'
      const isDefaultBranch = defaultNames.includes(isLocal ? refName : withoutRemote(fullRef))
      return {
        refName,
        fullRef,
        oid,
        kind,
        isDefaultBranch,
        staleRisk: counterpart !== undefined && counterpart !== oid,
      }
    })
    .toSorted((one, other) => rankOf(one, defaultNames) - rankOf(other, defaultNames))
    .slice(0, MAX_BASE_CANDIDATES)
}

/**
 * The order must match the destructuring in `listBranchBaseCandidates`. The symref is filled only
 * for refs that point to another ref, such as `origin/HEAD`.
 */
const REF_FORMAT = '%(refname) %(objectname) %(symref) %(upstream)'

/**
 * Keeps the name of the remote: `refs/remotes/origin/main` becomes `origin/main`.
 */
function shortRefFromFullRef(fullRef: string): string {
  return fullRef.replace(/^refs\/(?:heads|remotes)\//, '')
}

/**
 * Drops the remote as well, but only the first part: `refs/remotes/origin/feature/x` becomes
 * `feature/x`.
 */
function withoutRemote(fullRef: string): string {
  return fullRef.replace(/^refs\/remotes\/[^/]+\//, '')
}

/** What the remote calls its default comes first, then what is usually called so, remote before local. */
function rankOf({ kind, isDefaultBranch, refName }: BranchBaseCandidate, defaultNames: readonly string[]): number {
  if (kind === 'remote-default') return 0
  const place = defaultNames.findIndex((name) => refName === name || refName.endsWith(`/${name}`))
  // Without `origin/HEAD`, `main` is at place 1, so `origin/main` gets 1 + 2 = 3 and the local
  // `main` 4, while `master` gets 5 and 6. The other branches start at 100 and so come after every
  // default.
  if (isDefaultBranch) return 1 + place * 2 + (kind === 'local' ? 1 : 0)
  return kind === 'upstream' ? 100 : kind === 'local' ? 101 : 102
}

interface Picked {
  readonly refName: string
  readonly oid: string
  readonly warning: BranchWarning | null
}

/** The base that was asked for, or the likeliest one with a word about that. */
export async function pickBranchBase(
  repository: Repository,
  candidates: readonly BranchBaseCandidate[],
  requested: string | null,
): Promise<Picked | null> {
  if (requested !== null) {
    // An invalid name and an unknown branch are treated alike: both fall through to the likeliest
    // candidate, with a warning that names the request.
    const oid = await resolveBranchBaseCommitOid(repository, requested).catch(() => null)
    if (oid !== null) return { refName: requested, oid, warning: null }
  }
  const [likeliest] = candidates
  if (!likeliest) return null
  const message = `Base branch ${requested} is not available`
  const warning = requested === null ? null : ({ code: 'base-missing', message, requestedBaseRef: requested } as const)
  return { refName: likeliest.refName, oid: likeliest.oid, warning }
}

/** A branch of a remote goes before a local one with the same name. */
export async function resolveBranchBaseCommitOid(repository: Repository, ref: string): Promise<string> {
  if (!isSafeBranchBaseRef(ref)) throw new Error('invalid branch base ref')
  // For `origin/main` the first form fits, for a local `main` usually the second. The bare name
  // comes last and lets tags and commit ids resolve too.
  for (const candidate of [`refs/remotes/${ref}`, `refs/heads/${ref}`, ref]) {
    const oid = await resolveCommit(repository, candidate)
    if (oid) return oid
  }
  throw new Error(`base branch is unavailable: ${ref}`)
}

export async function resolveCommit(repository: Repository, name: string): Promise<string | null> {
  // `^{commit}` follows an annotated tag to its commit and fails for objects that lead to none.
  // Any failure of the command ends as null.
  const output = await repository.read(['rev-parse', '--verify', '--quiet', `${name}^{commit}`]).catch(() => '')
  return isSafeGitObjectOid(output.trim()) ? output.trim() : null
}

export interface BranchComparison {
  readonly baseRef: string | null
  readonly baseOid: string | null
  readonly headOid: string | null
  readonly mergeBaseOid: string | null
  readonly warning: BranchWarning | null
}

export async function resolveBranchComparison(
  repository: Repository,
  candidates: readonly BranchBaseCandidate[],
  requested: string | null,
): Promise<BranchComparison> {
  const [base, headOid] = await Promise.all([
    pickBranchBase(repository, candidates, requested),
    resolveCommit(repository, 'HEAD'),
  ])
  const ends = { baseRef: base?.refName ?? null, baseOid: base?.oid ?? null, headOid, mergeBaseOid: null }
  // Checked before the base, so a branch without commits is reported as such even if there are no
  // candidates either.
  if (headOid === null) return { ...ends, warning: UNBORN }
  if (!base) return { ...ends, warning: NO_CANDIDATES }
  // Git fails here when the histories share no commit. The empty output then leads to the warning
  // below, which takes the place of one about the base.
  const mergeBaseOid = (await repository.read(['merge-base', base.oid, headOid]).catch(() => '')).trim()
  if (isSafeGitObjectOid(mergeBaseOid)) return { ...ends, mergeBaseOid, warning: base.warning }
  const message = `No merge base found for ${base.refName} and HEAD`
  return { ...ends, warning: { code: 'merge-base-missing', message } }
}

const UNBORN: BranchWarning = { code: 'unborn', message: 'Current branch has no commits yet' }
const NO_CANDIDATES: BranchWarning = { code: 'no-base-candidates', message: 'No base branch candidates found' }

/** The commits that the second has and the first has not, newest first. Without a first one: all. */
export async function listCommits(
  repository: Repository,
  from: string | null,
  to: string,
  limit = MAX_LISTED_COMMITS,
): Promise<readonly ReviewCommit[]> {
  // The closing `--` makes git read the range as a revision and not as a path. `%s` puts the
  // subject on one line, so each line is one commit, with its fields parted by NUL.
  const output = await repository.read(
    [
      ...['log', '--no-decorate', '--no-show-signature', '--no-color', `--max-count=${limit}`],
      ...['--format=%H%x00%cI%x00%s', from === null ? to : `${from}..${to}`, '--'],
    ],
    { maxStdoutBytes: SUMMARY_MAX_STDOUT_BYTES },
  )
  return output.split('\n').flatMap((line) => {
    const [oid = '', committedAt = '', ...subject] = line.split('\0')
    return oid ? { oid, committedAt, subject: subject.join('\0') } : []
  })
}

export interface CommitIdentity {
  readonly oid: string
  /** Null for the first commit. A merge is compared with the branch it went into. */
  readonly firstParentOid: string | null
}

export async function readCommitIdentity(repository: Repository, commitOid: string): Promise<CommitIdentity> {
  // Only a plain object id gets through, so the text can't be read as an option or a range.
  if (!isSafeGitObjectOid(commitOid)) throw new Error('invalid commit oid')
  const output = await repository.read(['rev-list', '--parents', '-n', '1', commitOid, '--'])
  // Git prints the commit and then its parents: `c p1 p2` for a merge gives `p1`, and a lone `c`
  // gives null.
  const [oid = commitOid, firstParentOid = null] = output.trim().split(/\s+/)
  return { oid, firstParentOid }
}
