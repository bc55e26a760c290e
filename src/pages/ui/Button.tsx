import type { ComponentProps, ReactNode } from 'react'
import styles from './Button.module.css'
import { classNames } from './classNames'
import { Spinner } from './Spinner'
import type { Reading } from './useReading'

export interface ButtonProps extends ComponentProps<'button'> {
  /** One primary button at most for each region of the screen. */
  readonly variant?: 'primary' | 'secondary' | 'quiet' | 'danger'
  readonly size?: 'small' | 'medium'
  readonly icon?: ReactNode
  /** Shows a spinner in place of the icon; the button keeps its focus but does nothing. */
  readonly busy?: boolean
  /** It lets something happen: until that can have been read, a press only leads on to the rest of it. */
  readonly reading?: Reading
}

export function Button({
  variant = 'secondary',
  size = 'medium',
  icon,
  busy = false,
  reading,
  className,
  children,
  onClick,
  ...rest
}: ButtonProps) {
  const isEarly = reading?.isRead === false
  return (
    <button
      type="button"
      {...rest}
      aria-disabled={busy || isEarly || undefined}
      onClick={
        busy || isEarly
          ? (event) => {
              event.preventDefault()
              if (isEarly) reading.goOn()
            }
          : onClick
      }
      className={classNames(styles.button, styles[variant], styles[size], className)}
    >
      {busy ? <Spinner size={14} /> : icon}
      {children}
    </button>
  )
}
