import {
  type KeyboardEvent,
  type MouseEvent,
  type ReactNode,
  type Ref,
  useId,
  useImperativeHandle,
  useRef,
  useState,
} from 'react'
import { ContextMenu, type MenuEntry } from '../../ui/Menu'
import styles from './RowList.module.css'
import { ROW_HEIGHT, useVisibleRows } from './useVisibleRows'

/** Letters that follow each other this fast are one word. */
const TYPING_MS = 700

interface Row {
  readonly key: string
}

export interface RowListHandle {
  focus(): void
  moveTo(key: string): void
}

interface RowListProps<Item extends Row> {
  readonly ref?: Ref<RowListHandle>
  readonly items: readonly Item[]
  readonly role: 'tree' | 'listbox'
  readonly label: string
  /** Where the cursor stands until the user moves it. */
  readonly startKey?: string | null
  readonly rowProps: (item: Item) => Readonly<Record<string, unknown>>
  readonly children: (item: Item) => ReactNode
  readonly onOpen: (item: Item, isByKey: boolean) => void
  /** What other keys do, by their name. */
  readonly keys?: (item: Item, moveTo: (key: string | undefined) => void) => Readonly<Record<string, () => void>>
  /** By this text letters find a row. */
  readonly nameOf?: (item: Item) => string
  /** About the row below the pointer or the cursor; about the whole beside all rows. */
  readonly menu: (item: Item | undefined) => readonly MenuEntry[]
}

/** Thousands of rows of which only those in sight are drawn. The list has the focus, and a cursor its arrow keys move. */
export function RowList<Item extends Row>(props: RowListProps<Item>) {
  const { items, role, onOpen, nameOf } = props
  const id = useId()
  const list = useRef<HTMLDivElement>(null)
  const [cursorKey, setCursorKey] = useState<string | null>(null)
  const [isMenuOfAll, setMenuOfAll] = useState(false)
  const lastPlace = useRef(0)
  const typed = useRef({ text: '', at: 0 })
  const found = items.findIndex(({ key }) => key === (cursorKey ?? props.startKey))
  // Where a row has gone, the cursor stays and is on the next one.
  const place = found < 0 ? Math.min(lastPlace.current, items.length - 1) : found
  if (found >= 0) lastPlace.current = found
  const cursor = items[place]

  const rows = useVisibleRows(list, items.length)

  const moveTo = (key: string | undefined) => {
    const index = items.findIndex((item) => item.key === key)
    if (index < 0) return
    setCursorKey(items[index]?.key ?? null)
    rows.scrollTo(index)
  }
  useImperativeHandle(props.ref, () => ({ focus: () => list.current?.focus({ preventScroll: true }), moveTo }))

  const moveToName = (letter: string) => {
    if (!nameOf) return
    const now = performance.now()
    const text = (now - typed.current.at < TYPING_MS ? typed.current.text : '') + letter.toLowerCase()
    typed.current = { text, at: now }
    const from = text.length > 1 ? place : place + 1
    const inOrder = [...items.slice(from), ...items.slice(0, from)]
    moveTo(inOrder.find((item) => nameOf(item).toLowerCase().startsWith(text))?.key)
  }

  const onKeyDown = (event: KeyboardEvent) => {
    // A field within a row has its keys for itself.
    if (!cursor || event.target !== event.currentTarget || event.ctrlKey || event.metaKey || event.altKey) return
    const page = Math.max(1, Math.floor((list.current?.clientHeight ?? 0) / ROW_HEIGHT) - 1)
    const at = (index: number) => moveTo(items[Math.max(0, Math.min(index, items.length - 1))]?.key)
    const act = {
      ArrowDown: () => at(place + 1),
      ArrowUp: () => at(place - 1),
      PageDown: () => at(place + page),
      PageUp: () => at(place - page),
      Home: () => at(0),
      End: () => at(items.length - 1),
      Enter: () => onOpen(cursor, true),
      ...props.keys?.(cursor, moveTo),
    }[event.key]
    if (!act && !(nameOf && event.key.length === 1 && event.key !== ' ')) return
    event.preventDefault()
    if (act) act()
    else moveToName(event.key)
  }

  /** The menu is about the row below the pointer; from the keyboard, about the one with the cursor, where it opens. */
  const onContextMenu = (event: MouseEvent<HTMLElement>) => {
    const key = (event.target as HTMLElement).closest<HTMLElement>('[data-key]')?.dataset.key
    setMenuOfAll(!key)
    if (key) return setCursorKey(key)
    const line = event.currentTarget.querySelector('[data-cursor]')
    if (event.button === 2 || !line) return
    event.preventDefault()
    const { left, bottom } = line.getBoundingClientRect()
    const where = { clientX: left + 24, clientY: bottom, bubbles: true, cancelable: true }
    line.dispatchEvent(new window.MouseEvent('contextmenu', where))
  }

  return (
    <ContextMenu entries={props.menu(isMenuOfAll ? undefined : cursor)}>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: its role comes from outside. */}
      {/* biome-ignore lint/a11y/useAriaPropsSupportedByRole: both roles take a label. */}
      <div
        ref={list}
        role={role}
        tabIndex={0}
        aria-label={props.label}
        aria-activedescendant={cursor && `${id}${place}`}
        className={styles.list}
        onKeyDown={onKeyDown}
        onContextMenu={onContextMenu}
      >
        <div role="presentation" className={styles.sheet} style={{ height: rows.height }}>
          {items.slice(rows.from, rows.to).map((item, offset) => {
            const index = rows.from + offset
            return (
              // biome-ignore lint/a11y/useKeyWithClickEvents: the list has the focus and handles the keys.
              // biome-ignore lint/a11y/noStaticElementInteractions: its role comes with the other properties.
              <div
                key={item.key}
                id={`${id}${index}`}
                data-key={item.key}
                data-cursor={item === cursor || undefined}
                className={styles.row}
                style={{ transform: `translateY(${rows.topOf(index)}px)` }}
                onClick={(event) => {
                  // A field within the row keeps its clicks.
                  if ((event.target as HTMLElement).closest('input')) return
                  setCursorKey(item.key)
                  onOpen(item, false)
                }}
                {...props.rowProps(item)}
              >
                {props.children(item)}
              </div>
            )
          })}
        </div>
      </div>
    </ContextMenu>
  )
}
