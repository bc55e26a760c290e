/*
 * Lays out the page of the session named in the route: header, conversation or a subagent's work,
 * open questions and composer. `SessionView` first turns away a guest whose link to the owner's
 * device is closed, and otherwise `OpenSession` activates the session in the store. The path in
 * `taskFocus` decides whether the timeline or a subagent is shown. The composer stays mounted in
 * both cases and is merely hidden, so the ref to it, through which quotes, answers and focus
 * travel, keeps working.
 */
import { projectFolderOf } from '@marnu/maker-shared/managedWorktrees'
import { baseName } from '@marnu/maker-shared/paths'
import { useEffect, useRef } from 'react'
import { flushSync } from 'react-dom'
import { useParams } from 'react-router'
import { Pane } from '../common/ContentBoundary'
import { useComputerOf } from '../common/computers'
import { MoveMark } from '../common/moves/MoveMark'
import { PullRequestLinks } from '../common/pullRequests'
import { GuestMark } from '../common/sharedTasks/GuestMark'
import { FindInConversation, HeaderContent, PaneMain } from '../frame'
import { isGuestIn, linkedDevices, sessionPlaces } from '../host'
import { ComputerInView } from '../stores/devices/ComputerInView'
import { sessionStore, useSession } from '../stores/sessions'
import { subagentRecordId } from '../stores/sessions/subagents'
import { taskFocus } from '../stores/sessions/taskFocus'
import { useText } from '../texts'
import { EmptyState } from '../ui/EmptyState'
import { useStore } from '../ui/useStore'
import { ChatMark } from './ChatMark'
import { Composer, type ComposerBoxHandle, QuoteSelection } from './composer'
import { ConversationMenu } from './conversationMenu'
import { PendingInteractions } from './interactions'
import { HistoryProvider } from './messageActions'
import styles from './SessionView.module.css'
import { TaskFocus } from './taskFocus/TaskFocus'
import { SessionTimeline } from './timeline'

/** One session: its conversation, what the agent asks, and the composer. */
export function SessionView() {
  const { sessionId = '' } = useParams()
  const t = useText()
  // Both parts must hold: a session of the user's own is never replaced by this notice, even when
  // a device is closed.
  const isOut = useStore(
    linkedDevices,
    () => isGuestIn(sessionId) && linkedDevices.isClosed(sessionPlaces.deviceOf(sessionId)),
  )
  return isOut ? (
    <PaneMain key={sessionId} className={styles.session}>
      <EmptyState title={t('devices.share.out')} text={t('devices.share.outText')} />
    </PaneMain>
  ) : (
    <OpenSession sessionId={sessionId} />
  )
}

function OpenSession({ sessionId }: { readonly sessionId: string }) {
  // Shared by all that hands text or focus to the composer. It is null until the box has mounted,
  // hence the `?.` at each use.
  const composer = useRef<ComposerBoxHandle>(null)
  // Undefined while the conversation is in view. Otherwise the last entry of the path is the
  // subagent shown, and the search in the page uses that one's record.
  const focused = useStore(taskFocus, (paths) => paths[sessionId])
  // The result of `activate` goes back to React, which takes a returned function as the cleanup
  // for a change of session or the end of the view. Braces around the body would lose it.
  useEffect(() => sessionStore.activate(sessionId), [sessionId])
  const title = useSession(sessionId, ({ row }) => row?.title ?? null)
  const isFocused = focused !== undefined
  // The work is done in the cleanup, so it runs when the focus on subagents ends. Depending on the
  // boolean and not on the path keeps it from running on a step from one subagent to another.
  // After 100 ms, `document.body` as the active element means that nothing else has taken the
  // focus.
  useEffect(() => {
    if (!isFocused) return
    // The line that led to the subagent takes the focus back, unless it was folded away meanwhile.
    return () => void setTimeout(() => document.activeElement === document.body && composer.current?.focus(), 100)
  }, [isFocused])
  // An element under `display: none` can't take the focus. `flushSync` has the composer visible
  // again before `quote` is called, where an ordinary update might render only afterwards.
  const quote = (text: string) => {
    // What a subagent said is quoted where the user writes, which is hidden until then. The next letter may be on its way.
    flushSync(() => taskFocus.close(sessionId))
    composer.current?.quote(text)
  }
  // The key makes React build everything below anew for another session, so no local state passes
  // over. The hooks and the ref of this component itself live on.
  return (
    <PaneMain key={sessionId} className={styles.session}>
      <HeaderContent>
        <SessionTitle sessionId={sessionId} />
        <MoveMark sessionId={sessionId} title={title} />
        <GuestMark sessionId={sessionId} title={title} />
        <ChatMark sessionId={sessionId} />
        <PullRequestLinks sessionId={sessionId} />
      </HeaderContent>
      <FindInConversation recordId={focused ? subagentRecordId(sessionId, focused.at(-1) ?? '') : sessionId} />
      {focused && (
        <Pane name="the work of a subagent">
          <TaskFocus sessionId={sessionId} path={focused} />
        </Pane>
      )}
      {!focused && (
        <Pane name="the conversation">
          <HistoryProvider sessionId={sessionId} focusText={() => composer.current?.focus()}>
            <SessionTimeline sessionId={sessionId} />
          </HistoryProvider>
        </Pane>
      )}
      <QuoteSelection onQuote={quote} />
      <ComputerInView value={sessionPlaces.deviceOf(sessionId)}>
        <div className={styles.foot}>
          <Pane name="a question of the agent">
            <PendingInteractions
              sessionId={sessionId}
              focusText={() => composer.current?.focus()}
              write={(text) => composer.current?.write(text)}
            />
          </Pane>
          {/* What is written there goes to the agent, and not to its subagent. */}
          <div style={{ display: focused ? 'none' : 'contents' }}>
            <Pane name="the composer">
              <Composer sessionId={sessionId} box={composer} />
            </Pane>
          </div>
        </div>
      </ComputerInView>
    </PaneMain>
  )
}

function SessionTitle({ sessionId }: { readonly sessionId: string }) {
  const t = useText()
  const row = useSession(sessionId, (state) => state.row)
  const computer = useComputerOf(sessionId)
  if (!row) return null
  // Only sessions of a project name their folder. With the folder `shop` on the computer `studio`
  // the header says `shop · studio`; without a project it says `studio`, and with neither the line
  // is left out. A computer's name goes before the bare id of a remote host.
  const folder = row.workspaceKind === 'project' ? row.workingDir : ''
  const place = [folder && baseName(projectFolderOf(folder)), computer?.name ?? row.remoteHostId]
    .filter(Boolean)
    .join(' · ')
  return (
    <>
      <h1 className={styles.title} dir="auto">
        {row.title || t('sessionList.untitled')}
      </h1>
      {place && (
        <span className={styles.folder} title={folder}>
          {place}
        </span>
      )}
      <ConversationMenu sessionId={sessionId} />
    </>
  )
}
