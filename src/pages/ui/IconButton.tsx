/*
 * Draws a button that shows only an icon and takes its name from one label, which feeds both the
 * tooltip and `aria-label`. The shortcut goes to the tooltip as written and, respelled, to
 * `aria-keyshortcuts`.
 */
import type { ComponentProps, ReactNode } from 'react'
import { classNames } from './classNames'
import styles from './IconButton.module.css'
import { Tooltip, type TooltipProps } from './Tooltip'

export interface IconButtonProps extends Omit<ComponentProps<'button'>, 'children'> {
  /** The accessible name, shown as the tooltip, too. */
  readonly label: string
  readonly icon: ReactNode
  readonly shortcut?: string
  readonly tooltipSide?: TooltipProps['side']
}

/** The keys by the names that assistive technology knows. */
const ARIA_KEYS: Readonly<Record<string, string>> = {
  Ctrl: 'Control',
  Esc: 'Escape',
  '⌘': 'Meta+',
  '⌥': 'Alt+',
  '⇧': 'Shift+',
  '⌃': 'Control+',
}
/**
 * "Ctrl+N" becomes "Control+N", and "⌘⇧K" becomes "Meta+Shift+K": the symbols are written without
 * a plus, so their names bring one along.
 */
const ariaKeys = (shortcut: string) => shortcut.replace(/Ctrl|Esc|[⌘⌥⇧⌃]/g, (key) => ARIA_KEYS[key] ?? key)

export function IconButton({ label, icon, shortcut, tooltipSide, className, ...rest }: IconButtonProps) {
  // `rest` comes after the defaults, so a caller can override `type`; `className` is added to the
  // button's own instead.
  return (
    <Tooltip text={label} shortcut={shortcut} side={tooltipSide} isName>
      <button
        type="button"
        aria-label={label}
        aria-keyshortcuts={shortcut && ariaKeys(shortcut)}
        {...rest}
        className={classNames(styles.button, className)}
      >
        {icon}
      </button>
    </Tooltip>
  )
}
