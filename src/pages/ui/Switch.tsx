/*
 * Draws a controlled Radix switch: it shows `checked` as given, so a click moves it only after the
 * caller has taken `onCheckedChange` and passed the new value back.
 */
import { Switch as Radix } from 'radix-ui'
import type { FieldAttributes } from './Field'
import styles from './Switch.module.css'

export interface SwitchProps extends Partial<FieldAttributes> {
  readonly checked: boolean
  readonly onCheckedChange: (checked: boolean) => void
  readonly disabled?: boolean
  readonly 'aria-label'?: string
  readonly 'aria-labelledby'?: string
}

/** For a setting that takes effect at once. */
export function Switch(props: SwitchProps) {
  return (
    <Radix.Root {...props} className={styles.track}>
      <Radix.Thumb className={styles.thumb} />
    </Radix.Root>
  )
}
