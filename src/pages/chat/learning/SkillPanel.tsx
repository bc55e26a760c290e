/*
 * Lets the user look at the proposed skill as a set of file diffs and then install it, send it
 * back with a wish, or discard it. The proposal is read from the host by session and run. The
 * three buttons go through one function, which lets one decision run at a time and either closes
 * the dialog or shows what went wrong. Installing hands back the mark of the proposal that was on
 * screen, so the host can tell when it no longer fits.
 */
import type { LearnRun, SkillProposal } from '@marnu/maker-shared/channels'
import { type RefObject, useCallback, useMemo, useRef, useState } from 'react'
import { useHostAnswer } from '../../common/useHostAnswer'
import { visibleText } from '../../common/visibleText'
import { bridgeOf } from '../../host'
import { describeFailure, useText } from '../../texts'
import { Button } from '../../ui/Button'
import { Dialog } from '../../ui/Dialog'
import { TextArea } from '../../ui/Field'
import { Spinner } from '../../ui/Spinner'
import { useDialogExit } from '../../ui/useDialogExit'
import { useReading } from '../../ui/useReading'
import { fileDiffs } from '../timeline/model/fileDiffs'
import { DiffView } from '../timeline/rows/DiffView'
import styles from './learning.module.css'

interface SkillPanelProps {
  readonly run: LearnRun
  /** The button that has opened the panel may be gone by then. */
  readonly focusAfter: RefObject<HTMLElement | null>
  /**
   * Called on both ways out: after a decision that went through, and when the dialog is dismissed
   * without one.
   */
  readonly onClosed: () => void
}

