import { type ReactNode, type Ref, useEffect, useImperativeHandle, useLayoutEffect, useRef, useState } from 'react'
import { classNames } from '../../ui/classNames'
import styles from './MentionMenu.module.css'

export interface OptionMenuHandle {
  /** True when the menu has dealt with the key. */
  handleKey(key: string): boolean
}

export interface MenuOption {
  readonly id: string
  readonly row: ReactNode
  readonly onChoose: () => void
}

interface OptionMenuProps {
  readonly ref: Ref<OptionMenuHandle>
  readonly id: string
  readonly label: string
  /** What was typed: for other words the mark begins anew. */
  readonly query: string
  readonly options: readonly MenuOption[]
  /** The first option is less likely meant than the typed words: nothing is marked until the user goes there. */
  readonly isUnlikely?: boolean
  /** The typed words say all that the first option would: Enter is for them. */
  readonly isComplete?: boolean
  /** The line under the mark, for the text that keeps the focus. */
  readonly onMarked: (optionId: string | undefined) => void
  readonly onDismiss: () => void
}

/** For the menu at its full height, below the header of the window. */
const ROOM = 300

/** What fits the word before the caret. The text keeps the focus and the keys. */
export function OptionMenu(props: OptionMenuProps) {
  const { ref, id, label, query, options, isUnlikely = false, isComplete = false, onMarked, onDismiss } = props
  const [marked, setMarked] = useState<{ readonly query: string; readonly index: number }>()
  const count = options.length
  const index = marked?.query === query ? Math.min(marked.index, count - 1) : isUnlikely ? -1 : 0
  const isShown = count > 0

  useImperativeHandle(ref, () => ({
    handleKey: (key) => {
      if (!isShown) return false
      if (key === 'ArrowDown' || key === 'ArrowUp') {
        setMarked({ query, index: (key === 'ArrowDown' ? index + 1 : Math.max(index, 0) + count - 1) % count })
      } else if (key === 'Enter' || key === 'Tab') {
        const option = options[index]
        if (!option || (key === 'Enter' && isComplete && index === 0)) return false
        option.onChoose()
      } else if (key === 'Escape') onDismiss()
      else return false
      return true
    },
  }))

  const menu = useRef<HTMLDivElement>(null)
  const [isBelow, setBelow] = useState(false)
  useLayoutEffect(() => {
    const text = isShown && menu.current?.offsetParent?.getBoundingClientRect()
    if (text) setBelow(text.top < ROOM && text.top < window.innerHeight - text.bottom)
  }, [isShown])

  const optionId = (place: number) => `${id}-${place}`
  const markedId = isShown && index >= 0 ? optionId(index) : undefined
  const latest = useRef(onMarked)
  latest.current = onMarked
  // Another option under the same mark is told, too.
  const markedOption = options[index]?.id
  // biome-ignore lint/correctness/useExhaustiveDependencies: see above
  useEffect(() => {
    latest.current(markedId)
    return () => latest.current(undefined)
  }, [markedId, markedOption])

  if (!isShown) return null
  return (
    <div
      ref={menu}
      id={id}
      role="listbox"
      aria-label={label}
      className={classNames(styles.menu, isBelow && styles.below)}
    >
      {options.map((option, place) => (
        // biome-ignore lint/a11y/useKeyWithClickEvents lint/a11y/useFocusableInteractive: the text has the focus and the keys.
        <div
          key={option.id}
          ref={(row) => {
            if (place === index) row?.scrollIntoView({ block: 'nearest' })
          }}
          id={optionId(place)}
          role="option"
          aria-selected={place === index}
          className={classNames(styles.row, place === index && styles.marked)}
          onPointerMove={place === index ? undefined : () => setMarked({ query, index: place })}
          // The text keeps its focus.
          onMouseDown={(event) => event.preventDefault()}
          onClick={option.onChoose}
        >
          {option.row}
        </div>
      ))}
    </div>
  )
}
