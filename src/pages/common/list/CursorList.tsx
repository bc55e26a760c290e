import {
  type KeyboardEvent,
  type MouseEvent,
  type ReactNode,
  type Ref,
  useId,
  useImperativeHandle,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import { ContextMenu, type MenuEntry } from '../../ui/Menu'
import { usesMouse } from '../mouseUse'
import styles from './CursorList.module.css'
import { openMenuAtCursor } from './menuAtCursor'
import { chooseRange, type RowChoice, toggleRow } from './rowChoice'
import { ROW_HEIGHT, useRowsInSight } from './useRowsInSight'

/** Letters that follow each other this fast are one word. */
const TYPING_MS = 700

interface Row {
  readonly key: string
}

export interface CursorListHandle {
  focus(): void
  moveTo(key: string): void
}

type Keys = Readonly<Record<string, () => void>>

interface CursorListProps<Item extends Row> {
  readonly ref?: Ref<CursorListHandle>
  readonly items: readonly Item[]
  readonly role: 'tree' | 'listbox'
  readonly label: string
  /** Where the cursor stands until the user moves it. */
  readonly startKey?: string | null | undefined
  readonly heightOf?: (item: Item) => number
  readonly rowProps: (item: Item) => Readonly<Record<string, unknown>>
  readonly children: (item: Item) => ReactNode
  readonly onOpen: (item: Item, isByKey: boolean) => void
  readonly onDoubleClick?: (item: Item) => void
  /** Lets the user mark several rows: by clicks with Shift or Ctrl, by Shift with the arrows, by the space bar, or all. */
  readonly choice?: RowChoice<Item>
  /** What other keys do, by their name, after "Alt+" with that one. The second argument moves the cursor. */
  readonly keys?: (item: Item, moveTo: (key: string | undefined) => void) => Keys | false
  /** By this text letters find a row. */
  readonly nameOf?: (item: Item) => string
  /** About the row below the pointer or, from the keyboard, about the one with the cursor. */
  readonly menu?: (item: Item) => readonly MenuEntry[]
  /** What the menu offers beside all rows. */
  readonly menuOfAll?: readonly MenuEntry[]
  readonly onPointerInside?: (isInside: boolean) => void
}

/** A list of any length that has the focus as a whole: the arrow keys move a cursor, and the menu is about its row. */
export function CursorList<Item extends Row>(props: CursorListProps<Item>) {
  const { items, role, onOpen, nameOf, menu, menuOfAll, onPointerInside } = props
  const id = useId()
  const list = useRef<HTMLDivElement>(null)
  const [cursorKey, setCursorKey] = useState<string | null>(null)
  const [isMenuOfAll, setMenuOfAll] = useState(false)
  const lastCursor = useRef<LastCursor | undefined>(undefined)
  const typed = useRef({ text: '', at: 0 })
  /** Where a range of marked rows begins. */
  const anchorKey = useRef<string | undefined>(undefined)
  const found = items.findIndex(({ key }) => key === (cursorKey ?? props.startKey))
  const place = found < 0 ? placeOfNext(lastCursor.current, items) : found
  if (found >= 0 || lastCursor.current) lastCursor.current = { items, place }
  const cursor = items[place]
  const rows = useRowsInSight(list, items, props.heightOf ?? (() => ROW_HEIGHT))
  const successorKey = found < 0 && cursorKey !== null ? cursor?.key : undefined
  /** Who reads elsewhere in the list stays there. */
  const wasCursorInSight = useRef(false)
  // Many rows above can have gone, too.
  // biome-ignore lint/correctness/useExhaustiveDependencies: only when another row takes over, not with each change.
  useLayoutEffect(() => {
    if (successorKey !== undefined && wasCursorInSight.current) rows.scrollTo(place)
  }, [successorKey])
  // biome-ignore lint/correctness/useExhaustiveDependencies: rows that go one by one take it out of sight, not the user.
  useLayoutEffect(() => {
    wasCursorInSight.current = rows.isInSight(place)
  }, [rows.view, cursor?.key])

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

  const { choice } = props
  const chooseUpTo = (index: number) => {
    const from = items.findIndex(({ key }) => key === anchorKey.current)
    if (choice) chooseRange(choice, items, from < 0 ? place : from, index)
  }
  const toggle = (item: Item) => {
    anchorKey.current = item.key
    if (choice) toggleRow(choice, item)
  }

  const onKeyDown = (event: KeyboardEvent) => {
    if (!cursor || isField(event.target)) return
    if (choice && event.code === 'KeyA' && (event.ctrlKey || event.metaKey) && !usesMouse()) {
      event.preventDefault()
      return chooseRange(choice, items, 0, items.length - 1)
    }
    if (event.ctrlKey || event.metaKey) return
    const isLetter = event.key.length === 1 && event.key !== ' '
    // After a click, letters belong to the message.
    if (isLetter && usesMouse()) return
    const page = Math.max(1, Math.floor((list.current?.clientHeight ?? 0) / ROW_HEIGHT) - 1)
    const at = (index: number) => {
      const next = Math.max(0, Math.min(index, items.length - 1))
      if (!event.shiftKey) anchorKey.current = items[next]?.key
      else if (choice) chooseUpTo(next)
      moveTo(items[next]?.key)
    }
    const act = {
      ArrowDown: () => at(place + 1),
      ArrowUp: () => at(place - 1),
      PageDown: () => at(place + page),
      PageUp: () => at(place - page),
      Home: () => at(0),
      End: () => at(items.length - 1),
      Enter: () => onOpen(cursor, true),
      ...(choice && { ' ': () => toggle(cursor) }),
      ...props.keys?.(cursor, moveTo),
    }[event.altKey ? `Alt+${event.key}` : event.key]
    if (!act && !(nameOf && isLetter && !event.altKey)) return
    event.preventDefault()
    if (act) act()
    else moveToName(event.key)
  }

  const onContextMenu = (event: MouseEvent<HTMLElement>) => {
    const key = (event.target as HTMLElement).closest<HTMLElement>('[data-key]')?.dataset.key
    setMenuOfAll(!key)
    if (key) setCursorKey(key)
    else openMenuAtCursor(event)
  }

  const content = (
    // biome-ignore lint/a11y/noStaticElementInteractions: its role comes from outside.
    // biome-ignore lint/a11y/useAriaPropsSupportedByRole: both roles take a label.
    <div
      ref={list}
      role={role}
      tabIndex={0}
      aria-label={props.label}
      aria-multiselectable={choice && true}
      aria-activedescendant={cursor && `${id}${place}`}
      className={styles.list}
      onPointerEnter={() => onPointerInside?.(true)}
      onPointerLeave={() => onPointerInside?.(false)}
      onKeyDown={onKeyDown}
      onContextMenu={menu && onContextMenu}
    >
      <div role="presentation" className={styles.sheet} style={{ height: rows.height }}>
        {items.slice(rows.from, rows.to).map((item, offset) => {
          const index = rows.from + offset
          const { top, height } = rows.placeOf(index)
          return (
            // biome-ignore lint/a11y/useKeyWithClickEvents: the list has the focus and handles the keys.
            // biome-ignore lint/a11y/noStaticElementInteractions: its role comes with the other properties.
            <div
              key={item.key}
              id={`${id}${index}`}
              data-key={item.key}
              data-cursor={item === cursor || undefined}
              className={styles.row}
              style={{ transform: `translateY(${top}px)`, height }}
              onClick={({ target, shiftKey, ctrlKey, metaKey, detail }) => {
                if (isField(target)) return
                setCursorKey(item.key)
                if (choice && shiftKey) return chooseUpTo(index)
                if (choice && (ctrlKey || metaKey)) return toggle(item)
                anchorKey.current = item.key
                // A folder that a double click opens isn't closed by its second half.
                if (detail < 2) onOpen(item, false)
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
  )
  if (!menu) return content
  const entries = () => (cursor && !(isMenuOfAll && menuOfAll) ? menu(cursor) : (menuOfAll ?? []))
  return <ContextMenu entries={entries}>{content}</ContextMenu>
}

interface LastCursor {
  readonly items: readonly Row[]
  readonly place: number
}

/** Where a row has gone, the cursor is on the first one after it that is left. */
function placeOfNext(last: LastCursor | undefined, items: readonly Row[]): number {
  if (!last) return 0
  if (last.items === items) return last.place
  const keys = new Set(items.map(({ key }) => key))
  const next = last.items.slice(last.place).find(({ key }) => keys.has(key))
  return next ? items.findIndex(({ key }) => key === next.key) : Math.max(0, Math.min(last.place, items.length - 1))
}

/** A field within a row has its keys and clicks for itself. */
const isField = (target: EventTarget) => target instanceof HTMLInputElement
