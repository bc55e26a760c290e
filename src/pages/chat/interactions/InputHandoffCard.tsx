/*
 * Shows that the agent waits for the user to enter something on a web page, with the purpose and
 * the site of the request. Nothing typed there passes through this card: its answer carries only
 * allow, for done, or deny, for refused. Whether the request names a tab decides both the hint and
 * whether a button leads to that page.
 */
import type { InputHandoffRequest } from '@marnu/maker-shared/interactions'
import { KeyRound } from 'lucide-react'
import { useId } from 'react'
import { sidebarTabPanel } from '../../common/sidebarTabPanel'
import { tellFailure } from '../../common/tellFailure'
import { visibleText } from '../../common/visibleText'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import { AnswerButton } from './AnswerButton'
import styles from './interactions.module.css'
import { type RequestCardProps, useAnswer } from './useAnswer'

/**
 * Drafts are left out of the props, since the card has no field whose text would have to be kept.
 */
interface InputHandoffCardProps extends Pick<RequestCardProps<InputHandoffRequest>, 'request' | 'answer'> {
  readonly sessionId: string
}

/** Something that the user types on a page, and not here. The agent goes on by itself when the page has moved on. */
export function InputHandoffCard({ sessionId, request, answer }: InputHandoffCardProps) {
  const t = useText()
  const titleId = useId()
  // Only the done button shows that an answer is under way.
  const [send, isSending] = useAnswer(answer)
  // With a tabId the hint speaks of a page beside the chat and the button calls up that tab;
  // without one the page has a window of its own and there is no tab to show.
  const { purpose, site, tabId, isScripted } = request
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset has a look of its own
    <div className={styles.card} role="group" aria-labelledby={titleId}>
      <h2 id={titleId} className={styles.title}>
        <KeyRound size={15} />
        <span>{t('chat.inputHandoff.title')}</span>
      </h2>
      <p className={styles.hint}>{t(tabId ? 'chat.inputHandoff.beside' : 'chat.inputHandoff.ownWindow')}</p>
      {isScripted && <p className={styles.warning}>{t('chat.inputHandoff.scripted')}</p>}
      <div className={styles.subject}>
        <p>{visibleText(purpose)}</p>
        <p className={styles.path}>{visibleText(site)}</p>
      </div>
      <div className={styles.actions}>
        {tabId && (
          <Button variant="primary" onClick={() => void tellFailure(() => sidebarTabPanel.call(sessionId, tabId))}>
            {t('chat.inputHandoff.show')}
          </Button>
        )}
        <AnswerButton
          answer="allow"
          busy={isSending}
          onClick={() => void send({ kind: 'input_handoff', behavior: 'allow' })}
        >
          {t('chat.inputHandoff.done')}
        </AnswerButton>
        <AnswerButton
          answer="deny"
          variant="quiet"
          onClick={() => void send({ kind: 'input_handoff', behavior: 'deny' })}
        >
          {t('chat.inputHandoff.refuse')}
        </AnswerButton>
      </div>
    </div>
  )
}
