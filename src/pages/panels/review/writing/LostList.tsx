import type { ReactNode } from 'react'
import { useText } from '../../../texts'
import styles from './writing.module.css'

const MAX_NAMED = 500

interface LostListProps<Item> {
  readonly items: readonly Item[]
  readonly children: (item: Item) => ReactNode
}

/** Names what a question is about, one by one. It stands in a question, so it is made of lines alone. */
export function LostList<Item>({ items, children }: LostListProps<Item>) {
  const t = useText()
  return (
    <>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: a long list is read with the arrow keys. */}
      <span tabIndex={0} className={styles.lostFiles}>
        {items.slice(0, MAX_NAMED).map(children)}
      </span>
      {items.length > MAX_NAMED && (
        <span>{t('rightSidebar.review.discard.more', { count: items.length - MAX_NAMED })}</span>
      )}
    </>
  )
}
