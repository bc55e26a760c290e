import { Tooltip as Radix } from 'radix-ui'
import type { ReactElement, ReactNode } from 'react'
import styles from './Tooltip.module.css'

export interface TooltipProps {
  readonly text: ReactNode
  /** The keys that do the same, such as "Ctrl+N". */
  readonly shortcut?: string
  readonly side?: 'top' | 'right' | 'bottom' | 'left'
  /** It only repeats the name of the element, which a screen reader has said already. */
  readonly isName?: boolean
  /** One element that takes a ref. */
  readonly children: ReactElement
}

/** An empty description: without a label of its own, the whole of the tooltip would be one. */
const NAMELESS = { 'aria-hidden': true, 'aria-label': ' ' } as const

export function Tooltip({ text, shortcut, side = 'bottom', isName = false, children }: TooltipProps) {
  return (
    <Radix.Root>
      <Radix.Trigger asChild>{children}</Radix.Trigger>
      <Radix.Portal>
        <Radix.Content
          {...(isName && NAMELESS)}
          side={side}
          sideOffset={6}
          collisionPadding={8}
          className={styles.tooltip}
        >
          {text}
          {shortcut && <span className={styles.shortcut}>{shortcut}</span>}
        </Radix.Content>
      </Radix.Portal>
    </Radix.Root>
  )
}