/** What the proposed skill would change. It is only installed from here. */
export function SkillPanel({ run, focusAfter, onClosed }: SkillPanelProps) {
  const t = useText()
  const exit = useDialogExit(focusAfter)
  const { originSessionId: sessionId, runId } = run
  // The run may be a new object at each render. Built from its two ids alone, the key stays the
  // same, and with it the callback that useHostAnswer gets below.
  const key = useMemo(() => ({ sessionId, runId }), [sessionId, runId])
  const { answer, failure, read } = useHostAnswer(
    useCallback(() => bridgeOf(sessionId).learn.getProposalDiff(key), [sessionId, key]),
  )
  const [wish, setWish] = useState('')
  const wishField = useRef<HTMLTextAreaElement>(null)
  const [problem, setProblem] = useState<string>()
  // Names the decision under way, so that its own button shows as busy while the value blocks all
  // three.
  const [busyWith, setBusyWith] = useState<'apply' | 'revise' | 'discard'>()
  // An answer that isn't ok holds a failure instead of files. From here on, a missing proposal
  // covers that case as well as the time of loading: the apply button is off, yet revising and
  // discarding stay possible.
  const proposal = answer?.ok ? answer : undefined
  const reading = useReading(proposal)
  const name = visibleText(run.skillName ?? '')

  /** Closes the panel unless there is something to tell. */
  const decide = async (what: 'apply' | 'revise' | 'discard', act: () => Promise<string | undefined>) => {
    // A click on another button while one decision waits for the host is dropped, not queued.
    if (busyWith) return
    setBusyWith(what)
    setProblem(undefined)
    // Each act resolves to undefined when it went through, or to a text for the user. A rejected
    // call becomes such a text too, so the line below is reached and the buttons don't stay busy.
    const said = await act().catch(describeFailure)
    setBusyWith(undefined)
    if (said === undefined) exit.close(onClosed)
    else setProblem(said)
  }
  const apply = async ({ seen }: SkillProposal) => {
    // The value of seen comes from the proposal that was drawn when the user clicked, not from the
    // latest one. It tells the host which state the user has agreed to.
    const result = await bridgeOf(sessionId).learn.apply(key, seen)
    if (result.ok) return undefined
    if (result.failure !== 'changed-here') return t(`skills.failures.${result.failure}`)
    // Reads the proposal again before the message appears. The panel stays open, because a text is
    // returned, and the next click on apply takes seen from what is then shown.
    await read()
    return t('learn.panel.changed')
  }
  const revise = async () => {
    // The wish isn't empty here: with a blank field the button moves the focus there and never
    // calls this.
    await bridgeOf(sessionId).learn.revise(key, wish.trim())
    return undefined
  }
  const discard = async () => {
    await bridgeOf(sessionId).learn.discard(key)
    return undefined
  }

  // Until a proposal is there nobody knows whether it is an update, so the title falls back to the
  // neutral one of the card.
  const isUpdate = proposal?.isUpdate ?? false
  const title = proposal ? (isUpdate ? 'learn.panel.update' : 'learn.panel.new') : 'learn.card.awaitingReview'
  return (
    <Dialog
      exit={exit}
      title={t(title, { name })}
      description={visibleText(run.description ?? '')}
      width={760}
      reading={reading}
      onDismissed={onClosed}
      actions={
        <>
          <Button
            variant="quiet"
            className={styles.discard}
            busy={busyWith === 'discard'}
            onClick={() => void decide('discard', discard)}
          >
            {t('learn.panel.discard')}
          </Button>
          <Button
            busy={busyWith === 'revise'}
            // Below a long skill the field is out of sight.
            onClick={() => (wish.trim() ? void decide('revise', revise) : wishField.current?.focus())}
          >
            {t('learn.panel.revise')}
          </Button>
          <Button
            variant="primary"
            busy={busyWith === 'apply'}
            disabled={!proposal}
            reading={reading}
            onClick={() => proposal && void decide('apply', () => apply(proposal))}
          >
            {t(isUpdate ? 'learn.panel.applyUpdate' : 'learn.panel.apply')}
          </Button>
        </>
      }
    >
      <div className={styles.panel}>
        {/* biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard scrolls it, and the user begins at its top */}
        <section tabIndex={0} aria-label={t('learn.panel.changes')} className={styles.panel}>
          {!answer && !failure && <Spinner size={16} />}
          {failure && <p role="alert">{failure}</p>}
          {answer && !answer.ok && <p role="alert">{t(`skills.failures.${answer.failure}`)}</p>}
          {proposal && <Proposal proposal={proposal} />}
        </section>
        <TextArea label={t('learn.panel.wish')} rows={2} ref={wishField} value={wish} onValueChange={setWish} />
        {problem && (
          <p role="alert" className={styles.problem}>
            {problem}
          </p>
        )}
      </div>
    </Dialog>
  )
}

/**
 * Shows the wishes of the skill above its diffs, so that what it asks for is seen before long
 * files. An empty list of files gets a sentence of its own.
 */
function Proposal({ proposal: { files, wishes } }: { readonly proposal: SkillProposal }) {
  const t = useText()
  // Each file becomes one edit from its whole old text to its whole new text; without old text it
  // counts as written, not edited. Line ends are evened out on both sides first, so "a\r\nb" and
  // "a\nb" reach fileDiffs as the same text.
  const diffs = useMemo(
    () =>
      files.flatMap(({ path, before, after }) =>
        fileDiffs({
          kind: 'file',
          action: before ? 'edit' : 'write',
          filePath: path,
          edits: [{ oldText: toShown(before), newText: toShown(after) }],
        }),
      ),
    [files],
  )
  return (
    <>
      {!files.length && <p>{t('learn.panel.same')}</p>}
      {wishes.length > 0 && (
        <div>
          <p>{t('skills.wishes')}</p>
          <ul className={styles.wishes}>
            {wishes.map((wish) => (
              <li key={wish}>
                <code>{visibleText(wish)}</code>
              </li>
            ))}
          </ul>
        </div>
      )}
      {diffs.map((diff) => (
        <section key={diff.path} aria-label={diff.path}>
          <p className={styles.path}>{visibleText(diff.path)}</p>
          <DiffView diff={diff} isDecided />
        </section>
      ))}
    </>
  )
}

/** An agent reads what nobody sees: so it is shown. */
const toShown = (text: string) => visibleText(text.replaceAll('\r\n', '\n'))
