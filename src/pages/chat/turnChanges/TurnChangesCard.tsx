/*
 * Draws the change sets that the store holds for one turn and offers to take them back or put them
 * in again. Sets without files are dropped, each clear one gets its own card, and the unclear ones
 * share a single card. A restore goes to the host and its answer is only put into words here. The
 * cards themselves follow the summaries in the store, which change when the host reports an
 * update.
 */
import { lacksFiles, type TurnChangeActionResult, type TurnChangeSetSummary } from '@marnu/maker-shared/channels'
import type { TextKey } from '@marnu/maker-shared/texts'
import { FileDiff, Redo2, Undo2 } from 'lucide-react'
import { useId, useState } from 'react'
import { useAskingAgain } from '../../common/computers'
import { openReview } from '../../common/openReview'
import { visibleText } from '../../common/visibleText'
import { bridgeOf, isOffered } from '../../host'
import { panelsOf } from '../../rightPanels'
import { describeFailure, type Translate, useText } from '../../texts'
import { Button } from '../../ui/Button'
import unseen from '../../ui/unseen.module.css'
import { useStore } from '../../ui/useStore'
import { turnChangeStore } from './savepointStore'
import styles from './turnChanges.module.css'

/**
 * A card with exactly this many files shows them all and has no button for more.
 */
const FIRST_FILES = 5

function loadChanges(sessionId: string): void {
  // Asks only where the list is offered. The promise can be dropped because load catches a failed
  // reading itself and passes it to onFailure.
  if (isOffered(sessionId, ({ turnChanges }) => turnChanges.list)) void turnChangeStore.load(sessionId)
}

interface TurnChangesProps {
  /**
   * Only for loading: the buttons call the host with the sessionId that each summary carries.
   */
  readonly sessionId: string
  /** The client id of the user's message that began the turn. */
  readonly anchorClientId: string
}

/** Under a finished turn: the files that it changed, and the way back. Nothing when it changed none. */
export function TurnChanges({ sessionId, anchorClientId }: TurnChangesProps) {
  // Selects the store's own array, which stays the same object until this turn gets a change.
  // Filtering inside the selector would give a new array each time.
  const changes = useStore(turnChangeStore, (turns) => turns.get(anchorClientId))
  // Calling this again costs little, since the store skips a session that it has read or is
  // reading; only a failed one is read anew.
  useAskingAgain(sessionId, loadChanges)
  // Before anything is loaded there is no entry for the turn, which counts as no changes.
  const changed = changes?.filter(({ fileCount }) => fileCount > 0) ?? []
  const unclear = changed.filter(({ isUnclear }) => isUnclear)
  return (
    <>
      {changed.map((summary) => !summary.isUnclear && <ChangesCard key={summary.id} summary={summary} />)}
      {unclear.length > 0 && <UnclearCard changes={unclear} />}
    </>
  )
}

/** What the user may have changed while a command ran: each file goes back only by itself. */
function UnclearCard({ changes }: { readonly changes: readonly TurnChangeSetSummary[] }) {
  const t = useText()
  const titleId = useId()
  return (
    <section className={styles.card} aria-labelledby={titleId}>
      <header className={styles.header}>
        <h2 id={titleId}>{t('chat.turnChanges.unclear')}</h2>
      </header>
      <p className={styles.remark}>{t('chat.turnChanges.unclearHint')}</p>
      <ul className={styles.files} data-apart>
        {changes.map((summary) => {
          const [file] = summary.files
          // The path stands in only for a single file that the summary really lists. With a
          // fileCount of 3, or of 1 and an empty list, the count is shown instead. The same name
          // goes to the button, to tell the rows apart for a screen reader.
          const isOne = summary.fileCount === 1 && file
          const name = isOne ? visibleText(file.path) : t('chat.turnChanges.files', { count: summary.fileCount })
          return (
            <li key={summary.id} data-reverted={summary.workspaceState === 'reverted' || undefined}>
              <span className={styles.path} title={name} data-selectable>
                <bdi>{name}</bdi>
              </span>
              <Counts {...summary} />
              {summary.isReversible && <RestoreButton summary={summary} of={name} />}
            </li>
          )
        })}
      </ul>
    </section>
  )
}

