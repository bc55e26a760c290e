import { GitPullRequest } from 'lucide-react'
import { pullRequests } from '../../stores/pullRequests'
import type { Translate } from '../../texts'
import type { MenuEntry } from '../../ui/Menu'
import { openPullRequest } from './openPullRequest'

/** For the menu of a session: the pull request that its line shows. */
export function pullRequestEntries(sessionId: string, t: Translate): readonly MenuEntry[] {
  const latest = pullRequests.getSnapshot().bySession[sessionId]?.[0]
  if (!latest) return []
  return [
    {
      label: t('pullRequest.open', { number: latest.prNumber }),
      icon: <GitPullRequest size={14} />,
      onSelect: () => void openPullRequest(latest),
    },
  ]
}
