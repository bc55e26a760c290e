import { sessionStore } from '../stores/sessions'
import { sessionActivity } from '../stores/sessions/sessionActivity'
import { sessionList } from '../stores/sessions/sessionList'
import { useText } from '../texts'
import { useStore } from '../ui/useStore'
import styles from './NewsDot.module.css'

export type News = 'needs-interaction' | 'completed'

/** What most wants to be seen of the sessions that the window doesn't show, and the name of a button that leads to them. */
export function useSessionNews(): { readonly news: News | undefined; readonly nameWithNews: (name: string) => string } {
  const t = useText()
  const rows = useStore(sessionList, (list) => list.rows)
  const viewed = useStore(sessionStore.viewed)
  const news = useStore(sessionActivity, (phases): News | undefined => {
    const isAny = (...wanted: readonly string[]) =>
      rows.some(({ id }) => wanted.includes(phases[id] ?? '') && !viewed.includes(id))
    return isAny('needs-interaction') ? 'needs-interaction' : isAny('error', 'completed') ? 'completed' : undefined
  })
  return { news, nameWithNews: (name) => (news ? `${name} – ${t(`sessionList.phases.${news}`)}` : name) }
}

/** In the corner of a button that is positioned. */
export const NewsDot = ({ news }: { readonly news: News }) => <span className={styles.dot} data-news={news} />
