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
import { useText } from '../../../texts'
import { classNames } from '../../../ui/classNames'
import { ContextMenu, type MenuEntry } from '../../../ui/Menu'
import { useStore } from '../../../ui/useStore'
import { changedLines, DiffRow } from '../diff/DiffRow'
import type { LineColors } from '../diff/LineColors'
import type { ListRow } from '../model/listRows'
import { FileRow } from './FileRow'
import { HunkActions } from './HunkActions'
import styles from './list.module.css'
import { rowLabel } from './rowLabel'
import { SectionRow } from './SectionRow'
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

const HEADER_HEIGHT = 32

/**
 * All changes in one long list, of which only what is in sight is drawn. It has the focus as a whole: the arrow keys move
 * a cursor through sections, files and lines, and the Tab key leads to the buttons of its row.
 */
export function DiffList(props: DiffListProps) {
  const { rows, colors, wraps, isWritable, chosen, onChoose, onToggleFile, onFileInSight } = props
  const t = useText()
  const id = useId()
  const list = useRef<HTMLDivElement>(null)
  const [cursorKey, setCursorKey] = useState<string | null>(null)
  const [hoveredHunk, setHoveredHunk] = useState<string | null>(null)
  const lastPlace = useRef(0)
  const colorsVersion = useStore(colors)
  const places = useMemo(() => new Map(rows.map((row, place) => [row.key, place])), [rows])
  const files = useMemo(() => rows.flatMap((row, place) => (row.kind === 'file' ? place : [])), [rows])
  const found = cursorKey === null ? 0 : places.get(cursorKey)
  // Where a row has gone, the cursor stays and is on the next one.
  const place = found ?? Math.max(0, Math.min(lastPlace.current, rows.length - 1))
  lastPlace.current = place
  const cursor = rows[place]
  const lineHeight = useLineHeight(list)

  const stickyPlace = useRef(-1)
  const virtualizer = useVirtualizer({
    count: rows.length,
    getScrollElement: () => list.current,
    estimateSize: (index) => estimateHeight(rows[index], lineHeight),
    getItemKey: useCallback((index: number) => rows[index]?.key ?? index, [rows]),
    overscan: 16,
    scrollPaddingStart: HEADER_HEIGHT,
    rangeExtractor: useCallback(
      (range: Range) => {
        const file = lastUpTo(files, range.startIndex)
        const row = rows[file]
        // Only where its lines are read a heading has to stay.
        stickyPlace.current = row?.kind === 'file' && row.isOpen ? file : -1
        const shown = new Set([stickyPlace.current, ...defaultRangeExtractor(range), place])
        return [...shown].filter((index) => index >= 0 && index < rows.length).sort((one, other) => one - other)
      },
      [files, place, rows],
    ),
  })
  const items = virtualizer.getVirtualItems()

  const firstFile = rows[lastUpTo(files, virtualizer.range?.startIndex ?? 0)]?.key ?? null
  useEffect(() => onFileInSight(firstFile), [firstFile, onFileInSight])

  // biome-ignore lint/correctness/useExhaustiveDependencies: new colours may leave lines without any.
  useEffect(() => {
    for (const { index } of items) {
      const row = rows[index]
      if (row?.kind !== 'diff' || row.row.type === 'separator') continue
      const { hunk } = row.row
      for (const line of row.row.type === 'line' ? [row.row.line] : [row.row.left, row.row.right]) {
        if (line) colors.want(row.diff.path, hunk, line)
      }
    }
  }, [items, rows, colors, colorsVersion])

  const moveTo = (index: number | undefined, align: 'auto' | 'start' = 'auto') => {
    const row = index === undefined ? undefined : rows[index]
    if (!row || index === undefined) return
    setCursorKey(row.key)
    virtualizer.scrollToIndex(index, { align })
  }

  useImperativeHandle(props.ref, () => ({
    focus: () => list.current?.focus({ preventScroll: true }),
    goTo: (key) => moveTo(places.get(key), 'start'),
  }))

  const isChosenIn = (row: ListRow) => (line: DiffLine) =>
    row.kind === 'diff' &&
    chosen?.fileKey === row.file.key &&
    chosen.hunk === row.row.hunk &&
    chosen.lines.has(line.index)

  const toggleLinesOf = (row: ListRow, lines: readonly DiffLine[]) => {
    if (isWritable && row.kind === 'diff') onChoose(toggleLines(chosen, row.file.key, row.row.hunk, lines))
  }

  const extendTo = (row: ListRow | undefined, from: ListRow) => {
    if (!isWritable || row?.kind !== 'diff' || from.kind !== 'diff' || row.row.hunk !== from.row.hunk) return
    const [start, end] = [from, row].map((one) => linesOf(one).at(-1)?.index)
    if (end === undefined || start === undefined) return
    const begun = chosen?.hunk === row.row.hunk ? chosen : extendLines(null, row.file.key, row.row.hunk, start)
    const base = begun ?? { fileKey: row.file.key, hunk: row.row.hunk, lines: new Set<number>(), anchor: start }
    onChoose(extendLines(base, row.file.key, row.row.hunk, end))
  }

  const openOrEnter = (row: ListRow) => {
    if (row.kind === 'file' && !row.isOpen) onToggleFile(row.key)
    else if (row.kind !== 'diff') moveTo(place + 1)
  }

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
    const isFar = event.ctrlKey || event.metaKey || event.altKey
    const page = Math.max(1, Math.floor((list.current?.clientHeight ?? 0) / lineHeight) - 2)
    const step = (by: 1 | -1) => {
      const next = isFar ? nextStop(rows, place, by) : place + by
      if (shiftKey && !isFar) extendTo(rows[next], cursor)
      moveTo(Math.max(0, Math.min(rows.length - 1, next)))
    }
    const runAction = (...ids: readonly RowAction['id'][]) =>
      props
        .actionsOf(cursor)
        .find((action) => ids.includes(action.id))
        ?.run()
    const plain: Readonly<Record<string, () => void>> = {
      Home: () => moveTo(0),
      End: () => moveTo(rows.length - 1),
      PageDown: () => moveTo(Math.min(rows.length - 1, place + page)),
      PageUp: () => moveTo(Math.max(0, place - page)),
      ArrowRight: () => openOrEnter(cursor),
      ArrowLeft: () => closeOrLeave(cursor),
      Enter: () => cursor.kind === 'file' && onToggleFile(cursor.key),
      ' ': () =>
        cursor.kind === 'file'
          ? onToggleFile(cursor.key)
          : cursor.kind === 'diff' && toggleLinesOf(cursor, changedLines(cursor.row)),
      s: () => runAction('stage', 'unstage'),
      Delete: () => runAction('discard'),
      Backspace: () => runAction('discard'),
      ...(chosen && { Escape: () => onChoose(null) }),
    }
    const act =
      key === 'ArrowDown' ? () => step(1) : key === 'ArrowUp' ? () => step(-1) : isFar ? undefined : plain[key]
    if (!act) return
    event.preventDefault()
    event.stopPropagation()
    list.current?.focus({ preventScroll: true })
    act()
  }

  const rowAt = (target: EventTarget): ListRow | undefined => {
    const element = target instanceof Element ? target.closest<HTMLElement>('[data-place]') : null
    return element ? rows[Number(element.dataset.place)] : undefined
  }

  const onClick = (event: MouseEvent<HTMLElement>) => {
    const row = rowAt(event.target)
    const target = event.target as Element
    if (!row || target.closest('button, a')) return
    setCursorKey(row.key)
    if (row.kind === 'file') return onToggleFile(row.key)
    const number = target.closest<HTMLElement>('[data-line]')?.dataset.line
    if (row.kind !== 'diff' || number === undefined || !isWritable) return
    const line = row.row.hunk.lines[Number(number)]
    if (!line?.selectable) return
    if (event.shiftKey) onChoose(extendLines(chosen, row.file.key, row.row.hunk, line.index))
    else toggleLinesOf(row, [line])
  }

  /** The menu is about the row below the pointer; from the keyboard, about the one with the cursor, where it opens. */
  const onContextMenu = (event: MouseEvent<HTMLElement>) => {
    const row = rowAt(event.target)
    if (row) return setCursorKey(row.key)
    const element = event.currentTarget.querySelector('[data-cursor]')
    if (event.button === 2 || !element) return
    event.preventDefault()
    const { left, bottom } = element.getBoundingClientRect()
    const at = { clientX: left + 24, clientY: bottom, bubbles: true, cancelable: true }
    element.dispatchEvent(new window.MouseEvent('contextmenu', at))
  }

  const columns = useMemo(() => (wraps ? 0 : widestLine(rows)), [rows, wraps])

  return (
    <ContextMenu entries={cursor ? props.menuOf(cursor) : []}>
      {/* biome-ignore lint/a11y/useAriaPropsSupportedByRole: a tree takes a label. */}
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
        onPointerOver={({ target }) => setHoveredHunk(hunkKey(rowAt(target)))}
        onPointerLeave={() => setHoveredHunk(null)}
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
            const isSticky = index === stickyPlace.current
            const hunk = hunkKey(row)
            const startsHunk = row.kind === 'diff' && row.row.type !== 'separator' && row.row.startsHunk
            const showsActions = startsHunk && hunk !== null && (hunk === hoveredHunk || hunk === hunkKey(cursor))
            const rowProps = { isCursor, actions: isActive(row) ? props.actionsOf(row) : [] }
            return (
              // biome-ignore lint/a11y/useFocusableInteractive: the list has the focus and names this row.
              <div
                key={key}
                ref={virtualizer.measureElement}
                id={`${id}${index}`}
                role={row.kind === 'diff' && row.row.type === 'separator' ? 'presentation' : 'treeitem'}
                {...rowLabel(row, isChosenIn(row), t)}
                data-index={index}
                data-place={index}
                data-cursor={isCursor || undefined}
                className={classNames(styles.row, styles[row.kind], isSticky && styles.sticky)}
                style={{
                  ...(!isSticky && { transform: `translateY(${start}px)` }),
                  ...(row.kind === 'diff' && { '--digits': digitsOf(row) }),
                }}
              >
                {row.kind === 'section' && <SectionRow section={row.section} {...rowProps} />}
                {row.kind === 'file' && <FileRow diff={row.diff} isOpen={row.isOpen} {...rowProps} />}
                {row.kind === 'instead' && <div className={styles.insideView}>{props.renderInstead(row)}</div>}
                {row.kind === 'diff' && <DiffRow row={row.row} colors={colors} isChosen={isChosenIn(row)} />}
                {showsActions && <HunkActions actions={props.actionsOf(row)} isCursor={isCursor} />}
              </div>
            )
          })}
        </div>
      </div>
    </ContextMenu>
  )
}