function ChangesCard({ summary }: { readonly summary: TurnChangeSetSummary }) {
  const t = useText()
  const titleId = useId()
  // Goes only from false to true: once the whole list is open, the button that opened it is gone.
  const [isWhole, setWhole] = useState(false)
  const { id, sessionId, files, fileCount, workspaceState } = summary
  const isReverted = workspaceState === 'reverted'
  // Of 8 listed files the first 5 are shown until isWhole is set.
  const shown = isWhole ? files : files.slice(0, FIRST_FILES)
  // Without a path the review opens for the change set as a whole, with one it is led to that
  // file.
  const review = (path?: string) => openReview(sessionId, { kind: 'turns', changeSetIds: [id] }, path)
  // Without a review panel the paths are plain text that can be selected, and the button for more
  // can only unfold the list in place.
  const canReview = panelsOf(sessionId).some((panel) => panel.id === 'review')
  // Counts by fileCount, not by the list, which can be shorter: with 300 changed files and 100
  // listed, the title says 300.
  const title = fileCount === 1 ? t('chat.turnChanges.oneFile') : t('chat.turnChanges.files', { count: fileCount })
  return (
    <section className={styles.card} aria-labelledby={titleId} data-reverted={isReverted || undefined}>
      <header className={styles.header}>
        <h2 id={titleId}>{title}</h2>
        <Counts {...summary} />
        <span className={styles.actions}>
          {canReview && (
            <Button size="small" variant="quiet" icon={<FileDiff size={13} />} onClick={() => review()}>
              {t('chat.turnChanges.review')}
            </Button>
          )}
          {summary.isReversible && <RestoreButton summary={summary} />}
        </span>
      </header>
      <ul className={styles.files}>
        {shown.map((file) => (
          <li key={file.path}>
            {canReview ? (
              <button
                type="button"
                className={styles.path}
                title={visibleText(file.path)}
                onClick={() => review(file.path)}
              >
                <bdi>{visibleText(file.path)}</bdi>
              </button>
            ) : (
              <span className={styles.path} title={visibleText(file.path)} data-selectable>
                <bdi>{visibleText(file.path)}</bdi>
              </span>
            )}
            <Counts {...file} />
          </li>
        ))}
      </ul>
      {!isWhole && files.length > FIRST_FILES && (
        <Button
          size="small"
          variant="quiet"
          className={styles.more}
          // The summary names only the first of very many; the review has them all.
          onClick={() => (fileCount > files.length && canReview ? review() : setWhole(true))}
        >
          {t('chat.turnChanges.showAll', { count: canReview ? fileCount : files.length })}
        </Button>
      )}
      <Remarks summary={summary} />
    </section>
  )
}

/**
 * Takes a whole summary as well as a single file, since both carry the two numbers. A zero is left
 * out, so a file with 4 added and 0 deleted lines shows just +4.
 */
function Counts({ additions, deletions }: { readonly additions: number; readonly deletions: number }) {
  return (
    <span className={styles.counts}>
      {additions > 0 && <span className={styles.added}>+{additions}</span>}
      {deletions > 0 && <span className={styles.removed}>−{deletions}</span>}
    </span>
  )
}

