import { useEffect } from 'react'
import { scheduleProposals } from '../common/scheduleProposals'
import { visibleText } from '../common/visibleText'
import { hostBridge } from '../host'
import { translate } from '../texts'
import { notices } from '../ui/notices'

/** A plug-in proposes a schedule. Who wants it is led to the screen for them, and makes it there. */
export function useScheduleProposals(openSchedules: () => void): void {
  useEffect(
    () =>
      hostBridge.ghostJobs.onScheduleDraft((proposal) => {
        if (proposal.windowId !== hostBridge.windowId) return
        const [name, schedule] = [visibleText(proposal.name), visibleText(proposal.draft.name)]
        notices.info(translate('ghostNews.proposed', { name, schedule }), {
          label: translate('ghostNews.look'),
          onSelect() {
            scheduleProposals.offer(proposal)
            openSchedules()
          },
        })
      }),
    [openSchedules],
  )
}
