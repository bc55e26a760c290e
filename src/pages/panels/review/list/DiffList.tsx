/*
 * Draws the rows of a comparison as one virtualized list with a single cursor, and turns keys,
 * clicks and the context menu into calls to the caller. The cursor is kept as the key of a row and
 * looked up as a place on each render, so it stays with its row when others come or go. Open files
 * and chosen lines belong to the caller: handlers only report a wish, and the result comes back
 * through the props. The rows being drawn also decide which lines ask for colours, and the scroll
 * position decides which file is reported as in sight.
 */
import type { DiffLine } from '@marnu/maker-shared/diffs/fileDiff'
import { defaultRangeExtractor, type Range, useVirtualizer } from '@tanstack/react-virtual'
import {
  type KeyboardEvent,
  type MouseEvent,
  type ReactNode,
  type Ref,
  useCallback,
  useEffect,
  useId,
  useImperativeHandle,
  useMemo,
  useRef,
  useState,
} from 'react'
import { openMenuAtCursor } from '../../../common/list/menuAtCursor'
import { usesMouse } from '../../../common/mouseUse'
import { REVIEW_KEYS } from '../../../common/viewKeys'
import { ContextMenu, type MenuEntry } from '../../../ui/Menu'
import { useStore } from '../../../ui/useStore'
import { changedLines } from '../diff/DiffRow'
import type { LineColors } from '../diff/LineColors'
import type { ListRow } from '../model/listRows'
import { ListRowView } from './ListRowView'
import styles from './list.module.css'
import { estimateHeight, HEADER_HEIGHT, hunkKey, lastUpTo, linesOf, nextRow, nextStop, widestLine } from './rowMeasures'
import { type ChosenLines, extendLines, toggleLines } from './selection'

export interface DiffListHandle {
  focus(): void
  /** Moves to the row with this key and shows it at the top. */
  goTo(key: string): void
}

export interface RowActions {
  /** What can be done with what a row stands for; the first is its main action. */
  actionsOf(row: ListRow): readonly RowAction[]
  menuOf(row: ListRow): readonly MenuEntry[]
}

export interface RowAction {
  readonly id: 'stage' | 'unstage' | 'discard'
  readonly label: string
  readonly icon: ReactNode
  readonly run: () => void
}

interface DiffListProps extends RowActions {
  readonly ref?: Ref<DiffListHandle>
  readonly label: string
  readonly rows: readonly ListRow[]
  readonly colors: LineColors
  readonly wraps: boolean
  readonly isWritable: boolean
  readonly chosen: ChosenLines | null
  readonly onChoose: (chosen: ChosenLines | null) => void
  readonly onToggleFile: (key: string) => void
  /** What stands in place of lines. */
  readonly renderInstead: (row: Extract<ListRow, { kind: 'instead' }>) => ReactNode
  /** The file at the top of the view. */
  readonly onFileInSight: (key: string | null) => void
}

/**
 * All changes in one long list, of which only what is in sight is drawn. It has the focus as a whole: the arrow keys move
 * a cursor through sections, files and lines, and the Tab key leads to the buttons of its row.
 */
