import { X } from 'lucide-react'
import type { KeyboardEvent, ReactNode } from 'react'
import { flushSync } from 'react-dom'
import { useShortcutLabel } from '../../common/shortcutLabels'
import { useAppShortcut } from '../../common/shortcuts'
import { useText } from '../../texts'
import { IconButton } from '../../ui/IconButton'
import { SearchInput } from '../../ui/SearchInput'
import { frameState } from '../frameState'
import styles from './SearchField.module.css'

const FIELD_ID = 'session-search'

export interface SearchFieldProps {
  readonly value: string
  readonly onValueChange: (value: string) => void
  /** What to look for. Letters that an input method still puts together are not part of it. */
  readonly onSearch: (query: string) => void
  readonly onKeyDown: (event: KeyboardEvent) => void
  /** Stands at the end of the field. */
  readonly children?: ReactNode
}

export function SearchField({ value, onValueChange, onSearch, onKeyDown, children }: SearchFieldProps) {
  const t = useText()
  const shortcut = useShortcutLabel('search-conversations')
  return (
    <SearchInput
      className={styles.search}
      isQuiet
      id={FIELD_ID}
      label={t('sessionList.search')}
      value={value}
      onValueChange={onValueChange}
      onInput={({ nativeEvent, currentTarget }) => {
        if (!(nativeEvent as InputEvent).isComposing) onSearch(currentTarget.value)
      }}
      onCompositionEnd={({ currentTarget }) => onSearch(currentTarget.value)}
      onKeyDown={(event) => {
        if (!event.nativeEvent.isComposing) onKeyDown(event)
      }}
    >
      {!value && shortcut && <span className={styles.shortcut}>{shortcut}</span>}
      <span className={styles.buttons}>
        {children}
        {value && (
          <IconButton
            className={styles.clear}
            label={t('sessionList.clearSearch')}
            icon={<X size={14} />}
            onClick={() => {
              onValueChange('')
              onSearch('')
              focusSearchField()
            }}
          />
        )}
      </span>
    </SearchInput>
  )
}

export function focusSearchField(): void {
  document.getElementById(FIELD_ID)?.focus()
}

export const isInSearchField = (): boolean => document.activeElement?.id === FIELD_ID

/** Leads to the field from anywhere in the frame, and brings the sidebar back for it. */
export function openSearchField(): void {
  // The next letter is already meant for the field.
  if (!frameState.getSnapshot().isSidebarShown) flushSync(frameState.toggleSidebar)
  focusSearchField()
}

export function useSearchShortcut(): void {
  useAppShortcut('search-conversations', () => {
    openSearchField()
    return true
  })
}
