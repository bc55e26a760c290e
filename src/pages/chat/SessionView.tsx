import { baseName } from '@marnu/maker-shared/paths'
import { useEffect, useRef } from 'react'
import { useParams } from 'react-router'
import { HeaderContent } from '../frame'
import { sessionStore, useSession } from '../stores/sessions'
import { useText } from '../texts'
import { Composer, type ComposerBoxHandle, QuoteSelection } from './composer'
import { PendingInteractions } from './interactions'
import styles from './SessionView.module.css'
import { SessionTimeline } from './timeline'

/** One session: its conversation, what the agent asks, and the composer. */
export function SessionView() {
  const { sessionId = '' } = useParams()
  const composer = useRef<ComposerBoxHandle>(null)
  useEffect(() => sessionStore.activate(sessionId), [sessionId])
  return (
    <main
      key={sessionId}
      className={styles.session}
      onKeyDown={(event) => {
        // Who begins to write anywhere else means the composer. The letter follows the focus.
        const isLetter =
          event.key.length === 1 && event.key !== ' ' && !event.ctrlKey && !event.metaKey && !event.altKey
        const isField = (event.target as Element).closest('input, textarea, [contenteditable="true"], [role="dialog"]')
        if (isLetter && !isField) composer.current?.focus()
      }}
    >
      <HeaderContent>
        <SessionTitle sessionId={sessionId} />
      </HeaderContent>
      <SessionTimeline sessionId={sessionId} />
      <QuoteSelection onQuote={(text) => composer.current?.quote(text)} />
      <div className={styles.foot}>
        <PendingInteractions sessionId={sessionId} focusText={() => composer.current?.focus()} />
        <Composer sessionId={sessionId} box={composer} />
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
          {baseName(folder)}
        </span>
      )}
    </>
  )
}
