/*
 * Lists the browser pages that the calls within a timeline item have used, each as a button that
 * opens its tab in the sidebar. The pages are derived from the item's activities, and a failure to
 * open one goes through tellFailure.
 */
import { Globe } from 'lucide-react'
import { useMemo } from 'react'
import { sidebarTabPanel } from '../../../common/sidebarTabPanel'
import { tellFailure } from '../../../common/tellFailure'
import { visibleText } from '../../../common/visibleText'
import { useMarkdownPlace } from '../../../markdown'
import { useText } from '../../../texts'
import chips from '../../../ui/inlineChip.module.css'
import { activitiesOf } from '../model/activities'
import type { TimelineItem } from '../model/timelineItems'
import { usedPages } from '../model/usedPages'
import styles from './details.module.css'

/** Leads from the agent's work to the pages that it has used, however far that work is folded. */
export function UsedPages({ item }: { readonly item: TimelineItem }) {
  const t = useText()
  const { sessionId } = useMarkdownPlace()
  // Gathering the pages walks through the item's activities, so it is repeated only when the item
  // changes. Streaming exists for work groups alone; other items count as finished.
  const pages = useMemo(() => {
    const isStreaming = item.type === 'work_group' && item.isStreaming
    return usedPages(activitiesOf([item], isStreaming).map(({ call }) => call))
  }, [item])
  // Opening a tab needs a session, so without one the list is left out even if there are pages.
  if (!sessionId || !pages.length) return null
  return (
    <ul className={styles.files} aria-label={t('chat.work.usedPages')}>
      {pages.map(({ tabId, url, title }) => (
        <li key={tabId}>
          <button
            type="button"
            className={chips.mention}
            title={visibleText(url)}
            onClick={() => void tellFailure(() => sidebarTabPanel.call(sessionId, tabId, url))}
          >
            <Globe size={12} />
            <span>{visibleText(title || url)}</span>
          </button>
        </li>
      ))}
    </ul>
  )
}
