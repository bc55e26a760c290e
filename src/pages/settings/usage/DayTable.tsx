/*
 * Lists the totals of the days in a fold-out table. The map is copied and reversed, so the latest
 * day comes first only if the map was filled from the earliest day on.
 */
import { useState } from 'react'
import type { SpendingTotal } from '../../common/money'
import { useText } from '../../texts'
import { dayName } from './DayChart'
import { UsageTable } from './UsageTable'
import styles from './usage.module.css'

/** The figures behind the chart, the latest day first. */
export function DayTable({ totals }: { readonly totals: ReadonlyMap<string, SpendingTotal> }) {
  const t = useText()
  // Follows the `details` element, so that the rows, up to a year of them, are built only while it
  // stands open.
  const [isOpen, setOpen] = useState(false)
  return (
    <details className={styles.days} onToggle={(event) => setOpen(event.currentTarget.open)}>
      <summary>{t('accountUsage.byDay')}</summary>
      {isOpen && (
        <UsageTable
          nameTitle={t('accountUsage.day')}
          rows={[...totals].reverse().map(([day, total]) => ({ key: day, name: dayName(day), total }))}
        />
      )}
    </details>
  )
}
