import { baseName } from '@marnu/maker-shared/paths'
import { useEffect, useRef } from 'react'
import { useParams } from 'react-router'
import { HeaderContent, PaneMain } from '../frame'
import { sessionStore, useSession } from '../stores/sessions'
import { useText } from '../texts'
import { Pane } from './ContentBoundary'
import { Composer, type ComposerBoxHandle, QuoteSelection } from './composer'
import { PendingInteractions } from './interactions'
import { HistoryProvider } from './messageActions'
import styles from './SessionView.module.css'
import { SessionTimeline } from './timeline'

/** One session: its conversation, what the agent asks, and the composer. */
export function SessionView() {
  const { sessionId = '' } = useParams()
  const composer = useRef<ComposerBoxHandle>(null)
  useEffect(() => sessionStore.activate(sessionId), [sessionId])
  return (
    <PaneMain key={sessionId} className={styles.session}>
      <HeaderContent>
        <SessionTitle sessionId={sessionId} />
      </HeaderContent>
      <Pane name="the conversation">
        <HistoryProvider sessionId={sessionId} focusText={() => composer.current?.focus()}>
          <SessionTimeline sessionId={sessionId} />
        </HistoryProvider>
      </Pane>
      <QuoteSelection onQuote={(text) => composer.current?.quote(text)} />
      <div className={styles.foot}>
        <Pane name="a question of the agent">
          <PendingInteractions sessionId={sessionId} focusText={() => composer.current?.focus()} />
        </Pane>
        <Pane name="the composer">
          <Composer sessionId={sessionId} box={composer} />
        </Pane>
      </div>
    </PaneMain>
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
          {baseName(folder)}
        </span>
      )}
    </>
  )
}