export function DiffList(props: DiffListProps) {
  const { rows, colors, wraps, isWritable, chosen, onChoose, onToggleFile, onFileInSight } = props
  const id = useId()
  const list = useRef<HTMLDivElement>(null)
  const [cursorKey, setCursorKey] = useState<string | null>(null)
  const [hovered, setHovered] = useState<ListRow | null>(null)
  // Where the cursor was in the last render, needed once its key is no longer among the rows.
  const lastPlace = useRef(0)
  const colorsVersion = useStore(colors)
  const places = useMemo(() => new Map(rows.map((row, place) => [row.key, place])), [rows])
  const files = useMemo(() => rows.flatMap((row, place) => (row.kind === 'file' ? place : [])), [rows])
  // Before the first move there is no key and the cursor is on row 0; undefined means that the row
  // has gone.
  const found = cursorKey === null ? 0 : places.get(cursorKey)
  // Where a row has gone, the cursor stays and is on the next one.
  const place = found ?? Math.max(0, Math.min(lastPlace.current, rows.length - 1))
  // If the row at place 7 goes, the cursor stays at 7, or moves to 4 when only five rows are left.
  // The old key is kept, so the cursor returns to its row if that comes back. Without rows the
  // place is 0 and the cursor undefined.
  lastPlace.current = place
  const cursor = rows[place]
  const lineHeight = useLineHeight(list)

  // Set by rangeExtractor while it picks the rows and read below when they are drawn; -1 when no
  // heading stays at the top.
  const stickyPlace = useRef(-1)
  const virtualizer = useVirtualizer({
    count: rows.length,
    getScrollElement: () => list.current,
    estimateSize: (index) => estimateHeight(rows[index], lineHeight),
    getItemKey: useCallback((index: number) => rows[index]?.key ?? index, [rows]),
    overscan: 16,
    // The heading that stays at the top hides what is below it, but makes room for another one.
    scrollPaddingStart: cursor?.kind === 'file' || cursor?.kind === 'section' ? 0 : HEADER_HEIGHT,
    rangeExtractor: useCallback(
      (range: Range) => {
        const file = lastUpTo(files, range.startIndex)
        const row = rows[file]
        // Only where its lines are read a heading has to stay.
        stickyPlace.current = row?.kind === 'file' && row.isOpen ? file : -1
        // The heading and the cursor's row are drawn even when they are far out of sight: one has
        // to stay visible, and aria-activedescendant needs an element to point to. The set removes
        // doubles, the filter removes -1 and places past the end, and sorting restores the order
        // of the list.
        const shown = new Set([stickyPlace.current, ...defaultRangeExtractor(range), place])
        return [...shown].filter((index) => index >= 0 && index < rows.length).sort((one, other) => one - other)
      },
      [files, place, rows],
    ),
  })
  const items = virtualizer.getVirtualItems()

  // There is no range until the view has been measured; the search then starts from the first row.
  const firstFile = rows[lastUpTo(files, virtualizer.range?.startIndex ?? 0)]?.key ?? null
  useEffect(() => onFileInSight(firstFile), [firstFile, onFileInSight])

  // biome-ignore lint/correctness/useExhaustiveDependencies: new colours may leave lines without any.
  useEffect(() => {
    // Only drawn rows ask for colours, so a long comparison does not request them all at once.
    for (const { index } of items) {
      const row = rows[index]
      if (row?.kind !== 'diff' || row.row.type === 'separator') continue
      const { hunk } = row.row
      // A row of type 'line' holds one line; otherwise there are two sides, and either may be
      // missing.
      for (const line of row.row.type === 'line' ? [row.row.line] : [row.row.left, row.row.right]) {
        if (line) colors.want(row.diff.path, hunk, line)
      }
    }
  }, [items, rows, colors, colorsVersion])

  // Does nothing for undefined or a place outside the rows, so callers can pass on a lookup that
  // found nothing or a step past the end.
  const moveTo = (index: number | undefined) => {
    const row = index === undefined ? undefined : rows[index]
    if (!row || index === undefined) return
    setCursorKey(row.key)
    virtualizer.scrollToIndex(index)
  }

  useImperativeHandle(props.ref, () => ({
    focus: () => list.current?.focus({ preventScroll: true }),
    goTo: (key) => {
      const index = places.get(key)
      if (index === undefined) return
      setCursorKey(key)
      // Once the cursor is there, which decides how much room is needed above it.
      setTimeout(() => virtualizer.scrollToIndex(index, { align: 'start' }))
    },
  }))

  const toggleLinesOf = (row: ListRow, lines: readonly DiffLine[]) => {
    if (isWritable && row.kind === 'diff') onChoose(toggleLines(chosen, row.file.key, row.row.hunk, lines))
  }

  /** Takes what has changed from one row to the next into the choice. */
  const extendTo = (row: ListRow | undefined, from: ListRow) => {
    // Hunks are compared as objects. With Shift held, the cursor still moves on into the next
    // hunk, but the choice does not grow across the border.
    if (!isWritable || row?.kind !== 'diff' || from.kind !== 'diff' || row.row.hunk !== from.row.hunk) return
    const [anchor, end] = [from, row].map((one) => linesOf(one).at(-1)?.index)
    if (anchor === undefined || end === undefined) return
    const place = { fileKey: row.file.key, hunk: row.row.hunk }
    // A choice in another hunk is not carried over: a new one begins, with the row that the cursor
    // leaves as its anchor.
    const begun = chosen?.hunk === place.hunk ? chosen : { ...place, lines: new Set<number>(), anchor }
    onChoose(extendLines(begun, place.fileKey, place.hunk, end))
  }

  // Opens a closed file; from an open file or a section it steps to the row below. On a line of
  // code it does nothing.
  const openOrEnter = (row: ListRow) => {
    if (row.kind === 'file' && !row.isOpen) onToggleFile(row.key)
    else if (row.kind !== 'diff') moveTo(place + 1)
  }

  // The way back up: from a line, the first press leads to the heading of its file, the second
  // closes the file and the third leads to its section.
  const closeOrLeave = (row: ListRow) => {
    if (row.kind === 'file' && row.isOpen) onToggleFile(row.key)
    else if (row.kind === 'diff' || row.kind === 'instead') moveTo(places.get(row.file.key))
    else if (row.kind === 'file') moveTo(places.get(row.section.id))
  }

  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    const { key, shiftKey } = event
    if (!cursor) return
    // The buttons of a row keep their own keys; the others lead back to the list.
    if (event.target !== event.currentTarget && !/^(Arrow|Escape|Home|End|Page)/.test(key)) return
    // With one of these keys held, only the up and down arrows act, and they jump from stop to
    // stop; other combinations are left alone.
    const isFar = event.ctrlKey || event.metaKey || event.altKey
    // Two lines less than fit into the view, so that some context remains: 600 pixels with lines
    // of 20 give 28. It is at least 1, even while the view has no height.
    const page = Math.max(1, Math.floor((list.current?.clientHeight ?? 0) / lineHeight) - 2)
    const step = (by: 1 | -1) => {
      const next = isFar ? nextStop(rows, place, by) : nextRow(rows, place + by, by)
      if (shiftKey && !isFar) extendTo(rows[next], cursor)
      moveTo(next)
    }
    // Runs the first offered action with one of these ids, so a single key can serve for both
    // staging and unstaging. Without a match nothing happens.
    const runAction = (...ids: readonly RowAction['id'][]) =>
      props
        .actionsOf(cursor)
        .find((action) => ids.includes(action.id))
        ?.run()
    // A key listed here is taken from the browser even if it has nothing to do on this row, such
    // as Enter on a line of code.
    const plain: Readonly<Record<string, () => void>> = {
      Home: () => moveTo(0),
      End: () => moveTo(rows.length - 1),
      PageDown: () => moveTo(nextRow(rows, place + page, 1)),
      PageUp: () => moveTo(nextRow(rows, place - page, -1)),
      ArrowRight: () => openOrEnter(cursor),
      ArrowLeft: () => closeOrLeave(cursor),
      Enter: () => cursor.kind === 'file' && onToggleFile(cursor.key),
      ' ': () =>
        cursor.kind === 'file'
          ? onToggleFile(cursor.key)
          : cursor.kind === 'diff' && toggleLinesOf(cursor, changedLines(cursor.row)),
      // After a click, letters belong to the message.
      ...(!usesMouse() && { [REVIEW_KEYS.stage.key]: () => runAction('stage', 'unstage') }),
      Delete: () => runAction('discard'),
      Backspace: () => runAction('discard'),
      ...(chosen && { Escape: () => onChoose(null) }),
    }
    const act =
      key === 'ArrowDown' ? () => step(1) : key === 'ArrowUp' ? () => step(-1) : isFar ? undefined : plain[key]
    if (!act) return
    event.preventDefault()
    event.stopPropagation()
    // The key may have come from a button inside a row. The focus goes back to the list before the
    // action, which may remove that button.
    list.current?.focus({ preventScroll: true })
    act()
  }

  // ListRowView writes the place of its row into data-index, so any element inside a row leads
  // back to it. Empty space gives undefined.
  const rowAt = (target: EventTarget): ListRow | undefined => {
    const element = target instanceof Element ? target.closest<HTMLElement>('[data-index]') : null
    return element ? rows[Number(element.dataset.index)] : undefined
  }

  const onClick = (event: MouseEvent<HTMLElement>) => {
    const row = rowAt(event.target)
    const target = event.target as Element
    // Buttons and links handle their own clicks, which neither move the cursor nor open or close a
    // file.
    if (!row || target.closest('button, a')) return
    setCursorKey(row.key)
    if (row.kind === 'file') return onToggleFile(row.key)
    const number = target.closest<HTMLElement>('[data-line]')?.dataset.line
    if (row.kind !== 'diff' || number === undefined || !isWritable) return
    // data-line is used as a position in the lines of the hunk. A click takes this one line, while
    // the space key takes all changed lines of the row.
    const line = row.row.hunk.lines[Number(number)]
    if (!line?.selectable) return
    if (event.shiftKey) onChoose(extendLines(chosen, row.file.key, row.row.hunk, line.index))
    else toggleLinesOf(row, [line])
  }

  const onContextMenu = (event: MouseEvent<HTMLElement>) => {
    const row = rowAt(event.target)
    // The entries of the menu are made for the cursor, so it has to move to the row under the
    // pointer first.
    if (row) setCursorKey(row.key)
    else openMenuAtCursor(event)
  }

  // Wrapped lines need no sideways room, and 0 leaves minWidth unset. A widest line of 120 columns
  // gives 120ch plus 140 pixels.
  const columns = useMemo(() => (wraps ? 0 : widestLine(rows)), [rows, wraps])

  return (
    <ContextMenu entries={cursor ? props.menuOf(cursor) : []}>
      <div
        ref={list}
        role="tree"
        tabIndex={0}
        aria-label={props.label}
        aria-multiselectable
        aria-activedescendant={cursor && `${id}${place}`}
        className={styles.list}
        data-wraps={wraps || undefined}
        data-writable={isWritable || undefined}
        onKeyDown={onKeyDown}
        onClick={onClick}
        onContextMenu={onContextMenu}
        onPointerOver={({ target }) => setHovered(rowAt(target) ?? null)}
        onPointerLeave={() => setHovered(null)}
      >
        <div
          role="presentation"
          className={styles.sheet}
          style={{ height: virtualizer.getTotalSize(), minWidth: columns ? `calc(${columns}ch + 140px)` : undefined }}
        >
          {items.map(({ index, key, start }) => {
            const row = rows[index]
            if (!row) return null
            const isCursor = index === place
            const hunk = hunkKey(row)
            // The buttons of a hunk stand on its first row, but show while the pointer or the
            // cursor is on any row of it.
            const startsHunk = row.kind === 'diff' && row.row.type !== 'separator' && row.row.startsHunk
            const hasHunkActions = startsHunk && (hunk === hunkKey(hovered) || hunk === hunkKey(cursor))
            // Buttons with their tooltips are the most expensive part of a row.
            const hasActions = row.kind === 'section' || isCursor || row.key === hovered?.key
            return (
              <ListRowView
                key={key}
                id={`${id}${index}`}
                row={row}
                place={index}
                start={index === stickyPlace.current ? null : start}
                measure={virtualizer.measureElement}
                isCursor={isCursor}
                actions={(row.kind === 'diff' ? hasHunkActions : hasActions) ? props.actionsOf(row) : NO_ACTIONS}
                chosen={row.kind === 'diff' && chosen?.hunk === row.row.hunk ? chosen : null}
                colors={colors}
                colorsVersion={row.kind === 'diff' ? colorsVersion : 0}
                renderInstead={row.kind === 'instead' ? props.renderInstead : null}
              />
            )
          })}
        </div>
      </div>
    </ContextMenu>
  )
}

/**
 * One shared array: a new one on each render would count as a changed prop and make the memoized
 * rows draw again.
 */
const NO_ACTIONS: readonly RowAction[] = []

/**
 * The height of a line of code in pixels, as the user's settings have it. What must not scroll sideways with long lines
 * reads the width of the view from the list.
 */
function useLineHeight(list: { readonly current: HTMLElement | null }): number {
  const [height, setHeight] = useState(20)
  useEffect(() => {
    const { current } = list
    if (!current) return
    // A font size of 13 pixels gives 20.8, rounded to 21. If the size cannot be read, the result
    // is NaN and 20 is used instead.
    setHeight(Math.round(Number.parseFloat(getComputedStyle(current).fontSize) * 1.6) || 20)
    // Written straight to the element, so a change of width does not render the list again.
    const observer = new ResizeObserver(() => current.style.setProperty('--view-width', `${current.clientWidth}px`))
    observer.observe(current)
    return () => observer.disconnect()
  }, [list])
  return height
}
