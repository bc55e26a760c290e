import type { AheadBehind } from '@marnu/maker-shared/channels'
import type { Repository } from './repository'
import { GitReviewPushError } from './writeErrors'

export interface PushTarget {
  readonly remote: string
  /** What the push changes on the remote. */
  readonly remoteRef: string
  /** Where this computer remembers it. */
  readonly trackingRef: string
  readonly hasUpstream: boolean
}

/**
 * Where a branch is pushed to. An upstream with another name is only where the branch began, as git itself takes it
 * unless `push.default` says otherwise: a feature branch made from "origin/main" never goes to "main".
 */
export const resolvePushTarget = async (repository: Repository, branch: string): Promise<PushTarget> =>
  targetIn(await readPushConfig(repository), branch)

function targetIn(config: PushConfig, branch: string): PushTarget {
  const ownRef = `refs/heads/${branch}`
  const remote = config.get(`branch.${branch}.remote`)
  const merge = config.get(`branch.${branch}.merge`)
  const chosen = config.get(`branch.${branch}.pushremote`) ?? config.get('remote.pushdefault')
  const isTarget = merge === ownRef || /^(?:upstream|tracking)$/.test(config.get('push.default') ?? '')
  if (remote && remote !== '.' && merge && isTarget && (chosen ?? remote) === remote) {
    return { remote, remoteRef: merge, trackingRef: trackingRefOf(remote, merge), hasUpstream: true }
  }
  const remotes = [...config.keys()].flatMap((key) => /^remote\.(.+)\.url$/s.exec(key)?.[1] ?? [])
  const found = resolveFirstPushRemote(remotes, chosen)
  return { remote: found, remoteRef: ownRef, trackingRef: trackingRefOf(found, ownRef), hasUpstream: false }
}

function resolveFirstPushRemote(remotes: readonly string[], configured: string | undefined): string {
  const refuse = (why: string) => {
    throw new GitReviewPushError(why, { kind: 'no-remote' })
  }
  if (configured !== undefined && !remotes.includes(configured)) refuse(`git remote ${configured} is not configured`)
  if (!remotes.length) refuse('no git remote is configured')
  if (configured === undefined && !remotes.includes('origin')) refuse('push remote origin is not configured')
  return configured ?? 'origin'
}

type PushConfig = ReadonlyMap<string, string>

/** All that git's configuration says of branches and remotes. Only names of branches and remotes keep their capitals. */
export async function readPushConfig(repository: Repository): Promise<PushConfig> {
  const keys = '^(branch|remote|push)\\.'
  const output = await repository.read(['config', '--null', '--get-regexp', keys], { allowedExitCodes: [0, 1] })
  return new Map(
    output.split('\0').map((entry) => {
      const end = entry.indexOf('\n')
      return end < 0 ? [entry, ''] : [entry.slice(0, end), entry.slice(end + 1)]
    }),
  )
}

function trackingRefOf(remote: string, remoteRef: string): string {
  return `refs/remotes/${remote}/${remoteRef.replace(/^refs\/heads\//, '')}`
}

/**
 * How far the branch is from where it is pushed to. Without such a branch there is no upstream. Git has counted already
 * when that is the branch's own upstream.
 */
export async function readAheadBehind(
  repository: Repository,
  config: PushConfig,
  branch: string | null,
  counted: AheadBehind,
): Promise<AheadBehind> {
  const none = { ahead: 0, behind: 0, upstream: null }
  const target = branch === null ? null : findTarget(config, branch)
  if (!target) return none
  const upstream = target.trackingRef.replace(/^refs\/remotes\//, '')
  if (counted.upstream === upstream) return counted
  const range = `${target.trackingRef}...refs/heads/${branch}`
  const output = await repository.read(['rev-list', '--left-right', '--count', range, '--']).catch(() => '')
  const [, behind, ahead] = /^(\d+)\s+(\d+)/.exec(output) ?? []
  return behind === undefined ? none : { ahead: Number(ahead), behind: Number(behind), upstream }
}

export const hasPushTarget = (config: PushConfig, branch: string | null): boolean =>
  branch !== null && findTarget(config, branch) !== null

function findTarget(config: PushConfig, branch: string): PushTarget | null {
  try {
    return targetIn(config, branch)
  } catch {
    return null // there is no remote for it
  }
}
