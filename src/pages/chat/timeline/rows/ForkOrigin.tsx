import { sessionHref } from '@marnu/maker-shared/references/hrefs'
import { nameSession } from '../../../common/nameSession'
import { SessionLink } from '../../../markdown'
import { useSession } from '../../../stores/sessions'
import { useText } from '../../../texts'
import styles from './message.module.css'

/** Where this session has left another one, and the way back to it. */
export function ForkOrigin({ sessionId }: { readonly sessionId: string }) {
  const t = useText()
  const parentId = useSession(sessionId, ({ row }) => row?.parentSessionId)
  if (!parentId) return null
  const href = sessionHref({ sessionId: parentId })
  return (
    <p className={styles.divider}>
      <span>
        {t('chat.fork.origin')} <SessionLink href={href}>{nameSession(href)}</SessionLink>
      </span>
    </p>
  )
}
