import { CaseSensitive, Regex, Search, WholeWord, X } from 'lucide-react'
import { type KeyboardEvent, type Ref, useImperativeHandle, useRef } from 'react'
import { useText } from '../../../texts'
import { TextInput } from '../../../ui/Field'
import { IconButton } from '../../../ui/IconButton'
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

const OPTIONS = [
  ['matchCase', CaseSensitive],
  ['wholeWord', WholeWord],
  ['isRegex', Regex],
] as const

export function SearchBar({ ref, query, choices, onQuery, onChoices, onLeave }: SearchBarProps) {
  const t = useText()
  const bar = useRef<HTMLDivElement>(null)
  const focus = () => bar.current?.querySelector('input')?.focus()
  useImperativeHandle(ref, () => ({ focus }))
  const labels = {
    matchCase: t('ccAgent.workdirBrowse.searchPanel.matchCase'),
    wholeWord: t('ccAgent.workdirBrowse.searchPanel.wholeWord'),
    isRegex: t('ccAgent.workdirBrowse.searchPanel.regex'),
  }
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.nativeEvent.isComposing) return
    if (event.key === 'ArrowDown' || (event.key === 'Enter' && query)) onLeave()
    else if (event.key === 'Escape') {
      onQuery('')
      if (!query) onLeave()
    } else return
    event.preventDefault()
  }
  return (
    <div ref={bar} className={styles.bar}>
      <Search size={14} className={styles.icon} />
      <TextInput
        type="search"
        aria-label={t('ccAgent.workdirBrowse.searchPanel.field')}
        placeholder={t('ccAgent.workdirBrowse.searchPanel.field')}
        value={query}
        onValueChange={onQuery}
        onKeyDown={onKeyDown}
      />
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
              onQuery('')
              focus()
            }}
          />
        </div>
      )}
    </div>
  )
}
