/*
 * Reads pull requests and their states from the shared store and shows them as an icon or a line
 * of text. Components get the list with usePullRequests, then pass each url to
 * usePullRequestStatus, which also keeps that url followed while they are mounted. The icon and
 * the text both go through kindOf, so they agree on the state.
 */
import type { PullRequestStatus, SessionPullRequest } from '@marnu/maker-shared/channels'
import { GitMerge, GitPullRequest, GitPullRequestClosed, GitPullRequestDraft } from 'lucide-react'
import { useEffect } from 'react'
import { pullRequests } from '../../stores/pullRequests'
import type { Translate } from '../../texts'
import { useStore } from '../../ui/useStore'
import styles from './pullRequests.module.css'

type PullRequestKind = 'open' | 'draft' | 'merged' | 'closed' | 'unknown'

const ICONS = {
  open: GitPullRequest,
  draft: GitPullRequestDraft,
  merged: GitMerge,
  closed: GitPullRequestClosed,
  unknown: GitPullRequest,
} as const satisfies Record<PullRequestKind, unknown>

/**
 * One shared array, so a session without pull requests gets the same reference on each read; a new
 * one would look like a change.
 */
const none: readonly SessionPullRequest[] = []

/** The pull requests that the session names, the last named first. */
export const usePullRequests = (sessionId: string): readonly SessionPullRequest[] =>
  useStore(pullRequests, ({ bySession }) => bySession[sessionId] ?? none)

/** Undefined until GitHub was asked; null when it doesn't tell. */
export function usePullRequestStatus(url: string | undefined): PullRequestStatus | null | undefined {
  // What follow returns becomes the effect's cleanup, run when the url changes or the component
  // unmounts. Without a url nothing is followed.
  useEffect(() => (url === undefined ? undefined : pullRequests.follow(url)), [url])
  return useStore(pullRequests, ({ statuses }) => (url === undefined ? undefined : statuses[url]))
}

/** In the colour of its state, with a dot for checks that have failed. */
export function PullRequestIcon({
  status,
  size,
}: {
  readonly status: PullRequestStatus | null | undefined
  readonly size: number
}) {
  const kind = kindOf(status)
  const Icon = ICONS[kind]
  // Failed checks are marked only while the pull request is open or a draft; after that the dot
  // stays away.
  const failed = (kind === 'open' || kind === 'draft') && status?.checks === 'failed'
  return (
    <span className={styles.icon} data-state={kind} data-failed={failed || undefined}>
      <Icon size={size} />
    </span>
  )
}

/** All that is known of it, on one line. */
export function describePullRequest(
  { repo, prNumber }: SessionPullRequest,
  status: PullRequestStatus | null | undefined,
  t: Translate,
): string {
  // Parts that don't apply come out as false, null, undefined or empty and are filtered out before
  // joining. With no status only the name and the unknown state remain.
  const parts = [
    t('pullRequest.name', { repo, number: prNumber }),
    status?.title,
    t(`pullRequest.state.${kindOf(status)}`),
    status?.state === 'open' && status.checks && t(`pullRequest.checks.${status.checks}`),
    Boolean(status?.unresolved_count) && t('pullRequest.unresolved', { count: status?.unresolved_count ?? 0 }),
  ]
  return parts.filter(Boolean).join(' · ')
}

/**
 * merged is asked before state, so a merged pull request whose state is closed still counts as
 * merged. A state other than open or closed gives unknown.
 */
function kindOf(status: PullRequestStatus | null | undefined): PullRequestKind {
  if (!status) return 'unknown'
  if (status.merged) return 'merged'
  if (status.state !== 'open') return status.state === 'closed' ? 'closed' : 'unknown'
  return status.draft ? 'draft' : 'open'
}
