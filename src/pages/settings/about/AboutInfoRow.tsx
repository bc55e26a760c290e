import { SettingRow } from '../../ui/SettingRow'
import styles from './about.module.css'

interface AboutInfoRowProps {
  readonly label: string
  readonly value: string
  /** What the pointer shows; the value where nothing else is given. */
  readonly title?: string
  readonly dim?: boolean
}

/** A fact about the app. A long one is cut short. */
export function AboutInfoRow({ label, value, title = value, dim = false }: AboutInfoRowProps) {
  return (
    <SettingRow label={label}>
      {() => (
        <span data-selectable title={title} data-dim={dim || undefined} className={styles.value}>
          {value}
        </span>
      )}
    </SettingRow>
  )
}