const isActive = (row: ListRow) => row.kind === 'section' || row.kind === 'file'

function linesOf(row: ListRow): readonly DiffLine[] {
  if (row.kind !== 'diff' || row.row.type === 'separator') return []
  return [row.row.type === 'line' ? row.row.line : row.row.left, row.row.type === 'line' ? null : row.row.right].filter(
    (line) => line !== null,
  )
}

function hunkKey(row: ListRow | undefined): string | null {
  return row?.kind === 'diff' ? `${row.file.key} ${row.row.hunk.index}` : null
}

/** The last of these ascending numbers that is not above the given one; -1 without any. */
function lastUpTo(numbers: readonly number[], limit: number): number {
  let low = 0
  let high = numbers.length
  while (low < high) {
    const middle = (low + high) >> 1
    if ((numbers[middle] ?? 0) <= limit) low = middle + 1
    else high = middle
  }
  return numbers[low - 1] ?? -1
}

/** The next section, file or hunk. */
function nextStop(rows: readonly ListRow[], place: number, by: 1 | -1): number {
  for (let next = place + by; next >= 0 && next < rows.length; next += by) {
    const row = rows[next]
    if (row && (row.kind !== 'diff' || (row.row.type !== 'separator' && row.row.startsHunk))) return next
  }
  return by > 0 ? rows.length - 1 : 0
}

