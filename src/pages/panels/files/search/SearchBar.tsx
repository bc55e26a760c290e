/*
 * Draws the search field with its three switches and a button that clears it. It holds neither the
 * query nor the choices: both come from the caller, and each change goes back through onQuery or
 * onChoices. The keys that leave the field call onLeave, and the caller can bring the focus back
 * through the handle.
 */
import { CaseSensitive, Regex, WholeWord, X } from 'lucide-react'
import { type KeyboardEvent, type Ref, useImperativeHandle, useRef } from 'react'
import { useText } from '../../../texts'
import { IconButton } from '../../../ui/IconButton'
import { SearchInput } from '../../../ui/SearchInput'
import styles from './SearchBar.module.css'
import type { SearchChoices } from './TextSearchStore'

export interface SearchBarHandle {
  focus(): void
}

interface SearchBarProps {
  readonly ref?: Ref<SearchBarHandle>
  readonly query: string
  readonly choices: SearchChoices
  readonly onQuery: (query: string) => void
  readonly onChoices: (choices: SearchChoices) => void
  /** Into what was found. */
  readonly onLeave: () => void
}

/**
 * As constants the names keep their literal types, so each can index both the labels and the
 * choices.
 */
const OPTIONS = [
  ['matchCase', CaseSensitive],
  ['wholeWord', WholeWord],
  ['isRegex', Regex],
] as const

export function SearchBar({ ref, query, choices, onQuery, onChoices, onLeave }: SearchBarProps) {
  const t = useText()
  const field = useRef<HTMLInputElement>(null)
  const focus = () => field.current?.focus()
  useImperativeHandle(ref, () => ({ focus }))
  const labels = {
    matchCase: t('ccAgent.workdirBrowse.searchPanel.matchCase'),
    wholeWord: t('ccAgent.workdirBrowse.searchPanel.wholeWord'),
    isRegex: t('ccAgent.workdirBrowse.searchPanel.regex'),
  }
  const onKeyDown = (event: KeyboardEvent) => {
    // While an input method composes a character, Enter and the arrows belong to it.
    if (event.nativeEvent.isComposing) return
    // Enter in an empty field is left to the browser, because there are no results to go to.
    if (event.key === 'ArrowDown' || (event.key === 'Enter' && query)) onLeave()
    else if (event.key === 'Escape') {
      // The first Escape clears the field and the second leaves it. query is still the value of
      // this render, so the press that clears does not leave as well.
      onQuery('')
      if (!query) onLeave()
    } else return
    // Only handled keys get this far. Without the return above, letters could no longer be typed.
    event.preventDefault()
  }
  return (
    <SearchInput
      ref={field}
      className={styles.bar}
      label={t('ccAgent.workdirBrowse.searchPanel.field')}
      value={query}
      onValueChange={onQuery}
      onKeyDown={onKeyDown}
    >
      {query && (
        <div className={styles.options}>
          {OPTIONS.map(([choice, Icon]) => (
            <IconButton
              key={choice}
              label={labels[choice]}
              icon={<Icon size={14} />}
              aria-pressed={choices[choice]}
              onClick={() => onChoices({ ...choices, [choice]: !choices[choice] })}
            />
          ))}
          <IconButton
            label={t('ccAgent.workdirBrowse.searchPanel.clear')}
            icon={<X size={14} />}
            onClick={() => {
              // The buttons vanish with the query, so the focus has to move from this one to the
              // field.
              onQuery('')
              focus()
            }}
          />
        </div>
      )}
    </SearchInput>
  )
}
