/*
 * Sends each change of the typed text to the page as a search, and steps through the matches with
 * Enter, Shift+Enter or the arrow buttons. Answers come back through the link's `found` state and
 * count only for the text that is in the field now. Unmounting sends an empty search.
 */
import { ChevronDown, ChevronUp, X } from 'lucide-react'
import { type KeyboardEvent, useEffect, useState } from 'react'
import { useText } from '../../texts'
import { IconButton } from '../../ui/IconButton'
import { useStore } from '../../ui/useStore'
import styles from './Browser.module.css'
import type { PageLink } from './PageLink'

/** Looks for a text in the page. */
export function FindBar({ link, onClose }: { readonly link: PageLink; readonly onClose: () => void }) {
  const t = useText()
  const [query, setQuery] = useState('')
  const found = useStore(link, (state) => state.found)
  // An answer for "ca" can arrive when the field already says "cat". It is ignored, and the arrows
  // stay disabled until the right one is there.
  const answer = found?.query === query ? found : null
  // A step of 0 searches for a text just typed, while -1 and 1 move between matches.
  const look = (step: -1 | 0 | 1, text = query) => link.send({ type: 'find', query: text, step })
  // The marks leave with the bar.
  useEffect(() => () => link.send({ type: 'find', query: '', step: 0 }), [link])
  const onKeyDown = (event: KeyboardEvent) => {
    // Enter that ends a composition must not jump to the next match.
    if (event.nativeEvent.isComposing) return
    if (event.key === 'Escape') onClose()
    else if (event.key === 'Enter' && event.target instanceof HTMLInputElement) look(event.shiftKey ? -1 : 1)
    else return
    event.preventDefault()
    event.stopPropagation()
  }
  const has = Boolean(answer?.count)
  return (
    <search className={styles.find} onKeyDown={onKeyDown}>
      <input
        className={styles.address}
        aria-label={t('rightSidebar.browser.find')}
        placeholder={t('rightSidebar.browser.find')}
        value={query}
        // biome-ignore lint/a11y/noAutofocus: the bar was opened to type here
        autoFocus
        onChange={({ target }) => {
          setQuery(target.value)
          // `query` still has the old text until the next render, so the new one is passed along.
          look(0, target.value)
        }}
      />
      <span role="status" className={styles.count}>
        {query &&
          answer &&
          (has ? t('find.place', { place: answer.index + 1, count: answer.count }) : t('find.nothing'))}
      </span>
      <IconButton label={t('find.previous')} icon={<ChevronUp size={16} />} disabled={!has} onClick={() => look(-1)} />
      <IconButton label={t('find.next')} icon={<ChevronDown size={16} />} disabled={!has} onClick={() => look(1)} />
      <IconButton label={t('find.close')} icon={<X size={16} />} onClick={onClose} />
    </search>
  )
}
