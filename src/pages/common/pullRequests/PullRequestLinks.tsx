/*
 * Shows the pull requests of one session as a button for the latest and a +n menu for the rest.
 * Mounting asks the session's bridge to scan it, while the list itself comes from the store
 * through usePullRequests. Each link and each menu icon follows the status of its own pull
 * request, and a click opens it through openPullRequest.
 */
import type { SessionPullRequest } from '@marnu/maker-shared/channels'
import { Check, LoaderCircle, X } from 'lucide-react'
import { useEffect } from 'react'
import { bridgeOf } from '../../host'
import { createPageLogger } from '../../log'
import { useText } from '../../texts'
import { Menu } from '../../ui/Menu'
import { Tooltip } from '../../ui/Tooltip'
import { openPullRequest } from './openPullRequest'
import { describePullRequest, PullRequestIcon, usePullRequestStatus, usePullRequests } from './PullRequestIcon'
import styles from './pullRequests.module.css'

const log = createPageLogger('pull-requests')
const CHECKS = { passed: Check, failed: X, running: LoaderCircle } as const

/** The pull requests that a session names: the latest in sight, the others in a menu. */
export function PullRequestLinks({ sessionId }: { readonly sessionId: string }) {
  const t = useText()
  const [latest, ...others] = usePullRequests(sessionId)
  // Runs even when no pull request is known yet, since the early return comes after it. A failed
  // scan is only logged, and the links go on showing what the store has.
  useEffect(() => {
    bridgeOf(sessionId)
      .pullRequests.scan(sessionId)
      .catch((failure) => log.warn('a session was not looked through', failure))
  }, [sessionId])
  if (!latest) return null
  return (
    <span className={styles.links}>
      <PullRequestLink pullRequest={latest} />
      {others.length > 0 && (
        <Menu
          align="end"
          entries={others.map((other) => ({
            label: t('pullRequest.name', { repo: other.repo, number: other.prNumber }),
            icon: <FollowedIcon pullRequest={other} />,
            onSelect: () => void openPullRequest(other),
          }))}
        >
          <button type="button" className={styles.link} aria-label={t('pullRequest.more', { count: others.length })}>
            +{others.length}
          </button>
        </Menu>
      )}
    </span>
  )
}

/**
 * The same description serves as tooltip and accessible name, because the button itself shows just
 * icons and a number.
 */
function PullRequestLink({ pullRequest }: { readonly pullRequest: SessionPullRequest }) {
  const t = useText()
  const status = usePullRequestStatus(pullRequest.url)
  const description = describePullRequest(pullRequest, status, t)
  // The check icon appears only while the state is open and checks are reported, the same
  // condition under which the description names them.
  const CheckIcon = status?.state === 'open' && status.checks ? CHECKS[status.checks] : null
  return (
    <Tooltip text={description}>
      <button
        type="button"
        className={styles.link}
        aria-label={description}
        onClick={() => void openPullRequest(pullRequest)}
      >
        <PullRequestIcon status={status} size={14} />#{pullRequest.prNumber}
        {CheckIcon && <CheckIcon size={12} className={styles.checks} data-checks={status?.checks} />}
      </button>
    </Tooltip>
  )
}

/**
 * A component of its own because the status comes from a hook, which can't be called inside the
 * map over a list of changing length.
 */
function FollowedIcon({ pullRequest }: { readonly pullRequest: SessionPullRequest }) {
  return <PullRequestIcon status={usePullRequestStatus(pullRequest.url)} size={14} />
}
