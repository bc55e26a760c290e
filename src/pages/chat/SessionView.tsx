import { useEffect } from 'react'
import { useParams } from 'react-router'
import { HeaderContent } from '../shell/frame/ContentHeader'
import { sessionStore, useSession } from '../stores/sessions'
import { useText } from '../texts'
import { Composer } from './composer'
import { PendingInteractions } from './interactions'
import styles from './SessionView.module.css'
import { SessionTimeline } from './timeline'

/** One session: its conversation, what the agent asks, and the composer. */
export function SessionView() {
  const { sessionId = '' } = useParams()
  useEffect(() => sessionStore.activate(sessionId), [sessionId])
  return (
    <main key={sessionId} className={styles.session}>
      <HeaderContent>
        <SessionTitle sessionId={sessionId} />
      </HeaderContent>
      <SessionTimeline sessionId={sessionId} />
      <div className={styles.foot}>
        <PendingInteractions sessionId={sessionId} />
        <Composer sessionId={sessionId} />
      </div>
    </main>
  )
}

function SessionTitle({ sessionId }: { readonly sessionId: string }) {
  const t = useText()
  const row = useSession(sessionId, (state) => state.row)
  if (!row) return null
  const folder = row.workspaceKind === 'project' ? row.workingDir : ''
  return (
    <>
      <h1 className={styles.title}>{row.title || t('sessionList.untitled')}</h1>
      {folder && (
        <span className={styles.folder} title={folder}>
          {folder.split(/[\\/]/).filter(Boolean).at(-1)}
        </span>
      )}
    </>
  )
}
