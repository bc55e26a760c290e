/*
 * Shows what changed in the working tree, on a branch, in a commit or in turns, and lets the user
 * act on it. The review store holds what was read; sectionsOf makes sections of it, listRows makes
 * rows of those and the open files, and DiffList draws them. The chosen lines, the announced text
 * and the file in sight are state of the panel, handed to the parts that need them. A request from
 * elsewhere in the window first changes the source and then jumps to its file once that is listed.
 */
import { byPath } from '@marnu/maker-shared/diffs/byPath'
import { useCallback, useEffect, useMemo, useRef, useState } from 'react'
import { ReviewButton } from '../../chat/reviewRuns'
import { type ReviewSource, reviewRequests } from '../../common/openReview'
import { type Translate, useText } from '../../texts'
import { Spinner } from '../../ui/Spinner'
import unseen from '../../ui/unseen.module.css'
import { useStore } from '../../ui/useStore'
import { JoinDialog } from './branches/JoinDialog'
import { highlight } from './diff/coloring'
import { LineColors } from './diff/LineColors'
import { EmptyReview } from './EmptyReview'
import { FileNote } from './FileNote'
import { MAX_OPEN_ROWS } from './limits'
import { FileTree } from './list/ChangedFileTree'
import { DiffList, type DiffListHandle } from './list/DiffList'
import type { ChosenLines } from './list/selection'
import { branchMessage } from './model/branchMessage'
import { countDiffRows } from './model/diffRows'
import { type ListRow, listRows } from './model/listRows'
import {
  branchSections,
  commitSections,
  type ReviewSection,
  turnSections,
  workingSections,
} from './model/reviewSections'
import { reviewPreferences } from './preferences'
import { DocumentPreview } from './previews/DocumentPreview'
import { PicturePreview } from './previews/PicturePreview'
import type { Comparison, ReviewState } from './ReviewStore'
import styles from './review.module.css'
import { ComparisonPicker } from './toolbar/ComparisonPicker'
import { Toolbar } from './toolbar/Toolbar'
import { useOpenFiles } from './useOpenFiles'
import { useReviewStore } from './useReviewStore'
import { useRowActions } from './useRowActions'
import { useWidth } from './useWidth'
import { ChosenLinesBar } from './writing/ChosenLinesBar'
import { CommitBar } from './writing/CommitBar'
import { ProblemBanner } from './writing/ProblemBanner'
import { useWriting } from './writing/useWriting'

/**
 * Both are compared with the measured width of the panel, and the limit itself is enough. At 600
 * the split view fits but the tree does not; at 680 both do.
 */
const ROOM_FOR_SPLIT = 560
const ROOM_FOR_TREE = 680