/** What the list lacks, and why there is no way back. */
function Remarks({ summary }: { readonly summary: TurnChangeSetSummary }) {
  const t = useText()
  const { incompleteReasons, isReversible, workspaceState } = summary
  const isShared = incompleteReasons.includes('concurrent-workspace')
  // Several remarks can stand together, but each key comes at most once, so it can serve as the
  // React key. A set that can't be reversed gets exactly one reason: the shared one for
  // 'concurrent-workspace', otherwise the general one.
  const remarks: readonly TextKey[] = [
    ...(workspaceState === 'reverted' ? (['chat.turnChanges.takenBack'] as const) : []),
    ...(lacksFiles(incompleteReasons) ? (['chat.turnChanges.incomplete'] as const) : []),
    ...(incompleteReasons.includes('no-savepoint') ? (['chat.turnChanges.unwatched'] as const) : []),
    ...(isReversible ? [] : ([isShared ? 'chat.turnChanges.shared' : 'chat.turnChanges.irreversible'] as const)),
  ]
  return remarks.map((key) => (
    <p key={key} className={styles.remark}>
      {t(key)}
    </p>
  ))
}

interface RestoreProps {
  readonly summary: TurnChangeSetSummary
  /** Where several stand below each other. */
  readonly of?: string
}

/**
 * One button for both directions: the workspaceState of the summary decides whether a click
 * reverts or reapplies, and the icon and the name follow it.
 */
function RestoreButton({ summary, of }: RestoreProps) {
  const t = useText()
  const [isBusy, setBusy] = useState(false)
  const [said, setSaid] = useState<{ readonly text: string; readonly isFault: boolean }>()
  const { id, sessionId, workspaceState } = summary
  const isReverted = workspaceState === 'reverted'
  const restore = async () => {
    setBusy(true)
    // Takes away the last answer, so that an old fault doesn't stand there while the new try runs.
    setSaid(undefined)
    // Both functions are taken off the bridge and called without it, so they can't rely on this.
    const { revert, reapply } = bridgeOf(sessionId).turnChanges
    try {
      // A refusal arrives here as an ordinary result and becomes a fault in describeResult; only a
      // call that throws reaches the catch.
      setSaid(describeResult(await (isReverted ? reapply : revert)({ sessionId, id }), t))
    } catch (failure) {
      setSaid({ text: describeFailure(failure), isFault: true })
    }
    // Reached after a rejected call too, because the catch ends it; otherwise the button would
    // stay busy.
    setBusy(false)
  }
  const icon = isReverted ? <Redo2 size={13} /> : <Undo2 size={13} />
  const name = t(isReverted ? 'chat.turnChanges.putBack' : 'chat.turnChanges.takeBack')
  // The status element is there from the start and only its text changes, as screen readers can
  // miss a live region that appears together with its words. A fault goes into an alert instead.
  // Without the of text there is no aria-label, and the visible name speaks for itself.
  return (
    <>
      <Button size="small" busy={isBusy} icon={icon} aria-label={of && `${name} ${of}`} onClick={() => void restore()}>
        {name}
      </Button>
      <span role="status" className={unseen.unseen}>
        {!said?.isFault && said?.text}
      </span>
      {said?.isFault && (
        <p role="alert" className={styles.fault}>
          {said.text}
        </p>
      )}
    </>
  )
}

/**
 * Looked up by the reason of a refusal. The literal keys are kept, so a reason that is added to
 * the type but not here is a type error, and each value must be a known text key.
 */
const REFUSALS = {
  busy: 'chat.turnChanges.refused.busy',
  conflict: 'chat.turnChanges.refused.conflict',
  unsupported: 'chat.turnChanges.irreversible',
  'not-found': 'chat.turnChanges.refused.notFound',
  'apply-failed': 'chat.turnChanges.refused.failed',
} as const satisfies Readonly<Record<string, TextKey>>

function describeResult(result: TurnChangeActionResult, t: Translate) {
  if (result.kind === 'refused') {
    // The files fill one placeholder: a.ts and b.ts become "a.ts, b.ts".
    return { text: t(REFUSALS[result.reason], { files: result.files.join(', ') }), isFault: true }
  }
  // Read from the summary in the answer, so the words tell the state that the host reports and not
  // the one that was asked for.
  const isReverted = result.summary.workspaceState === 'reverted'
  return { text: t(isReverted ? 'chat.turnChanges.takenBack' : 'chat.turnChanges.broughtBack'), isFault: false }
}
