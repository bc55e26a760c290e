import type { ComponentProps, ReactNode } from 'react'
import styles from './Button.module.css'
import { classNames } from './classNames'
import { Spinner } from './Spinner'

export interface ButtonProps extends ComponentProps<'button'> {
  /** One primary button at most for each region of the screen. */
  readonly variant?: 'primary' | 'secondary' | 'quiet' | 'danger'
  readonly size?: 'small' | 'medium'
  readonly icon?: ReactNode
  /** Shows a spinner in place of the icon; the button keeps its focus but does nothing. */
  readonly busy?: boolean
}

export function Button({
  variant = 'secondary',
  size = 'medium',
  icon,
  busy = false,
  className,
  children,
  onClick,
  ...rest
}: ButtonProps) {
  return (
    <button
      type="button"
      {...rest}
      aria-disabled={busy || undefined}
      onClick={busy ? (event) => event.preventDefault() : onClick}
      className={classNames(styles.button, styles[variant], styles[size], className)}
    >
      {busy ? <Spinner size={14} /> : icon}
      {children}
    </button>
  )
}
