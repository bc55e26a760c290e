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

export function IconButton({ label, icon, shortcut, tooltipSide, className, ...rest }: IconButtonProps) {
  return (
    <Tooltip text={label} shortcut={shortcut} side={tooltipSide}>
      <button type="button" aria-label={label} {...rest} className={classNames(styles.button, className)}>
        {icon}
      </button>
    </Tooltip>
  )
}
