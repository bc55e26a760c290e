import { Button, type ButtonProps } from '../../ui/Button'
import styles from './interactions.module.css'

interface AnswerButtonProps extends ButtonProps {
  /** Leads to it. Each answer has one digit on all cards, so that no habit allows what it means to deny. */
  readonly digit: '1' | '2' | '3'
  /** The Enter key gives it without a digit before. */
  readonly isUsual?: boolean
}

export function AnswerButton({ digit, isUsual = false, children, ...props }: AnswerButtonProps) {
  return (
    <Button {...props} aria-keyshortcuts={isUsual ? `${digit} Enter` : digit}>
      {children}
      <span aria-hidden className={styles.key}>
        {digit}
      </span>
    </Button>
  )
}
