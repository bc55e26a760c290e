/*
 * Counts the results of a scan and shows them as four cards. The figures are worked out anew on
 * each render from the scan alone.
 */
import type { PastSessionScan } from '@marnu/maker-shared/channels'
import { useText } from '../../texts'
import styles from './import.module.css'

/** What was found, in four figures. */
export function ImportScanSummary({ scan }: { readonly scan: PastSessionScan }) {
  const t = useText()
  const { candidates, rejected } = scan
  // Whatever is not in the project bucket counts as dialogue, so the two always add up to the
  // total: 10 candidates with 4 in projects leave 6. Rejected ones are not among the candidates;
  // counts of 2 and 3 give 5 filtered besides those 10.
  const projects = candidates.filter(({ sidebarBucket }) => sidebarBucket === 'project').length
  const figures = {
    total: candidates.length,
    projects,
    dialogue: candidates.length - projects,
    filtered: Object.values(rejected).reduce((sum, count) => sum + count, 0),
  }
  return (
    <dl className={styles.summary}>
      {(['total', 'projects', 'dialogue', 'filtered'] as const).map((name) => (
        <StatCard
          key={name}
          label={t(`settings.sessionImport.summary.${name}`)}
          value={figures[name]}
          hint={t(`settings.sessionImport.summary.${name}Hint`)}
        />
      ))}
    </dl>
  )
}

interface StatCardProps {
  readonly label: string
  readonly value: number
  readonly hint: string
}

function StatCard({ label, value, hint }: StatCardProps) {
  return (
    <div className={styles.stat}>
      <dt title={label}>{label}</dt>
      <dd>{value}</dd>
      <dd className={styles.hint}>{hint}</dd>
    </div>
  )
}
