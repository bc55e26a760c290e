import { ANSWER_KEYS } from '../../common/viewKeys'
import { isGuestIn } from '../../host'
import { useMarkdownPlace } from '../../markdown'
import { useText } from '../../texts'
import { Button, type ButtonProps } from '../../ui/Button'
import styles from './interactions.module.css'

interface AnswerButtonProps extends ButtonProps {
  /** Its digit leads to it. */
  readonly answer: keyof typeof ANSWER_KEYS
  /** The Enter key gives it without a digit before. */
  readonly isUsual?: boolean
}

export function AnswerButton({ answer, isUsual = false, children, ...props }: AnswerButtonProps) {
  const t = useText()
  const { sessionId } = useMarkdownPlace()
  const { key: digit } = ANSWER_KEYS[answer]
  // Who was let into the session says no, or answers a question.
  if (answer !== 'deny' && isGuestIn(sessionId)) {
    return answer === 'allow' && <p className={styles.forOwner}>{t('devices.share.onlyOwnerAllows')}</p>
  }
  return (
    <Button {...props} aria-keyshortcuts={isUsual ? `${digit} Enter` : digit}>
      {children}
      <span aria-hidden className={styles.key}>
        {digit}
      </span>
    </Button>
  )
}
