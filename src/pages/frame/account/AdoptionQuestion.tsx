/*
 * Lets the user choose what a new account begins with, then shows how far the copying is. The host
 * holds the state: it comes through a subscription and one first read, and the step it names
 * decides what is rendered. An answer goes back to the host with the id of its question and
 * changes nothing here, so the next step has to come from the host.
 */
import type { AdoptionState, AdoptionQuestion as Question } from '@marnu/maker-shared/channels'
import { useEffect, useState } from 'react'
import { hostBridge } from '../../host'
import { sizeLabel } from '../../sizeLabels'
import { untilAtRest } from '../../stores/sessions/untilAtRest'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import { Dialog } from '../../ui/Dialog'
import { Spinner } from '../../ui/Spinner'
import { useDialogExit } from '../../ui/useDialogExit'
import styles from './AdoptionQuestion.module.css'

/**
 * Stands until the host reports something, so nothing is rendered before that.
 */
const NONE: AdoptionState = { step: 'none' }

/** What a new account begins with: asked once, before its data opens. */
export function AdoptionQuestion() {
  const [state, setState] = useState<AdoptionState>(NONE)
  useEffect(() => {
    // A pushed state is newer than the answer to the read. If 'copying' is pushed while the read
    // is still pending, a late 'asking' is dropped.
    let isTold = false
    // Subscribed before the read begins, so that no change between the two is missed.
    const stop = hostBridge.adoption.onStateChanged((next) => {
      isTold = true
      setState(next)
    })
    // The page may have been loaded anew in the middle of it.
    void untilAtRest()
      .then(hostBridge.adoption.getState)
      .then(
        (found) => isTold || setState(found),
        () => {}, // then there is nothing to ask
      )
    return stop
  }, [])
  // Another id mounts a new dialog with an exit of its own; a change under the same id keeps the
  // one that is open.
  if (state.step === 'asking') return <Asking key={state.question.id} question={state.question} />
  return state.step === 'copying' && <Copying progress={state.progress} />
}

function Asking({ question: { id, sessions, bytes, failure } }: { readonly question: Question }) {
  const t = useText()
  const exit = useDialogExit()
  // Returns the handler rather than calling the host, so building the buttons sends nothing.
  const answer = (choice: 'adopt' | 'begin-empty' | 'cancel') => () => void hostBridge.adoption.answer(id, choice)
  const facts = { count: sessions, size: sizeLabel(bytes) }
  return (
    <Dialog
      exit={exit}
      title={t('account.adoption.title')}
      description={t(sessions ? 'account.adoption.text' : 'account.adoption.settingsOnly', facts)}
      onDismissed={answer('cancel')}
      actions={
        <>
          <Button onClick={() => exit.close(answer('cancel'))}>{t('ui.cancel')}</Button>
          <Button onClick={() => exit.close(answer('begin-empty'))}>{t('account.adoption.beginEmpty')}</Button>
          <Button variant="primary" onClick={() => exit.close(answer('adopt'))}>
            {t('account.adoption.adopt')}
          </Button>
        </>
      }
    >
      <p>{t('account.adoption.hint')}</p>
      {failure && (
        <p role="alert" className={styles.failure}>
          {t(`account.adoption.failure.${failure}`, facts)}
        </p>
      )}
    </Dialog>
  )
}

function Copying({ progress }: { readonly progress: number }) {
  const t = useText()
  // The progress is a fraction: 0.42 becomes 42 percent, written as the default locale does.
  const percent = new Intl.NumberFormat(undefined, { style: 'percent' }).format(progress)
  return (
    <div role="alertdialog" aria-label={t('account.adoption.copying')} data-blocks-shortcuts className={styles.copying}>
      <p>
        <Spinner />
        <span role="status">{t('account.adoption.copying')}</span>
        <span className={styles.percent}>{percent}</span>
      </p>
    </div>
  )
}
