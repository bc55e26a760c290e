/*
 * Lets the user have a new session work in a git worktree of its own, and choose its name and
 * source branch. All state lives in the FreshWorktree that both exported components receive: the
 * switch sets whether one is wanted, and the details then show its fields or, during the making,
 * its progress. Only the text typed for a branch is kept here.
 */
import { GitBranch } from 'lucide-react'
import { useId, useState } from 'react'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import { classNames } from '../../ui/classNames'
import { TextInput } from '../../ui/Field'
import { Select } from '../../ui/Select'
import { Tooltip } from '../../ui/Tooltip'
import controls from '../modelSelector/controls.module.css'
import type { FreshWorktree } from './freshWorktree'
import styles from './WorktreeChoice.module.css'

interface WorktreeProps {
  readonly worktree: FreshWorktree
}

/** Whether the session gets a copy of the project for itself. Nothing where git can't make one. */
export function WorktreeSwitch({ worktree }: WorktreeProps) {
  const t = useText()
  const { offer, isWanted, setWanted, progress } = worktree
  if (!offer) return null
  return (
    <Tooltip text={t('newSession.worktree.hint')}>
      <button
        type="button"
        aria-pressed={isWanted}
        disabled={progress !== undefined}
        className={classNames(controls.trigger, styles.switch)}
        onClick={() => setWanted(!isWanted)}
      >
        <GitBranch size={14} />
        {t('newSession.worktree.toggle')}
      </button>
    </Tooltip>
  )
}

/** The branch of the new worktree, and how far it is while it is being made. */
export function WorktreeDetails({ worktree, onClosed }: WorktreeProps & { readonly onClosed: () => void }) {
  const t = useText()
  const { offer, isWanted, name, setName, source, setSource, progress, cancel } = worktree
  // Comes before the check of the offer, so that the progress and the way to cancel stay in view
  // for as long as the worktree is being made.
  if (progress) {
    // A percent of null leaves the value attribute out, which makes the browser show a bar without
    // a known end. A value of 0 would show an empty bar instead.
    const { percent } = progress
    return (
      <div className={styles.details}>
        <span role="status" className={styles.words}>
          {t('newSession.worktree.making')}
        </span>
        <progress
          aria-label={t('newSession.worktree.making')}
          className={styles.progress}
          max={100}
          {...(percent === null ? {} : { value: percent })}
        />
        <Button
          size="small"
          onClick={() => {
            // The button that was pressed disappears with the progress, so onClosed lets the
            // parent put the focus elsewhere.
            cancel()
            onClosed()
          }}
        >
          {t('newSession.worktree.cancel')}
        </Button>
      </div>
    )
  }
  if (!offer || !isWanted) return null
  // The source goes first and the Set drops its second mention: "main" with the branches "dev" and
  // "main" gives "main", "dev". The select thus has an option for its value even if the offer
  // doesn't list that branch.
  const names = [...new Set([source, ...offer.branches])]
  return (
    <div className={styles.details}>
      <TextInput
        aria-label={t('newSession.worktree.name')}
        className={styles.name}
        value={name}
        placeholder={offer.suggestedName}
        maxLength={100}
        onValueChange={setName}
      />
      <span className={styles.words}>{t('newSession.worktree.source')}</span>
      {offer.isCut ? (
        <TypedBranch key={offer.repository} source={source} names={offer.branches} onTyped={setSource} />
      ) : (
        <Select
          aria-label={t('newSession.worktree.sourceLabel')}
          className={styles.source}
          value={source}
          options={names.map((branch) => ({ value: branch, label: branch }))}
          onValueChange={setSource}
        />
      )}
    </div>
  )
}

interface TypedBranchProps {
  readonly source: string
  readonly names: readonly string[]
  readonly onTyped: (branch: string) => void
}

/** Where there are too many branches for a list. */
function TypedBranch({ source, names, onTyped }: TypedBranchProps) {
  const t = useText()
  const listId = useId()
  // The source is only the first value; later changes of it don't reach this state. The parent
  // uses the repository as key, so another repository starts the field anew.
  const [typed, setTyped] = useState(source)
  return (
    <>
      <TextInput
        aria-label={t('newSession.worktree.sourceLabel')}
        className={styles.source}
        list={listId}
        value={typed}
        onValueChange={(next) => {
          // The field keeps the text as typed while the parent gets it trimmed. If the trimmed
          // text came back into the field, a space at its end would vanish during typing.
          setTyped(next)
          onTyped(next.trim())
        }}
      />
      <datalist id={listId}>
        {names.map((name) => (
          <option key={name} value={name} />
        ))}
      </datalist>
    </>
  )
}
