/*
 * Shows a line with a link to the session this one was forked from, and nothing when there is no
 * parent.
 */
import { sessionHref } from '@marnu/maker-shared/references/hrefs'
import { useSessionName } from '../../../common/nameSession'
import { SessionLink } from '../../../markdown'
import { useSession } from '../../../stores/sessions'
import { useText } from '../../../texts'
import styles from './message.module.css'

/** Where this session has left another one, and the way back to it. */
export function ForkOrigin({ sessionId }: { readonly sessionId: string }) {
  const parentId = useSession(sessionId, ({ row }) => row?.parentSessionId)
  return parentId ? <Origin href={sessionHref({ sessionId: parentId })} /> : null
}

/**
 * A component of its own, because useSessionName is a hook and needs an href, which exists only
 * once a parent is known.
 */
function Origin({ href }: { readonly href: string }) {
  const t = useText()
  const name = useSessionName(href)
  return (
    <p className={styles.divider}>
      <span>
        {t('chat.fork.origin')} <SessionLink href={href}>{name}</SessionLink>
      </span>
    </p>
  )
}
