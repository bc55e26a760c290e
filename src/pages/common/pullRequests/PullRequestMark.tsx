import type { SessionPullRequest } from '@marnu/maker-shared/channels'
import { useText } from '../../texts'
import { openPullRequest } from './openPullRequest'
import { describePullRequest, PullRequestIcon, usePullRequestStatus, usePullRequests } from './PullRequestIcon'
import styles from './pullRequests.module.css'

/** On the line of a session: the pull request that it named last. From the keyboard the line's menu opens it. */
export function PullRequestMark({ sessionId }: { readonly sessionId: string }) {
  const t = useText()
  const [latest] = usePullRequests(sessionId)
  const status = usePullRequestStatus(latest?.url)
  if (!latest) return null
  return (
    <button
      type="button"
      tabIndex={-1}
      className={styles.mark}
      aria-label={describePullRequest(latest, status, t)}
      onMouseDown={(event) => event.preventDefault()} // the list keeps the focus
      onClick={(event) => {
        event.stopPropagation()
        void openPullRequest(latest)
      }}
    >
      <PullRequestIcon status={status} size={13} />
    </button>
  )
}

const MOST_IN_DETAILS = 5

/** For the details of a session: what its line has no room for. */
export function PullRequestDetails({ sessionId }: { readonly sessionId: string }) {
  const all = usePullRequests(sessionId)
  return all.slice(0, MOST_IN_DETAILS).map((one) => <PullRequestLine key={one.url} pullRequest={one} />)
}

function PullRequestLine({ pullRequest }: { readonly pullRequest: SessionPullRequest }) {
  const t = useText()
  return <p>{describePullRequest(pullRequest, usePullRequestStatus(pullRequest.url), t)}</p>
}