/** What has changed in the files of a session, and what becomes of it. */
export default function ReviewPanel({ sessionId }: { readonly sessionId: string }) {
  const t = useText()
  const store = useReviewStore(sessionId)
  const state = useStore(store)
  const preferences = useStore(reviewPreferences)
  const [panel, width] = useWidth()
  const list = useRef<DiffListHandle>(null)
  // The initializer makes one LineColors for the life of the panel. A new one on each render would
  // lose the colours already read.
  const [colors] = useState(() => new LineColors(highlight))
  // Ends up in the status paragraph at the bottom, which is rendered even when empty, because
  // screen readers announce changes to a live region that already exists.
  const [said, say] = useState('')
  const [chosenLines, choose] = useState<ChosenLines | null>(null)
  const [isJoining, setJoining] = useState(false)
  const [fileInSight, setFileInSight] = useState<string | null>(null)

  const { source, data, comparison, fileReads } = state
  const sections = useMemo(() => sectionsOf(source, data, comparison), [source, data, comparison])
  // The source goes in as a string, so that a new object with the same content still compares as
  // equal.
  const { isOpen, set: setOpen } = useOpenFiles(sections, JSON.stringify(source))
  const hasRoomForSplit = width >= ROOM_FOR_SPLIT
  const hasRoomForTree = width >= ROOM_FOR_TREE
  // A narrow panel falls back to the unified view without touching the preference, so the split
  // view returns with the room.
  const viewMode = hasRoomForSplit ? preferences.viewMode : 'unified'
  const showsDocuments = preferences.showsDocuments && source.kind !== 'turns'
  const rows = useMemo(
    () => listRows(sections, { viewMode, showsDocuments, isOpen, readOf: ({ key }) => fileReads.get(key) }),
    [sections, viewMode, showsDocuments, isOpen, fileReads],
  )
  const files = useMemo(() => sections.flatMap((section) => section.files), [sections])

  // Files that are only listed get their content once they are open. The effect runs again
  // whenever the files or the open ones change, so readFile can be asked for the same file more
  // than once; a retry by the user is told apart by its again option.
  useEffect(() => {
    for (const file of files) if (file.isListedOnly && isOpen(file)) store.readFile(file)
  }, [files, isOpen, store])

  // The lines may be other ones once the file was read again.
  const chosenRow = useMemo(
    () =>
      chosenLines &&
      rows.find(
        (row) => row.kind === 'diff' && row.file.key === chosenLines.fileKey && row.row.hunk === chosenLines.hunk,
      ),
    [rows, chosenLines],
  )
  // Hunks are compared by identity, so a choice whose hunk is in no row counts as none. The old
  // value stays in the state, which is why the code below has to use chosen and not chosenLines.
  const chosen = chosenRow ? chosenLines : null

  const goTo = useCallback(
    (key: string) => {
      setOpen([key], true)
      // Once its lines are there.
      setTimeout(() => list.current?.goTo(key))
    },
    [setOpen],
  )
  useFollowedRequest(sessionId, store.show, files, goTo)

  // The ref is read at the time of the call, so this callback never changes and still reaches the
  // current list.
  const keepFocus = useCallback(() => list.current?.focus(), [])
  // During a merge, too: so conflicts are marked as solved.
  const isWritable = source.kind === 'working-tree' && Boolean(data?.status)
  const writing = useWriting(store, say)
  const actions = useRowActions({ sessionId, isWritable, chosen, writing, keepFocus, onChoose: choose })

  // The order of the checks matters: a single open file is enough for 'collapse', so closing stays
  // possible even where opening everything would be refused. With nothing open, a capped section
  // or a row total above MAX_OPEN_ROWS gives 'disabled'; a total of exactly that number still
  // gives 'expand'.
  const expansion = useMemo(() => {
    if (!files.length) return null
    if (files.some(isOpen)) return 'collapse'
    if (sections.some(({ isCapped }) => isCapped)) return 'disabled'
    const total = files.reduce((sum, { diff }) => sum + countDiffRows(diff.hunks, viewMode, MAX_OPEN_ROWS), 0)
    return total > MAX_OPEN_ROWS ? 'disabled' : 'expand'
  }, [files, sections, isOpen, viewMode])
  // Goes to all files at once, so a 'collapse' also covers those that are closed already.
  const changeExpansion = () =>
    setOpen(
      files.map(({ key }) => key),
      expansion === 'expand',
    )

  // Tells the previews which commit or branch base the diffs belong to. Both stay null for the
  // working tree and for turns, and the commit also while none is loaded.
  const place = {
    sessionId,
    commitOid: comparison?.kind === 'commit' ? (comparison.commit?.commitOid ?? null) : null,
    branchBaseRef: comparison?.kind === 'branch' ? comparison.branch.baseRef : null,
  }
  // Stands in for the lines of a file. Whatever is neither a picture nor a document ends as a
  // note, whose retry forces a new read.
  const renderInstead = ({ what, diff, file }: Extract<ListRow, { kind: 'instead' }>) => {
    if (what === 'pictures') return <PicturePreview diff={diff} place={place} />
    if (what === 'document') return <DocumentPreview diff={diff} place={place} showsBoth={hasRoomForSplit} />
    return <FileNote diff={diff} what={what} onRetry={() => store.readFile(file, { again: true })} />
  }

  // Null for a remote scope and undefined before there is data; either way neither the join button
  // nor the dialog is offered.
  const repoRoot = data?.scope.source === 'remote' ? null : data?.scope.repoRoot
  // Tells an empty result from one that is still awaited. Without rows, the spinner shows until
  // the source has its data or a failure is set, and then EmptyReview takes over.
  const isKnown = source.kind === 'working-tree' ? data !== null : comparison !== null
  const warning = comparison && rows.length > 0 ? warningOf(comparison, t) : null
  return (
    <section ref={panel} aria-label={t('rightSidebar.review.title')} className={styles.panel}>
      <Toolbar
        source={source}
        uncommitted={data?.status ? data.summary.totalFiles : null}
        onShow={store.show}
        expansion={expansion}
        onExpansion={changeExpansion}
        onJoinBranches={repoRoot ? () => setJoining(true) : undefined}
        isReading={state.isReading || state.work !== null}
        onRefresh={() => void store.read()}
        hasRoomForTree={hasRoomForTree}
        hasRoomForSplit={hasRoomForSplit}
      />
      {comparison && (
        <div className={styles.subject}>
          <ComparisonPicker comparison={comparison} onShow={store.show} />
        </div>
      )}
      {warning && <p className={styles.warning}>{warning}</p>}
      {state.problem && <ProblemBanner problem={state.problem} onDismiss={store.dismissProblem} />}
      {rows.length > 0 ? (
        <div className={styles.content}>
          {hasRoomForTree && preferences.showsTree && (
            <FileTree sections={sections} fileInSight={fileInSight} onGoTo={goTo} />
          )}
          <DiffList
            ref={list}
            label={t('rightSidebar.review.listLabel')}
            rows={rows}
            colors={colors}
            wraps={preferences.wrapsLines}
            isWritable={isWritable}
            chosen={chosen}
            onChoose={choose}
            onToggleFile={(key) => {
              const file = files.find((one) => one.key === key)
              if (file) setOpen([key], !isOpen(file))
            }}
            renderInstead={renderInstead}
            onFileInSight={setFileInSight}
            {...actions}
          />
        </div>
      ) : (
        <div className={styles.center}>
          {isKnown || state.failure !== null ? (
            <EmptyReview state={state} onShow={store.show} onRetry={() => void store.read()} />
          ) : (
            <Spinner size={18} label={t('rightSidebar.review.reading')} />
          )}
        </div>
      )}
      {chosen && chosenRow && (
        <ChosenLinesBar
          count={chosen.lines.size}
          actions={actions.actionsOf(chosenRow)}
          onClear={() => {
            // The bar goes away with the choice, so the focus is moved to the list instead of
            // being lost with the pressed button.
            choose(null)
            keepFocus()
          }}
        />
      )}
      {rows.length > 0 && (
        <div className={styles.secondOpinion}>
          <ReviewButton sessionId={sessionId} />
        </div>
      )}
      {source.kind === 'working-tree' && data?.scope.repoRoot && (
        <CommitBar sessionId={sessionId} data={data} work={state.work} store={store} say={say} />
      )}
      {isJoining && repoRoot && (
        <JoinDialog
          sessionId={sessionId}
          folder={repoRoot}
          onClosed={() => setJoining(false)}
          onJoined={() => void store.read()}
        />
      )}
      <p role="status" className={unseen.unseen}>
        {said}
      </p>
    </section>
  )
}

