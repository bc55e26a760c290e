/*
 * Lets the user edit a goal's objective and its three limits, which are held as text while the
 * dialog is open. Opening turns the stored numbers into text, and saving turns them back and sends
 * them as a patch to the bridge of the goal's session. The dialog closes only once that update has
 * succeeded. A failure is shown in the form and leaves the entries as they were typed.
 */
import type { GoalPatch, GoalState } from '@marnu/maker-shared/goals'
import { type FormEvent, useId, useState } from 'react'
import { bridgeOf } from '../../host'
import { describeFailure, useText } from '../../texts'
import { Button } from '../../ui/Button'
import { Dialog } from '../../ui/Dialog'
import { TextArea, TextField } from '../../ui/Field'
import { useDialogExit } from '../../ui/useDialogExit'
import styles from './GoalDialog.module.css'

/**
 * Each name serves as a field of the goal, a key of the patch and the end of a text key, so a new
 * limit needs all three, and a starting value in the state below.
 */
const LIMITS = ['maxTurns', 'budgetTokens', 'noProgressLimit'] as const
type Limit = (typeof LIMITS)[number]

/** Tokens are entered in thousands. */
const unitOf = (limit: Limit) => (limit === 'budgetTokens' ? 1000 : 1)

interface GoalDialogProps {
  readonly goal: GoalState
  readonly onClosed: () => void
}

/** What the session works towards, and when it stops at the latest. */
export function GoalDialog({ goal, onClosed }: GoalDialogProps) {
  const t = useText()
  const exit = useDialogExit()
  const formId = useId()
  const [objective, setObjective] = useState(goal.objective)
  // Read once, when the dialog mounts. A missing limit becomes an empty field, while 1500 tokens
  // become '1.5'.
  const [limits, setLimits] = useState(() => {
    const shown = (limit: Limit) => String((goal[limit] ?? 0) / unitOf(limit) || '')
    return {
      maxTurns: shown('maxTurns'),
      budgetTokens: shown('budgetTokens'),
      noProgressLimit: shown('noProgressLimit'),
    }
  })
  // Any edit in the form clears both messages, so an error never stands beside text that has
  // changed since.
  const [problem, setProblem] = useState<{ readonly objective?: string; readonly other?: string }>({})

  const save = async (event: FormEvent) => {
    event.preventDefault()
    if (!objective.trim()) return setProblem({ objective: t('goals.objectiveMissing') })
    // The reverse of the division above: '1.5' thousand tokens become 1500. Empty, zero,
    // unreadable or rounded to 0 all become null, as with '0.4' turns.
    const given = LIMITS.map((limit) => [limit, Math.round(Number(limits[limit]) * unitOf(limit)) || null])
    // The limits are sent every time, null included, but the objective only when it differs from
    // the goal's.
    const patch: GoalPatch = { ...(objective !== goal.objective && { objective }), ...Object.fromEntries(given) }
    try {
      await bridgeOf(goal.sessionId).goals.update(goal.sessionId, patch)
      exit.close(onClosed)
    } catch (error) {
      setProblem({ other: describeFailure(error) })
    }
  }

  // The save button stands outside the form element and submits it through formId. With noValidate
  // the browser doesn't hold back a value such as 1.5, so save has to cope with whatever was
  // entered.
  return (
    <Dialog
      exit={exit}
      title={t('goals.changeTitle')}
      width={460}
      onDismissed={onClosed}
      actions={
        <>
          <Button onClick={() => exit.close(onClosed)}>{t('goals.cancel')}</Button>
          <Button variant="primary" type="submit" form={formId}>
            {t('goals.save')}
          </Button>
        </>
      }
    >
      <form id={formId} className={styles.form} onSubmit={save} onChange={() => setProblem({})} noValidate>
        <TextArea
          label={t('goals.objective')}
          error={problem.objective}
          rows={3}
          value={objective}
          onValueChange={setObjective}
        />
        <fieldset className={styles.limits}>
          <legend>{t('goals.limits')}</legend>
          {LIMITS.map((limit) => (
            <TextField
              key={limit}
              label={t(`goals.${limit}`)}
              type="number"
              min={1}
              value={limits[limit]}
              onValueChange={(value) => setLimits({ ...limits, [limit]: value.replace(/[^\d.]/g, '') })}
            />
          ))}
        </fieldset>
        <p className={styles.hint}>{t('goals.limitsHint')}</p>
        {problem.other && (
          <p role="alert" className={styles.error}>
            {problem.other}
          </p>
        )}
      </form>
    </Dialog>
  )
}
