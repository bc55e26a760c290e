/*
 * Holds a queue of consent requests that arrive over the host bridge and shows the oldest as a
 * dialog. An answer, or a dismissal by the host, takes the request out of the queue, and the next
 * one then comes up. The answer goes back under the request's own id, so that the host can match
 * it. The body of the dialog depends on the kind of facts: a full list of permissions for an
 * install, otherwise what differs from the previous version.
 */
import type { GhostConsentFacts, GhostConsentRequest } from '@marnu/maker-shared/ghosts/permissions'
import { useEffect, useState } from 'react'
import { hostBridge } from '../../host'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import { Dialog } from '../../ui/Dialog'
import { useDialogExit } from '../../ui/useDialogExit'
import { useReading } from '../../ui/useReading'
import { tellFailure } from '../tellFailure'
import { visibleText } from '../visibleText'
import { PluginPermissions } from './PluginPermissions'
import styles from './PluginQuestion.module.css'

/** What this window is asked before a plug-in is installed or gets more rights. One question comes after the other. */
export function PluginQuestions() {
  const [questions, setQuestions] = useState<readonly GhostConsentRequest[]>([])
  // Both subscriptions live as long as the component. The updater form of setQuestions matters
  // because the effect runs only once: a captured list would stay the empty first one.
  useEffect(() => {
    const { onConsentRequested, onConsentDismissed } = hostBridge.ghosts
    const stops = [
      onConsentRequested((request) => setQuestions((open) => [...open, request])),
      onConsentDismissed(({ requestId }) => setQuestions((open) => open.filter((one) => one.requestId !== requestId))),
    ]
    return () => {
      for (const stop of stops) stop()
    }
  }, [])
  const [question] = questions
  if (!question) return null
  const { requestId } = question
  // Keyed by the request id, so the next question mounts a new dialog and takes over no exit or
  // reading state from the last.
  return (
    <PluginQuestion
      key={requestId}
      question={question}
      onAnswer={(confirmed) => {
        // Taken out before the host has replied, so the next question needn't wait for the call. A
        // failed call doesn't bring the question back.
        setQuestions((open) => open.filter((one) => one !== question))
        void tellFailure(() => hostBridge.ghosts.resolveConsent({ requestId, confirmed }))
      }}
    />
  )
}

interface PluginQuestionProps {
  readonly question: GhostConsentRequest
  readonly onAnswer: (isAgreed: boolean) => void
}

/**
 * Closing the dialog in any other way counts as a refusal. The two buttons answer only through
 * exit.close, which is handed the answer as a callback.
 */
function PluginQuestion({
  question: { requestId, initiator, origin, originLabel, facts },
  onAnswer,
}: PluginQuestionProps) {
  const t = useText()
  const exit = useDialogExit()
  const reading = useReading(requestId)
  const { kind } = facts
  const values = { name: visibleText(facts.name), version: visibleText(facts.version) }
  const source = originLabel ? visibleText(originLabel) : t(`settings.ghosts.consent.origins.${origin}`)
  return (
    <Dialog
      exit={exit}
      width={520}
      reading={reading}
      title={t(`settings.ghosts.consent.${kind}.title`, values)}
      description={initiator === 'agent' ? t('settings.ghosts.consent.byAgent', { source }) : source}
      onDismissed={() => onAnswer(false)}
      actions={
        <>
          <Button onClick={() => exit.close(() => onAnswer(false))}>{t('settings.ghosts.consent.refuse')}</Button>
          <Button variant="primary" reading={reading} onClick={() => exit.close(() => onAnswer(true))}>
            {t(`settings.ghosts.consent.${kind}.agree`)}
          </Button>
        </>
      }
    >
      <div className={styles.facts}>
        <ConsentFacts facts={facts} />
      </div>
    </Dialog>
  )
}

function ConsentFacts({ facts }: { readonly facts: GhostConsentFacts }) {
  const t = useText()
  // The check on kind also narrows the type: only below it are the fields of a change, such as
  // added and removed, there to read.
  if (facts.kind === 'install') {
    if (!facts.permissions.length) return <p>{t('settings.ghosts.consent.nothing')}</p>
    return (
      <>
        <h3>{t('settings.ghosts.consent.may')}</h3>
        <PluginPermissions items={facts.permissions} foldsTools />
      </>
    )
  }
  const { added, removed, unchangedCount, builtinOauthClientChanged, previousVersion } = facts
  return (
    <>
      <p>{t('settings.ghosts.consent.from', { version: visibleText(previousVersion) })}</p>
      {added.length > 0 && (
        <>
          <h3>{t('settings.ghosts.consent.added')}</h3>
          <PluginPermissions items={added} />
        </>
      )}
      {builtinOauthClientChanged && <p>{t('settings.ghosts.consent.loginsEnd')}</p>}
      {removed.length > 0 && (
        <>
          <h3>{t('settings.ghosts.consent.removed')}</h3>
          <PluginPermissions items={removed} />
        </>
      )}
      {unchangedCount > 0 && <p>{t('settings.ghosts.consent.unchanged', { count: unchangedCount })}</p>}
    </>
  )
}
