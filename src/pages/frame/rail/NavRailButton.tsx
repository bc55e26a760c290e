import type { ComponentProps, ReactNode } from 'react'
import { Tooltip } from '../../ui/Tooltip'
import { NewsDot } from '../NewsDot'
import styles from './rail.module.css'

interface NavRailButtonProps extends Omit<ComponentProps<'button'>, 'children' | 'title'> {
  readonly icon: ReactNode
  /** The accessible name, shown as the tooltip, too. */
  readonly label: string
  readonly shortcut?: string | undefined
  /** The window shows what it leads to. */
  readonly active?: boolean
  readonly news?: ComponentProps<typeof NewsDot>['news'] | undefined
  /** It opens one where the tooltip would be. */
  readonly hasPanel?: boolean
}

export function NavRailButton(props: NavRailButtonProps) {
  const { icon, label, shortcut, active = false, news, hasPanel = false, ...rest } = props
  const button = (
    <button
      type="button"
      aria-label={label}
      aria-current={active ? 'page' : undefined}
      {...rest}
      className={styles.button}
    >
      {icon}
      {news && <NewsDot news={news} />}
    </button>
  )
  if (hasPanel) return button
  return (
    <Tooltip text={label} side="right" {...(shortcut && { shortcut })}>
      {button}
    </Tooltip>
  )
}
