/*
 * A button that opens a popup with a search field and a list to choose from. The focus stays in
 * the field, which moves a cursor through the list by key, while the pointer moves the same
 * cursor. The query and the cursor live in the list, which is mounted only while the popup is
 * open, so each opening starts afresh.
 */
import { Check, ChevronDown } from 'lucide-react'
import { Popover } from 'radix-ui'
import { type KeyboardEvent, useEffect, useId, useRef, useState } from 'react'
import { useText } from '../../../texts'
import popup from '../../../ui/popup.module.css'
import { MAX_SHOWN_CHOICES } from '../limits'
import styles from './toolbar.module.css'

export interface Choice {
  readonly id: string
  readonly name: string
  readonly detail?: string
}

interface ChoicePickerProps {
  readonly label: string
  readonly choices: readonly Choice[]
  readonly chosenId: string | null
  readonly onChoose: (id: string) => void
}

/** A choice among many branches, commits or turns, narrowed down by typing. */
export function ChoicePicker({ label, choices, chosenId, onChoose }: ChoicePickerProps) {
  const [isOpen, setOpen] = useState(false)
  // The chosen id need not be among the choices; the button then shows the id itself.
  const chosen = choices.find(({ id }) => id === chosenId)
  return (
    <Popover.Root open={isOpen} onOpenChange={setOpen}>
      <Popover.Trigger className={styles.picker}>
        <span className={styles.pickerLabel}>{label}</span>
        <span className={styles.pickerValue}>{chosen?.name ?? chosenId}</span>
        <ChevronDown size={14} />
      </Popover.Trigger>
      <Popover.Portal>
        <Popover.Content align="start" sideOffset={4} collisionPadding={8} className={popup.popup} aria-label={label}>
          <ChoiceList
            label={label}
            choices={choices}
            chosenId={chosenId}
            onChoose={(id) => {
              // A choice closes the popup here, as the list itself knows nothing of being open.
              setOpen(false)
              onChoose(id)
            }}
          />
        </Popover.Content>
      </Popover.Portal>
    </Popover.Root>
  )
}

function ChoiceList({ label, choices, chosenId, onChoose }: ChoicePickerProps) {
  const t = useText()
  const listId = useId()
  const list = useRef<HTMLDivElement>(null)
  const [query, setQuery] = useState('')
  // "Fix  Log" becomes "fix" and "log". An empty query leaves no words, and every() on none is
  // true, so all choices are found.
  const words = query.toLowerCase().split(/\s+/).filter(Boolean)
  const found = choices.filter(({ name, detail = '' }) => {
    // The words may stand in any order and be spread over name and detail.
    const text = `${name} ${detail}`.toLowerCase()
    return words.every((word) => text.includes(word))
  })
  // Only this many are drawn; the note at the end of the list counts the rest.
  const shown = found.slice(0, MAX_SHOWN_CHOICES)
  // Starts at the chosen entry. If it is not among those shown, findIndex gives -1, which becomes
  // 0.
  const [cursor, setCursor] = useState(() =>
    Math.max(
      0,
      shown.findIndex(({ id }) => id === chosenId),
    ),
  )
  // The choices can shrink while the cursor stays, hence the upper bound. With nothing shown this
  // is -1, and shown[place] is undefined, so Enter chooses nothing.
  const place = Math.min(cursor, shown.length - 1)
  // biome-ignore lint/correctness/useExhaustiveDependencies: the marked choice is in sight.
  useEffect(() => {
    list.current?.querySelector('[data-highlighted]')?.scrollIntoView({ block: 'nearest' })
  }, [place])

  const onKeyDown = (event: KeyboardEvent) => {
    const act = {
      // Both arrows wrap around: with 3 shown, down from 2 gives 0 and up from 0 gives 2. The
      // divisor is at least 1 because a remainder by 0 would be NaN.
      ArrowDown: () => setCursor((place + 1) % Math.max(1, shown.length)),
      ArrowUp: () => setCursor((place + shown.length - 1) % Math.max(1, shown.length)),
      Enter: () => shown[place] && onChoose(shown[place].id),
    }[event.key]
    // Other keys are left to the field. While an input method is composing, Enter and the arrows
    // belong to it.
    if (!act || event.nativeEvent.isComposing) return
    event.preventDefault()
    act()
  }

  return (
    <>
      <input
        role="combobox"
        aria-label={label}
        aria-expanded
        aria-controls={listId}
        aria-activedescendant={shown[place] && `${listId}${place}`}
        placeholder={t('rightSidebar.review.search')}
        spellCheck={false}
        autoComplete="off"
        className={styles.search}
        value={query}
        onChange={(event) => {
          setQuery(event.currentTarget.value)
          // The old position would point at some other choice in the new results.
          setCursor(0)
        }}
        onKeyDown={onKeyDown}
      />
      <div ref={list} id={listId} role="listbox" aria-label={label} className={styles.choices}>
        {shown.map(({ id, name, detail }, index) => (
          // biome-ignore lint/a11y/useKeyWithClickEvents: the field above has the focus and handles the keys.
          // biome-ignore lint/a11y/useFocusableInteractive: see above.
          <div
            key={id}
            id={`${listId}${index}`}
            role="option"
            aria-selected={id === chosenId}
            data-highlighted={index === place || undefined}
            className={popup.item}
            onPointerMove={() => setCursor(index)}
            onClick={() => onChoose(id)}
          >
            <span className={styles.choiceName}>{name}</span>
            <span className={popup.trailing}>
              {detail}
              {id === chosenId && <Check size={14} />}
            </span>
          </div>
        ))}
        {!shown.length && <p className={styles.nothing}>{t('rightSidebar.review.nothingFound')}</p>}
        {found.length > shown.length && (
          <p className={styles.nothing}>{t('rightSidebar.review.moreFound', { count: found.length - shown.length })}</p>
        )}
      </div>
    </>
  )
}
