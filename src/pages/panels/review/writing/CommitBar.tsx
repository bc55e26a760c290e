/*
 * Shows the branch with its distance from the upstream, and lets the user commit and push. What is
 * allowed is worked out anew on each render from the status in the data: a reason against writing
 * hides the message field and is shown instead. Both commit and push go through the store, and
 * what came of them is told with say. The message is kept for each session outside the component,
 * so it outlives the bar and is emptied only by the user or by a commit that went through.
 */
import type { ReviewData } from '@marnu/maker-shared/channels'
import { ArrowUp, GitBranch } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import { isPressed, REVIEW_KEYS } from '../../../common/viewKeys'
import { useText } from '../../../texts'
import { Button } from '../../../ui/Button'
import { Spinner } from '../../../ui/Spinner'
import { Tooltip } from '../../../ui/Tooltip'
import { pushReadiness } from '../model/push'
import type { ReviewStore, ReviewWork } from '../ReviewStore'
import { commitMessageOf, keepCommitMessage } from './commitMessages'
import { confirmForcePush } from './confirmForcePush'
import styles from './writing.module.css'

interface CommitBarProps {
  readonly sessionId: string
  readonly data: ReviewData
  readonly work: ReviewWork | null
  readonly store: ReviewStore
  readonly say: (text: string) => void
}

/** The branch, and what turns changes into a commit and sends it off. */
export function CommitBar({ sessionId, data, work, store, say }: CommitBarProps) {
  const t = useText()
  // Read once, when the bar is mounted. A later change of sessionId alone would leave the old text
  // in the field.
  const [message, setMessage] = useState(() => commitMessageOf(sessionId))
  const field = useRef<HTMLTextAreaElement>(null)
  const { scope, status } = data
  const { ahead, behind, upstream } = scope.aheadBehind
  // Only the first reason is shown. Without a status the reason is 'disabled', so nothing can be
  // written until one is there; an empty list leaves the reason undefined, and writing is allowed.
  const [reason] = status?.writeDisabledReasons ?? ['disabled' as const]
  const writeDisabledText = reason
    ? t(`rightSidebar.review.writeDisabled.${reason}`, { operation: status?.inProgress[0] ?? '' })
    : null
  const staged = status?.stagedCount ?? 0
  // With nothing staged, two unstaged files and one untracked file the sum is 3, so there is
  // something to commit.
  const hasChanges = staged + (status?.unstagedCount ?? 0) + (status?.untrackedCount ?? 0) > 0
  const canCommit = !reason && hasChanges && message.trim() !== ''
  const push = pushReadiness(
    {
      ...{ branch: scope.branch, ahead, behind, upstream, writeDisabledText },
      hasTarget: scope.hasPushTarget,
      canWrite: !reason,
      pending: work === 'push',
    },
    t,
  )

  // The field and the kept message change together, otherwise the bar would come back with an
  // older text.
  const change = (text: string) => {
    setMessage(text)
    keepCommitMessage(sessionId, text)
  }

  // The field is as high as its text.
  // biome-ignore lint/correctness/useExhaustiveDependencies: the text decides.
  useEffect(() => {
    const { current } = field
    if (!current) return
    // The height is let go first, because scrollHeight is never less than the present height:
    // without this the field would grow but not shrink again.
    current.style.height = 'auto'
    current.style.height = `${current.scrollHeight + 2}px`
  }, [message])

  const commit = async () => {
    // The commit key gets here without the check that the button makes.
    if (!canCommit) return
    // The second argument is true when nothing is staged, the same case in which the button is
    // labelled for all changes. With two files staged it is false.
    const oid = await store.commit(message.trim(), staged === 0)
    // Without an oid there is no commit: the message stays where it is for another try.
    if (oid === undefined) return
    change('')
    say(t('rightSidebar.review.commit.done', { oid: oid.slice(0, 7) }))
    field.current?.focus()
  }

  const startPush = async () => {
    // The button is marked with aria-disabled alone, which doesn't stop clicks, so they have to be
    // stopped here.
    if (push.disabled) return
    let result = await store.push()
    if (result?.kind === 'needs-force') {
      if (!(await confirmForcePush(result, t))) return
      // The second push hands back the ref and the oid from the first answer, so it is tied to the
      // state of the remote that the user was asked about.
      result = await store.push({ remoteRef: result.remoteRef, expectedOid: result.expectedOid })
    }
    if (result?.kind === 'pushed') say(t('rightSidebar.review.push.done', { remote: result.remote }))
  }

  return (
    <div className={styles.commitBar}>
      {reason && <p className={styles.gate}>{writeDisabledText}</p>}
      {!reason && hasChanges && (
        <div className={styles.message}>
          <textarea
            ref={field}
            rows={1}
            aria-label={t('rightSidebar.review.commit.message')}
            placeholder={t('rightSidebar.review.commit.message')}
            value={message}
            onChange={(event) => change(event.currentTarget.value)}
            onKeyDown={(event) => {
              if (!isPressed(REVIEW_KEYS.commit, event)) return
              event.preventDefault()
              void commit()
            }}
          />
          <Tooltip text={t(`rightSidebar.review.commit.${staged ? 'stagedHint' : 'allHint'}`, { count: staged })}>
            <Button
              variant="primary"
              size="small"
              busy={work === 'commit'}
              onClick={() => (canCommit ? void commit() : field.current?.focus())}
            >
              {t(`rightSidebar.review.commit.${staged ? 'staged' : 'all'}`)}
            </Button>
          </Tooltip>
        </div>
      )}
      <div className={styles.branch}>
        <GitBranch size={14} />
        <span className={styles.branchName} title={scope.branch ?? undefined}>
          {scope.branch ?? t('rightSidebar.review.detached')}
        </span>
        {upstream !== null && (
          <Tooltip text={t('rightSidebar.review.aheadBehindTooltip', { ahead, behind, upstream })}>
            <span
              role="img"
              className={styles.aheadBehind}
              aria-label={t('rightSidebar.review.aheadBehindTooltip', { ahead, behind, upstream })}
            >
              ↑{ahead} ↓{behind}
            </span>
          </Tooltip>
        )}
        <span className={styles.space} />
        <Tooltip text={push.tooltip}>
          {/* It stays in reach while it can do nothing, so that it can say why. */}
          <button type="button" className={styles.push} aria-disabled={push.disabled} onClick={startPush}>
            {work === 'push' ? <Spinner size={14} /> : <ArrowUp size={14} />}
            {t('rightSidebar.review.push.label')}
          </button>
        </Tooltip>
      </div>
    </div>
  )
}
