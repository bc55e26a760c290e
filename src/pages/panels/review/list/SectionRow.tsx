/*
 * Draws a heading line of the list: the translated section title, the file count, the change
 * counts and a quiet button for each action. The title and the button texts are looked up in the
 * translations by id, so a new section or action id needs a text of its own.
 */
import { useText } from '../../../texts'
import { Button } from '../../../ui/Button'
import type { ReviewSection } from '../model/reviewSections'
import { ChangeCounts } from './ChangeCounts'
import type { RowAction } from './DiffList'
import styles from './list.module.css'

interface SectionRowProps {
  readonly section: ReviewSection
  readonly actions: readonly RowAction[]
  /**
   * Its buttons can be reached with the Tab key only while this is true; otherwise they get
   * tabIndex -1.
   */
  readonly isCursor: boolean
}

/** The heading of the staged or the other changes. */
export function SectionRow({ section, actions, isCursor }: SectionRowProps) {
  const t = useText()
  return (
    <div className={styles.bar}>
      <span className={styles.sectionTitle}>{t(`rightSidebar.review.sections.${section.id}`)}</span>
      <span className={styles.count} data-drawn={section.fileCount} />
      <span className={styles.space} />
      <ChangeCounts {...section} />
      {actions.map(({ id, label, icon, run }) => (
        <Button
          key={id}
          size="small"
          variant="quiet"
          className={styles.sectionButton}
          icon={icon}
          aria-label={label}
          title={label}
          tabIndex={isCursor ? 0 : -1}
          onClick={run}
        >
          <span>{t(`rightSidebar.review.verbs.${id}`)}</span>
        </Button>
      ))}
    </div>
  )
}
