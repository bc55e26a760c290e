/*
 * Lets the user merge or rebase between the branch of the shown checkout and that of another
 * worktree. The checkouts are read when the dialog opens; from them, the picked partner and the
 * picked kind, planJoin works out on each render which branch receives commits and how many. The
 * join sends that plan together with the heads it was counted from. A success closes the dialog,
 * while a refusal stays on show until the next choice or attempt.
 */
import type { BranchCheckout, JoinAnswer, JoinOrder } from '@marnu/maker-shared/channels'
import { baseName } from '@marnu/maker-shared/paths'
import { useEffect, useState } from 'react'
import { FileNames } from '../../../common/FileNames'
import { bridgeOf } from '../../../host'
import { describeFailure, useText } from '../../../texts'
import { Button } from '../../../ui/Button'
import { Dialog } from '../../../ui/Dialog'
import { Field } from '../../../ui/Field'
import { notices } from '../../../ui/notices'
import { SegmentedControl } from '../../../ui/SegmentedControl'
import { Select } from '../../../ui/Select'
import { Spinner } from '../../../ui/Spinner'
import { useDialogExit } from '../../../ui/useDialogExit'
import styles from './branches.module.css'

type Refusal = Extract<JoinAnswer, { ok: false }>
/**
 * The options are handed to the control in this order, and each value is also the end of a text
 * key under joinBranches.kind, so a new kind needs a text too.
 */
const KINDS = ['here', 'there', 'rebase'] as const
type Kind = (typeof KINDS)[number]

interface JoinDialogProps {
  readonly sessionId: string
  /** The top of the checkout that the panel shows. */
  readonly folder: string
  readonly onClosed: () => void
  readonly onJoined: () => void
}

/** Brings the branches of two worktrees together. Says first what comes where. */
export function JoinDialog({ sessionId, folder, onClosed, onJoined }: JoinDialogProps) {
  const t = useText()
  const exit = useDialogExit()
  const [checkouts, setCheckouts] = useState<readonly BranchCheckout[]>()
  const [otherPath, setOtherPath] = useState<string>()
  const [kind, setKind] = useState<Kind>('here')
  const [refusal, setRefusal] = useState<Refusal>()
  const [isBusy, setBusy] = useState(false)

  // A rejected read is handled here by closing the dialog, so the await in join goes on as normal
  // after it.
  const load = () =>
    bridgeOf(sessionId)
      .branches.checkouts(folder)
      .then(setCheckouts, (failure: unknown) => {
        notices.error(describeFailure(failure))
        exit.close(onClosed)
      })
  // biome-ignore lint/correctness/useExhaustiveDependencies: read when the dialog opens, and after a refusal.
  useEffect(() => void load(), [])

  // The first checkout in the answer counts as the shown one and the rest as partners. Until the
  // answer is there, or when it is empty, own and other are undefined and so is the plan, which
  // leaves out both buttons.
  const [own, ...others] = checkouts ?? []
  // Without a pick, or when the picked path is gone after a reload, the first partner is taken.
  const other = others.find(({ path }) => path === otherPath) ?? others[0]
  const plan = own && other && planJoin(kind, own, other)

  const join = async () => {
    // A plan of zero commits sends nothing, and neither does a click while a join is under way.
    if (!plan?.count || isBusy) return
    setBusy(true)
    setRefusal(undefined)
    const { into, from } = plan
    try {
      // Both 'here' and 'there' go out as a merge, since planJoin has already put the direction
      // into the two ends. The heads tell which state the plan was counted from.
      const order: JoinOrder = {
        kind: kind === 'rebase' ? 'rebase' : 'merge',
        into: into.path,
        from: from.branch,
        seen: { into: into.head, from: from.head },
      }
      const answer = await bridgeOf(sessionId).branches.join(order)
      if (answer.ok) {
        const done = kind === 'rebase' ? 'joinBranches.rebased' : 'joinBranches.merged'
        notices.success(t(done, { into: into.branch, from: from.branch }))
        onJoined()
        // The return skips setBusy(false), so the button does not come free again after a success.
        return exit.close(onClosed)
      }
      setRefusal(answer)
      // The dialog stays busy until this reload has ended, so that the next order is not built
      // from the old heads and counts.
      if (answer.reason === 'stale') await load()
    } catch (failure) {
      notices.error(describeFailure(failure))
    }
    setBusy(false)
  }

  return (
    <Dialog
      exit={exit}
      title={t('joinBranches.title')}
      width={480}
      onDismissed={onClosed}
      actions={
        plan && (
          <>
            <Button onClick={() => exit.close(onClosed)}>{t('ui.cancel')}</Button>
            <Button variant="primary" busy={isBusy} disabled={!plan.count} onClick={() => void join()}>
              {t(kind === 'rebase' ? 'joinBranches.doRebase' : 'joinBranches.doMerge')}
            </Button>
          </>
        )
      }
    >
      {!checkouts && <Spinner size={16} label={t('rightSidebar.review.reading')} />}
      {checkouts && !plan && <p>{t(own ? 'joinBranches.noOther' : 'joinBranches.noBranch')}</p>}
      {plan && (
        <div className={styles.join}>
          <Field label={t('joinBranches.with')}>
            {(attributes) => (
              <Select
                {...attributes}
                value={other?.path}
                onValueChange={(path) => {
                  setOtherPath(path)
                  // A refusal speaks of the plan it was given for, so another partner takes it
                  // away, as another kind does below.
                  setRefusal(undefined)
                }}
                options={others.map(({ path, branch }) => ({
                  value: path,
                  label: t('joinBranches.option', { branch, folder: baseName(path) }),
                }))}
              />
            )}
          </Field>
          <SegmentedControl
            aria-label={t('joinBranches.what')}
            value={kind}
            onValueChange={(next) => {
              setKind(next)
              setRefusal(undefined)
            }}
            options={KINDS.map((value) => ({ value, label: t(`joinBranches.kind.${value}`) }))}
          />
          <JoinPlan plan={plan} />
          {refusal && <JoinRefusal refusal={refusal} into={plan.into.branch} />}
        </div>
      )}
    </Dialog>
  )
}

