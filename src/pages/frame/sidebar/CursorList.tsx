import { useVirtualizer } from '@tanstack/react-virtual'
import {
  type KeyboardEvent,
  type MouseEvent,
  type ReactNode,
  type Ref,
  useCallback,
  useId,
  useImperativeHandle,
  useRef,
  useState,
} from 'react'
import { usesMouse } from '../../common/mouseUse'
import { ContextMenu, type MenuEntry } from '../../ui/Menu'
import styles from './SessionList.module.css'

/** How far from the start of its line a menu opens. */
const MENU_INDENT = 24

export interface ListItem {
  readonly key: string
}

export interface CursorListHandle {
  focus(): void
}

export interface CursorListProps<Item extends ListItem> {
  readonly ref?: Ref<CursorListHandle>
  readonly items: readonly Item[]
  readonly role: 'tree' | 'listbox'
  readonly label: string
  /** Where the cursor stands until the user moves it. */
  readonly startKey?: string | null | undefined
  readonly heightOf: (item: Item) => number
  readonly rowProps: (item: Item) => Readonly<Record<string, unknown>>
  readonly children: (item: Item) => ReactNode
  readonly onOpen: (item: Item) => void
  readonly onDoubleClick?: (item: Item) => void
  /** What other keys do for who walks the list by keyboard, by their name. The second argument moves the cursor. */
  readonly keys?: (item: Item, moveTo: (key: string | undefined) => void) => Readonly<Record<string, () => void>>
  readonly menu: (item: Item) => readonly MenuEntry[]
  readonly onPointerInside?: (isInside: boolean) => void
}

/** A long list that has the focus as a whole: the arrow keys move a cursor, and the menu is about its line. */
export function CursorList<Item extends ListItem>(props: CursorListProps<Item>) {
  const { items, role, heightOf, onOpen, onPointerInside } = props
  const id = useId()
  const list = useRef<HTMLDivElement>(null)
  const [cursorKey, setCursorKey] = useState<string | null>(null)
  const lastPlace = useRef(0)
  const found = items.findIndex(({ key }) => key === (cursorKey ?? props.startKey))
  // Where a line has gone, the cursor stays and is on the next one.
  const place = found < 0 ? Math.min(lastPlace.current, items.length - 1) : found
  if (found >= 0) lastPlace.current = found
  const cursor = items[place]

  const virtualizer = useVirtualizer({
    count: items.length,
    getScrollElement: () => list.current,
    estimateSize: (index) => (items[index] ? heightOf(items[index]) : 0),
    getItemKey: useCallback((index: number) => items[index]?.key ?? index, [items]),
    overscan: 12,
    paddingEnd: 8,
  })

  useImperativeHandle(props.ref, () => ({ focus: () => list.current?.focus() }), [])

  const moveTo = (key: string | undefined) => {
    const index = items.findIndex((item) => item.key === key)
    if (index < 0) return
    setCursorKey(items[index]?.key ?? null)
    virtualizer.scrollToIndex(index)
  }

  const onKeyDown = (event: KeyboardEvent) => {
    if (!cursor || event.ctrlKey || event.metaKey || event.altKey) return
    const act = {
      ArrowDown: () => moveTo(items[place + 1]?.key),
      ArrowUp: () => moveTo(items[place - 1]?.key),
      Home: () => moveTo(items[0]?.key),
      End: () => moveTo(items.at(-1)?.key),
      Enter: () => onOpen(cursor),
      ...(!usesMouse() && props.keys?.(cursor, moveTo)),
    }[event.key]
    if (!act) return
    event.preventDefault()
    act()
  }

  /** The menu is about the line below the pointer; from the keyboard, about the one with the cursor, where it opens. */
  const onContextMenu = (event: MouseEvent<HTMLElement>) => {
    const key = (event.target as HTMLElement).closest<HTMLElement>('[data-key]')?.dataset.key
    if (key) return setCursorKey(key)
    const line = event.currentTarget.querySelector('[data-cursor]')
    if (event.button === 2 || !line) return
    event.preventDefault()
    const { left, bottom } = line.getBoundingClientRect()
    const place = { clientX: left + MENU_INDENT, clientY: bottom, bubbles: true, cancelable: true }
    line.dispatchEvent(new window.MouseEvent('contextmenu', place))
  }

  return (
    <ContextMenu entries={cursor ? props.menu(cursor) : []}>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: its role comes from outside. */}
      {/* biome-ignore lint/a11y/useAriaPropsSupportedByRole: both roles take a label. */}
      <div
        ref={list}
        role={role}
        tabIndex={0}
        aria-label={props.label}
        aria-activedescendant={cursor && `${id}${place}`}
        className={styles.list}
        onPointerEnter={() => onPointerInside?.(true)}
        onPointerLeave={() => onPointerInside?.(false)}
        onKeyDown={onKeyDown}
        onContextMenu={onContextMenu}
      >
        <div role="presentation" className={styles.sheet} style={{ height: virtualizer.getTotalSize() }}>
          {virtualizer.getVirtualItems().map(({ index, key, start, size }) => {
            const item = items[index]
            if (!item) return null
            return (
              // biome-ignore lint/a11y/useKeyWithClickEvents: the list has the focus and handles the keys.
              // biome-ignore lint/a11y/noStaticElementInteractions: its role comes with the other properties.
              <div
                key={key}
                id={`${id}${index}`}
                data-key={item.key}
                data-cursor={item === cursor || undefined}
                className={styles.row}
                style={{ transform: `translateY(${start}px)`, height: size }}
                onClick={() => {
                  setCursorKey(item.key)
                  onOpen(item)
                }}
                onDoubleClick={() => props.onDoubleClick?.(item)}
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