function digitsOf(row: Extract<ListRow, { kind: 'diff' }>): number {
  const last = row.diff.hunks.at(-1)
  return String(last ? Math.max(last.oldStart + last.oldLines, last.newStart + last.newLines) : 0).length
}

function estimateHeight(row: ListRow | undefined, lineHeight: number): number {
  if (row?.kind === 'diff') return lineHeight
  return row?.kind === 'instead' ? 56 : HEADER_HEIGHT
}

/** How wide the longest line is, in characters. Wide ones count twice. */
function widestLine(rows: readonly ListRow[]): number {
  let widest = 0
  for (const row of rows) {
    for (const { content } of linesOf(row)) {
      if (content.length * 2 > widest) widest = Math.max(widest, columnsOf(content))
    }
  }
  return Math.min(widest, 3000)
}

function columnsOf(text: string): number {
  let columns = 0
  for (let i = 0; i < text.length && i < 3000; i++) {
    const code = text.charCodeAt(i)
    columns += code === 9 ? 4 : code > 0x2e80 ? 2 : 1
  }
  return columns
}

/** A line of code in pixels, as the user's settings have it. */
function useLineHeight(list: { readonly current: HTMLElement | null }): number {
  const [height, setHeight] = useState(20)
  useEffect(() => {
    const size = list.current && Number.parseFloat(getComputedStyle(list.current).fontSize)
    if (size) setHeight(Math.round(size * 1.6))
  }, [list])
  return height
}