interface Plan {
  readonly into: BranchCheckout
  readonly from: BranchCheckout
  /** Commits that come over. Without any there is nothing to do. */
  readonly count: number
  /** Commits that are made anew. */
  readonly remade: number
}

/**
 * The counts are seen from the partner: ahead is what it has and own lacks, behind the reverse.
 * With ahead 3 and behind 2, 'here' brings 3 commits into own, 'there' brings 2 into the partner,
 * and 'rebase' brings 3 and makes own's 2 anew.
 */
function planJoin(kind: Kind, own: BranchCheckout, other: BranchCheckout): Plan {
  if (kind === 'there') return { into: other, from: own, count: other.behind, remade: 0 }
  return { into: own, from: other, count: other.ahead, remade: kind === 'rebase' ? other.behind : 0 }
}

/**
 * Uncommitted changes are mentioned for the giving branch alone, and only when commits come over.
 */
function JoinPlan({ plan }: { readonly plan: Plan }) {
  const t = useText()
  const { count, remade } = plan
  const names = { into: plan.into.branch, from: plan.from.branch }
  // A rebase that makes nothing anew is told as a merge. With ahead 3 and behind 2 the rebase text
  // gets the count 2; with behind 0 the merge text gets 3.
  const what = !count ? 'joinBranches.nothing' : remade ? 'joinBranches.rebase' : 'joinBranches.merge'
  return (
    <div role="status" className={styles.plan}>
      <p>{t(what, { ...names, count: remade || count })}</p>
      {count > 0 && plan.from.uncommitted > 0 && (
        <p>{t('joinBranches.uncommitted', { branch: names.from, count: plan.from.uncommitted })}</p>
      )}
    </div>
  )
}

/**
 * The reason is the end of the text key, so each reason that a refusal can carry needs its own
 * text.
 */
function JoinRefusal({ refusal, into }: { readonly refusal: Refusal; readonly into: string }) {
  const t = useText()
  const { reason, files, message } = refusal
  return (
    <div role="alert" className={styles.refusal}>
      <p>{t(`joinBranches.problem.${reason}`, { into, message })}</p>
      {files.length > 0 && <FileNames files={files} />}
    </div>
  )
}
