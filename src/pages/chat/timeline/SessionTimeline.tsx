/*
 * Draws a conversation as a virtual list that can hold on to its end while messages stream in.
 * SessionTimeline waits for an awaited place and mounts a new Timeline for each visit. Timeline
 * projects the messages into items and the items into rows, which the virtualizer places by
 * estimated and then measured height. After each commit the view is moved to the end if the reader
 * follows it; sending a message or the jump button starts that again. RowContent picks the
 * component for a row, and the working and error rows read the store themselves, so they change
 * without a new row.
 */
import { lastFailure, readFailure } from '@marnu/maker-shared/turnFailures'
import { useVirtualizer } from '@tanstack/react-virtual'
import { memo, useCallback, useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react'
import { ContentBoundary, Pane, UndrawnMessage } from '../../common/ContentBoundary'
import { useComputerOf } from '../../common/computers'
import { showFailure } from '../../common/tellFailure'
import { FileViewer, MarkdownPlaceProvider } from '../../markdown'
import { HISTORY_NOT_LOADED, sendsElsewhere, sessionStore, shownPart, useSession } from '../../stores/sessions'
import { awaitedPlaces, conversationVisits, showBeginning } from '../../stores/sessions/messagePlaces'
import { addressOf } from '../../stores/sessions/subagents'
import { useText } from '../../texts'
import { Spinner } from '../../ui/Spinner'
import { useStore } from '../../ui/useStore'
import { RecordContext } from '../taskFocus/recordContext'
import { useBackgroundTasks } from '../taskFocus/useBackgroundTasks'
import { TurnChanges } from '../turnChanges'
import { Announcements } from './Announcements'
import { LatestJumpButton, PrevMessageJumpButton } from './JumpButtons'
import { createPlanMemo } from './model/currentPlan'
import { containsMessage } from './model/timelineItems'
import { createTimelineMemo } from './model/timelineMemo'
import {
  estimateHeight,
  previousUserMessage,
  runningActivity,
  type TimelineRow,
  timelineRows,
  withForkOrigin,
  wordsOf,
} from './model/timelineRows'
import { collectTimelineGalleryImages } from './model/toolPictures'
import { OpenStateContext } from './openState'
import { BackgroundWork } from './rows/BackgroundWork'
import { CurrentPlan } from './rows/CurrentPlan'
import { ErrorNotice } from './rows/ErrorNotice'
import { ForkOrigin } from './rows/ForkOrigin'
import { WorkCards } from './rows/GhostCards'
import { MessageRow } from './rows/MessageRow'
import { UsedPages } from './rows/UsedPages'
import { WorkingIndicator } from './rows/WorkingIndicator'
import { WorkItem } from './rows/WorkRows'
import styles from './timeline.module.css'
import { useFollowing } from './useFollowing'
import { useLoadMore } from './useLoadMore'
import { useFoundMessage, useLastPlace, useReadingPlace } from './useReadingPlace'
import { useUnfolded } from './useUnfolded'
import { useWholePlan } from './useWholePlan'

/** The conversation of one session, or of one of its subagents, as the user reads it. */
export function SessionTimeline({ sessionId }: { readonly sessionId: string }) {
  // The count is part of the key below: when it goes from 0 to 1, "s 0" becomes "s 1" and React
  // mounts a new Timeline. Its refs, memos and reading place then start afresh, although the
  // session is the same.
  const visit = useStore(conversationVisits, (visits) => visits[sessionId] ?? 0)
  const isAwaited = useStore(awaitedPlaces, (ids) => ids.has(sessionId))
  // Timeline is not mounted at all while its place is awaited, so none of its hooks run before
  // that place is known.
  if (isAwaited) return <div className={styles.frame} />
  return (
    <RecordContext value={sessionId}>
      <Timeline key={`${sessionId} ${visit}`} sessionId={sessionId} />
    </RecordContext>
  )
}

function Timeline({ sessionId }: { readonly sessionId: string }) {
  const t = useText()
  const messages = useSession(sessionId, (state) => shownPart(state).messages)
  // What goes on at the end is no part of an excerpt.
  const isExcerpt = useSession(sessionId, (state) => state.excerpt !== null)
  // What can't leave for another computer doesn't work there yet.
  const isWaiting = useStore(sendsElsewhere, (waiting) => waiting.has(sessionId))
  // The hook stands first in the chain: behind isExcerpt or isWaiting a short circuit would skip
  // it in some renders, which React does not allow. The projection and the rows get this value,
  // not the raw status.
  const isRunning = useSession(sessionId, (state) => state.status.isRunning) && !isExcerpt && !isWaiting
  const historyLoaded = useSession(sessionId, (state) => state.historyLoaded)
  const hasOlder = useSession(sessionId, (state) => shownPart(state).hasMoreMessages)
  // Said beside the composer, and it ends by itself.
  const isAway = useComputerOf(addressOf(sessionId).sessionId)?.isOnline === false
  // Only the missing history of a computer known to be offline is left out. Any other reason still
  // counts while it is offline, and so does missing history while isOnline is true or unknown.
  const hasError =
    useSession(sessionId, ({ error }) => error !== null && !(isAway && error.reason === HISTORY_NOT_LOADED)) &&
    !isExcerpt
  // A session with a remoteHostId gives null even if its row names a folder, so that path reaches
  // neither the markdown nor the picture list.
  const workingDir = useSession(sessionId, ({ row }) => (row?.remoteHostId ? null : (row?.workingDir ?? null)))
  // Passed without being called, so that React creates the memo on mount and keeps it. useMemo
  // would not do as well, since React may drop what it holds.
  const [project] = useState(createTimelineMemo)
  const lastPlace = useLastPlace(sessionId)
  const items = project(messages, isRunning)
  useUnfolded(lastPlace, items)
  const hasBackgroundWork = useBackgroundTasks(sessionId).length > 0 && !isExcerpt
  const forkedAt = useSession(sessionId, ({ row }) => (row?.parentSessionId ? row.createdAt : undefined))
  const rows = useMemo(
    () => withForkOrigin(timelineRows(items, isRunning, hasError, hasBackgroundWork), forkedAt),
    [items, isRunning, hasError, hasBackgroundWork, forkedAt],
  )
  const viewport = useRef<HTMLDivElement>(null)
  const following = useFollowing(viewport, lastPlace.anchor === null, !isExcerpt)
  // Sizes are kept by key and not by index. When 30 older rows load in front, the row at index 0
  // moves to 30 and still has its measured height. getItemKey changes only with rows, as a new
  // function at each render would make the virtualizer work out its measurements again.
  const virtualizer = useVirtualizer({
    count: rows.length,
    getScrollElement: () => viewport.current,
    estimateSize: (index) => estimateHeight(rows[index]),
    getItemKey: useCallback((index: number) => rows[index]?.key ?? index, [rows]),
    overscan: 6,
    paddingStart: 20,
    paddingEnd: 20,
    anchorTo: 'end',
    // The end holds the view only while the reader wants it to.
    scrollEndThreshold: following.isFollowing ? 32 : -1,
  })
  useLoadMore(sessionId, viewport)
  useReadingPlace(sessionId, lastPlace, { viewport, virtualizer, rows, historyLoaded, following })
  const isEmpty = rows.length === 0
  const foundId = useFoundMessage(lastPlace)
  // Runs after every commit, and each measured row commits before it is painted: nobody sees the end move away.
  useLayoutEffect(() => {
    const element = viewport.current
    // scrollHeight lies beyond the last possible position and the browser clamps it: 3000 px of
    // rows in a viewport of 600 px end at 2400.
    if (element && following.isFollowingNow()) element.scrollTop = element.scrollHeight
  })
  // Needed only while the jump buttons are shown. The start of the range is the first row in view,
  // without the overscan rows; before the first measurement there is no range, and 0 stands in.
  const previous = following.isFollowing ? undefined : previousUserMessage(rows, virtualizer.range?.startIndex ?? 0)
  const sentId = useSession(sessionId, (state) => state.lastSentId)
  const { follow } = following
  const goToEnd = useCallback(() => {
    // The excerpt goes first, because its last row need not be the end of the conversation that is
    // to be followed.
    sessionStore.leaveExcerpt(sessionId)
    follow()
  }, [sessionId, follow])
  // Starts with the id found on mount, so that opening a conversation with an earlier sent message
  // does not throw the reader to the end.
  const lastSentId = useRef(sentId)
  // Who sends a message wants to see what comes of it.
  useEffect(() => {
    if (sentId && sentId !== lastSentId.current) goToEnd()
    // The effect also runs when goToEnd changes. With "a" noted here, such a run finds "a" again
    // and stays put; without it, the view would jump a second time for one message.
    lastSentId.current = sentId
  }, [sentId, goToEnd])
  const place = useMemo(() => {
    const own = addressOf(sessionId).sessionId
    // Reads the store when it is called, not when it is made. The messages are therefore no
    // dependency, and a streaming answer does not give every reader of this context a new value.
    const listPictures = () =>
      collectTimelineGalleryImages(shownPart(sessionStore.getSnapshot(sessionId)).messages, workingDir, own)
    return { sessionId: own, workingDir, listPictures }
  }, [sessionId, workingDir])
  return (
    <MarkdownPlaceProvider value={place}>
      <OpenStateContext value={lastPlace.openStates}>
        <div className={styles.frame}>
          <div
            ref={viewport}
            role="log"
            // It changes with every word, second and turn of the wheel. What is new is told beside it.
            aria-live="off"
            aria-label={t('chat.conversation')}
            // biome-ignore lint/a11y/noNoninteractiveTabindex: the keys scroll it
            tabIndex={0}
            className={styles.viewport}
            onKeyDown={(event) => {
              const { key, target, currentTarget } = event
              // Keys pressed in a control inside a row bubble up to here; they belong to that
              // control.
              if (target !== currentTarget) return
              if (key === 'End' && isExcerpt) goToEnd()
              // With nothing older to load, the browser's own scrolling to the top is enough.
              // Otherwise it is held back, as the top of the loaded part is not the beginning.
              if (key !== 'Home' || !hasOlder) return
              event.preventDefault()
              goToBeginning(sessionId, currentTarget)
            }}
            onClickCapture={({ target }) => {
              // Runs in the capture phase, before the control itself hears the click and changes
              // its height. closest() also finds the control if an icon inside it was hit.
              if (!(target instanceof Element) || !target.closest('[aria-expanded]')) return
              // The list may still owe a correction from rows that folded up, and would make up for it as this one opens.
              virtualizer.scrollToOffset(viewport.current?.scrollTop ?? 0)
            }}
          >
            {!historyLoaded && isEmpty && !isAway && (
              <div className={styles.loading}>
                <Spinner size={16} />
              </div>
            )}
            <div className={styles.rows} style={{ height: virtualizer.getTotalSize() }}>
              {virtualizer.getVirtualItems().map(({ key, index, start }) => {
                // The index comes from the virtualizer, so a row that is missing draws nothing. In
                // the data attributes below, "|| undefined" leaves the attribute out; false would
                // be written as the text "false" and still match a selector for its presence.
                const row = rows[index]
                return (
                  row && (
                    <div
                      key={key}
                      ref={virtualizer.measureElement}
                      data-index={index}
                      data-at-end={row.type !== 'item' || undefined}
                      className={styles.row}
                      data-found={(row.type === 'item' && foundId && containsMessage(row.item, foundId)) || undefined}
                      style={{ transform: `translateY(${Math.round(start)}px)` }}
                    >
                      <div className={styles.column}>
                        <ContentBoundary
                          name="a message"
                          content={row}
                          fallback={() => <UndrawnMessage text={wordsOf(row)} />}
                        >
                          <RowContent row={row} sessionId={sessionId} />
                        </ContentBoundary>
                      </div>
                    </div>
                  )
                )
              })}
            </div>
          </div>
          {!following.isFollowing && (
            <>
              {previous && (
                <PrevMessageJumpButton
                  preview={previous.preview}
                  onClick={() => virtualizer.scrollToIndex(previous.index, { align: 'start' })}
                />
              )}
              <LatestJumpButton sessionId={sessionId} onClick={goToEnd} />
            </>
          )}
        </div>
        <Announcements sessionId={sessionId} />
        <Pane name="the file viewer">
          <FileViewer />
        </Pane>
      </OpenStateContext>
    </MarkdownPlaceProvider>
  )
}

/** The conversation is drawn anew there, and keeps the focus. */
function goToBeginning(recordId: string, viewport: Element): void {
  // Looked up before the wait: the old viewport is replaced meanwhile, and from a detached element
  // closest() would no longer reach the page. The frame after it gives the new log time to be
  // drawn before it is focused.
  const view = viewport.closest('main')
  showBeginning(recordId).then(
    () => requestAnimationFrame(() => view?.querySelector<HTMLElement>('[role="log"]')?.focus({ preventScroll: true })),
    showFailure,
  )
}

/**
 * memo compares row and sessionId by identity, so scrolling does not render an unchanged row
 * again. A row must be replaced and never altered in place, or its change would not show.
 */
const RowContent = memo(function RowContent({
  row,
  sessionId,
}: {
  readonly row: TimelineRow
  readonly sessionId: string
}) {
  if (row.type === 'forked') return <ForkOrigin sessionId={sessionId} />
  if (row.type === 'working') return <Working sessionId={sessionId} />
  if (row.type === 'background') return <BackgroundWork recordId={sessionId} />
  if (row.type === 'error') return <TurnError sessionId={sessionId} />
  // Only rows of type "item" get this far; a new type needs its own return above.
  const { item, isFinal, endedTurn, isStopped } = row
  return (
    <>
      {item.type === 'message' ? (
        <MessageRow item={item} isFinal={isFinal} />
      ) : (
        <>
          <WorkItem item={item} running={false} />
          <UsedPages item={item} />
          <WorkCards item={item} />
        </>
      )}
      {isStopped && <StoppedMark />}
      {endedTurn !== undefined && <TurnChanges sessionId={sessionId} anchorClientId={endedTurn} />}
    </>
  )
})

function StoppedMark() {
  const t = useText()
  return <p className={styles.stopped}>{t('chat.stoppedHere')}</p>
}

function Working({ sessionId }: { readonly sessionId: string }) {
  const status = useSession(sessionId, (state) => state.status)
  const messages = useSession(sessionId, (state) => state.messages)
  // A request counts as waiting for the user unless its delivery is "async". One without that
  // field counts, so an async and a plain request together give true.
  const interactions = useSession(sessionId, (state) => state.interactions)
  useWholePlan(sessionId)
  const [planOf] = useState(createPlanMemo)
  const plan = planOf(messages)
  const last = messages.at(-1)
  return (
    <>
      {plan && <CurrentPlan todos={plan} />}
      <WorkingIndicator
        status={status}
        activity={runningActivity(messages)}
        isWaitingForUser={interactions.some((request) => !('delivery' in request && request.delivery === 'async'))}
        isSpeaking={last?.isStreaming === true}
      />
    </>
  )
}

function TurnError({ sessionId }: { readonly sessionId: string }) {
  const error = useSession(sessionId, (state) => state.error)
  const row = useSession(sessionId, (state) => lastFailure(state.messages))
  const providerId = useSession(sessionId, (state) => state.row?.providerId ?? null)
  // The error is read from the store and not from the row, so it can be gone while the row is
  // still drawn. The return has to stay below the hooks.
  if (!error) return null
  const { message, reason } = error
  // History that could not be loaded is no failed turn, so details of an earlier failure among the
  // messages must not be mixed into it.
  const known = row && reason !== HISTORY_NOT_LOADED ? readFailure(row) : undefined
  // The reason leads the list: "a" with known codes "b" and "c" gives a, b, c; without a reason it
  // is b, c, and with neither it is empty.
  const codes = known?.codes ?? []
  return (
    <ErrorNotice
      failure={{ message, codes: reason ? [reason, ...codes] : codes, resetAtMs: known?.resetAtMs }}
      providerId={providerId}
      onRetry={error.canRetry ? () => sessionStore.retry(sessionId) : undefined}
      onDismiss={() => sessionStore.clearError(sessionId)}
    />
  )
}
