import type { TaskTag } from '@marnu/maker-shared/taskTags'
import { translate, useText } from '../../texts'
import { classNames } from '../../ui/classNames'
import styles from './TagDots.module.css'

/** The tags of a session, each as a dot in its colour. */
export function TagDots({ tags }: { readonly tags: readonly TaskTag[] }) {
  useText()
  if (!tags.length) return null
  const label = tags.map(tagLabel).join(', ')
  return (
    <span role="img" aria-label={label} title={label} className={styles.dots}>
      {tags.map((tag) => (
        <TagDot key={tag.id} color={tag.color} />
      ))}
    </span>
  )
}

export function TagDot({ color, isLarge }: { readonly color: TaskTag['color']; readonly isLarge?: boolean }) {
  return <span className={classNames(styles.dot, isLarge && styles.large)} data-color={color} />
}

/** The tags that everybody has are called after their colours, in the user's language. */
export function tagLabel({ name, nameCustomized, color }: TaskTag): string {
  return nameCustomized ? name : translate(`arrangement.tags.colors.${color}`)
}
