import type { QueuedAgentInput } from '@marnu/maker-shared/inputQueue'
import { readPersistedUserContent } from '@marnu/maker-shared/persistedUserContent'
import { Pencil } from 'lucide-react'
import { composerDrafts, isEmptyDraft, joinDrafts } from '../../stores/composerDrafts'
import { sessionStore, useSession } from '../../stores/sessions'
import { describeFailure, useText } from '../../texts'
import { Button } from '../../ui/Button'
import { IconButton } from '../../ui/IconButton'
import { notices } from '../../ui/notices'
import { draftOf } from './queuedInput'
import styles from './WaitingInputs.module.css'

interface WaitingInputsProps {
  readonly sessionId: string
  /** The pressed buttons vanish: who has used one writes on. */
  readonly focusText: () => void
}

/** The messages that wait for the agent, in their order. */
export function WaitingInputs({ sessionId, focusText }: WaitingInputsProps) {
  const t = useText()
  const waiting = useSession(sessionId, ({ pendingQueue }) => pendingQueue)
  const isPaused = useSession(sessionId, ({ queuePaused }) => queuePaused)
  if (!waiting.length) return null

  const drop = async (input: QueuedAgentInput) => {
    focusText()
    try {
      const dropped = await sessionStore.dropQueued(sessionId, input.clientId)
      if (!dropped) return notices.info(t('composer.waiting.tooLate'))
      const putBack = () => {
        const back = joinDrafts([composerDrafts.get(sessionId), draftOf(input)])
        composerDrafts.setComposerDraft(sessionId, back)
      }
      if (isEmptyDraft(composerDrafts.get(sessionId))) putBack()
      else notices.info(t('composer.waiting.removed'), { label: t('composer.waiting.putBack'), onSelect: putBack })
    } catch (failure) {
      notices.error(describeFailure(failure))
    }
  }
  const resume = () => {
    focusText()
    sessionStore.resumeQueue(sessionId).catch((failure: unknown) => notices.error(describeFailure(failure)))
  }

  return (
    <section aria-label={t('composer.waiting.label')} className={styles.waiting}>
      <header className={styles.header}>
        <span>{t(isPaused ? 'composer.waiting.paused' : 'composer.waiting.next')}</span>
        {isPaused && (
          <Button size="small" variant="quiet" onClick={resume}>
            {t('composer.waiting.resume')}
          </Button>
        )}
      </header>
      <ol className={styles.list}>
        {waiting.map((input) => (
          <li key={input.clientId} className={styles.row}>
            <span className={styles.text}>{previewOf(input)}</span>
            <IconButton
              className={styles.drop}
              label={t('composer.waiting.drop')}
              tooltipSide="top"
              icon={<Pencil size={13} />}
              onClick={() => void drop(input)}
            />
          </li>
        ))}
      </ol>
    </section>
  )
}

function previewOf({ text, persistedContent }: QueuedAgentInput): string {
  const { images = [], files = [] } = readPersistedUserContent(persistedContent) ?? {}
  const names = [...images, ...files].map(({ name }) => name ?? '')
  return [text.slice(0, 300).replace(/\s+/g, ' '), ...names].filter(Boolean).join(' · ')
}