/**
 * Data that is not there yet gives an empty list and no error, so the caller can build its rows at
 * any time.
 */
function sectionsOf(
  source: ReviewSource,
  data: ReviewState['data'],
  comparison: ReviewState['comparison'],
): readonly ReviewSection[] {
  if (source.kind === 'working-tree') return data ? workingSections(data) : []
  if (comparison?.kind === 'branch') return branchSections(comparison.branch)
  if (comparison?.kind === 'commit') return comparison.commit ? commitSections(comparison.commit) : []
  // The sort works within each shown entry and not across them: entries with the files b, a and
  // then c, a come out as a, b, a, c. The copy made by toSorted leaves the arrays in the store as
  // they are.
  return comparison ? turnSections(comparison.shown.flatMap(({ diffs }) => diffs.toSorted(byPath))) : []
}

/** What to know about a comparison before one relies on it. */
function warningOf(comparison: Comparison, t: Translate): string | null {
  // A missing warning passes through as it is, and only a present one is put into words.
  if (comparison.kind === 'branch') return comparison.branch.warning && branchMessage(comparison.branch.warning, t)
  if (comparison.kind === 'commit') return null
  // A reverted entry outweighs an incomplete one, so when both occur only the first text is shown.
  if (comparison.shown.some(({ workspaceState }) => workspaceState === 'reverted')) {
    return t('rightSidebar.review.turnTakenBack')
  }
  return comparison.shown.some(({ state }) => state === 'incomplete') ? t('rightSidebar.review.turnIncomplete') : null
}

/** Another part of the window has asked for certain changes, perhaps for one file among them. */
function useFollowedRequest(
  sessionId: string,
  show: (source: ReviewSource) => void,
  files: ReviewSection['files'],
  goTo: (key: string) => void,
): void {
  const request = useStore(reviewRequests)
  const [path, setPath] = useState<string | null>(null)
  useEffect(() => {
    // A request for another session is left in place for the panel it is meant for. Without a
    // request the two sides differ as well, so this also covers the empty case.
    if (request?.sessionId !== sessionId) return
    reviewRequests.take(request)
    show(request.source)
    // The path is kept apart from the request, because the request is taken at once while its file
    // may not be listed yet.
    setPath(request.path)
  }, [request, sessionId, show])
  // Runs again with each new list of files until one has the path. If several sections list the
  // same path, the first in order wins.
  useEffect(() => {
    const file = path === null ? undefined : files.find(({ diff }) => diff.path === path)
    if (!file) return
    // Cleared before the jump, so that a later refresh of the files does not pull the user back to
    // this one.
    setPath(null)
    goTo(file.key)
  }, [path, files, goTo])
}
