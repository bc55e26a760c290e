import { useText } from '../../../texts'
import type { ReviewSection } from '../model/reviewSections'
import { ChangeCounts } from './ChangeCounts'
import type { RowAction } from './DiffList'
import styles from './list.module.css'
import { RowButtons } from './RowButtons'

interface SectionRowProps {
  readonly section: ReviewSection
  readonly actions: readonly RowAction[]
  readonly isCursor: boolean
}

/** The heading of the staged or the other changes. */
export function SectionRow({ section, ...buttons }: SectionRowProps) {
  const t = useText()
  return (
    <div className={styles.bar}>
      <span className={styles.sectionTitle}>{t(`rightSidebar.review.sections.${section.id}`)}</span>
      <span className={styles.count} data-drawn={section.fileCount} />
      <span className={styles.space} />
      <ChangeCounts {...section} />
      <RowButtons {...buttons} />
    </div>
  )
}
