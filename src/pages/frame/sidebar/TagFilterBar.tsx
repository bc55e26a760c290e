import { X } from 'lucide-react'
import { useText } from '../../texts'
import { useStore } from '../../ui/useStore'
import { arrangement } from './arrangement'
import { changeSidebarView, sidebarView, toggled } from './sidebarView'
import { TagDot, tagLabel } from './TagDots'
import styles from './TagFilterBar.module.css'

/** Says that the list shows only sessions with these tags. A click takes one out. */
export function TagFilterBar() {
  const t = useText()
  const { tagFilter } = useStore(sidebarView())
  const { tags } = useStore(arrangement)
  const chosen = tags.filter(({ id }) => tagFilter.includes(id))
  if (!chosen.length) return null
  return (
    <div className={styles.bar}>
      {chosen.map((tag) => (
        <button
          key={tag.id}
          type="button"
          className={styles.tag}
          aria-label={t('arrangement.tags.stopFilter', { name: tagLabel(tag) })}
          onClick={() => changeSidebarView({ tagFilter: toggled(tagFilter, tag.id) })}
        >
          <TagDot color={tag.color} />
          <span>{tagLabel(tag)}</span>
          <X size={12} />
        </button>
      ))}
    </div>
  )
}
