/*
 * Edits a Markdown table as a grid, with the Markdown source as the only lasting state. Each
 * render works on a model parsed from `source`; typing, menu actions and column drags each produce
 * a whole new source and hand it to `onChange`, and the grid follows when that comes back as a
 * prop. `chosen` and `isTyping` decide which cell holds the `CellField`, while the others show
 * rendered text. Keys that lead beyond the first or last row call `onLeave`.
 */
import { Columns3, Rows3, Trash2 } from 'lucide-react'
import { type KeyboardEvent, useEffect, useMemo, useRef, useState } from 'react'
import { Markdown } from '../../../markdown'
import { useText } from '../../../texts'
import { ContextMenu, type MenuEntry } from '../../../ui/Menu'
import {
  applyTableAction,
  type CellPlace,
  parseTableModel,
  type TableAction,
  withCell,
  withWidth,
  writtenCell,
} from '../editor/markdown/table/tableModel'
import styles from './TableGrid.module.css'

interface TableGridProps {
  readonly source: string
  readonly isEditable: boolean
  /** The whole table as it is from now on; empty when it goes. */
  readonly onChange: (source: string) => void
  /** The caret leaves the table. */
  readonly onLeave: (side: 'above' | 'below') => void
}

/**
 * With the `g` flag the expression remembers its position in `test` and `exec`. Here it serves
 * `replace` only, which starts from the beginning.
 */
const BREAK = /<br\s*\/?>/gi

/** A table of a document as a grid. The cell with the caret shows its Markdown, and every change is written at once. */
export function TableGrid({ source, isEditable, onChange, onLeave }: TableGridProps) {
  const t = useText()
  /** The cell that was chosen last. The menu is about it, also when the caret is elsewhere. */
  const [chosen, setChosen] = useState<CellPlace>({ row: 0, column: 0 })
  // Kept apart from `chosen`, so that leaving a field closes it but the menu still knows its cell.
  const [isTyping, setTyping] = useState(false)
  // The column being dragged and its width for now. The source stays untouched until the drag
  // ends.
  const [moved, setMoved] = useState<{ readonly column: number; readonly width: number } | null>(null)
  const model = useMemo(() => parseTableModel(source), [source])
  // All hooks stand above this return; one below it would be skipped for a source that doesn't
  // parse, and React needs the same hooks in each render.
  if (!model) return null
  // Row 0 is the header, so the first row of `model.rows` is row 1 in every `CellPlace` here.
  const rows = [model.header, ...model.rows]
  const choose = (cell: CellPlace) => {
    setChosen(cell)
    setTyping(true)
  }
  const write = (changed: string) => {
    // A result equal to the source is no change and isn't passed on.
    if (changed !== source) onChange(changed)
  }
  const act = (action: TableAction) => {
    const changed = applyTableAction(source, action, chosen)
    write(changed.source)
    // The action tells where the caret belongs afterwards, since rows and columns may have moved.
    choose(changed.cell)
  }
  const move = (row: number, column: number) => {
    // With a header and two rows, `rows.length` is 3: row -1 leaves above and row 3 leaves below.
    if (row < 0) onLeave('above')
    else if (row >= rows.length) onLeave('below')
    else choose({ row, column })
  }
  const onKeyDown = (event: KeyboardEvent<HTMLTextAreaElement>) => {
    // While an input method composes a character, Enter and the arrows belong to it.
    if (event.nativeEvent.isComposing) return
    const { row, column } = chosen
    // In a cell with `ab` and `cd` on two lines and the caret behind `a`, no line break comes
    // before the caret, so ArrowUp leaves the cell. One comes after it, so ArrowDown stays in the
    // field.
    const { value, selectionStart, selectionEnd } = event.currentTarget
    const last = model.header.length - 1
    /** Beyond this the caret leaves the cell. */
    const isOneLine = (part: string) => !part.includes('\n')
    if (event.key === 'Tab') {
      // From the first column this goes to the last one of the row above; from the very first cell
      // that is row -1, which leaves the table.
      if (event.shiftKey) move(column ? row : row - 1, column ? column - 1 : last)
      else if (column < last) move(row, column + 1)
      else if (row + 1 < rows.length) move(row + 1, 0)
      else {
        // Tab in the very last cell adds a row and goes to its first cell, which appears once the
        // new source arrives.
        write(applyTableAction(source, 'add-row-below', chosen).source)
        choose({ row: row + 1, column: 0 })
      }
    } else if (event.key === 'Enter' && !event.shiftKey) move(row + 1, column)
    else if (event.key === 'ArrowUp' && isOneLine(value.slice(0, selectionStart))) move(row - 1, column)
    else if (event.key === 'ArrowDown' && isOneLine(value.slice(selectionEnd))) move(row + 1, column)
    else if (event.key === 'Escape') onLeave('below')
    else return
    // Only keys that were handled here get this far. Others, such as Shift+Enter for a line break,
    // keep their effect in the field.
    event.preventDefault()
  }

  const entry = (action: TableAction, disabled = false): MenuEntry => ({
    label: t(`ccAgent.workdirBrowse.table.${action}`),
    disabled,
    onSelect: () => act(action),
  })
  // The menu acts on `chosen`, which a right click sets without opening the field. The header
  // can't be deleted, nor a column when only two are left.
  const menu: readonly MenuEntry[] = [
    { ...entry('add-row-above'), icon: <Rows3 size={14} /> } as MenuEntry,
    entry('add-row-below'),
    entry('delete-row', chosen.row === 0),
    { kind: 'separator' },
    { ...entry('add-column-left'), icon: <Columns3 size={14} /> } as MenuEntry,
    entry('add-column-right'),
    entry('delete-column', model.header.length <= 2),
    { kind: 'separator' },
    {
      label: t('ccAgent.workdirBrowse.table.delete-table'),
      icon: <Trash2 size={14} />,
      danger: true,
      // The empty source is the agreed sign that the table goes.
      onSelect: () => onChange(''),
    },
  ]

  const widthOf = (column: number) => (moved?.column === column ? moved.width : (model.widths[column] ?? 0))
  const handleOf = (column: number): ColumnHandleProps => ({
    // `characters` counts from the start of the drag, so it is added to the model's width and not
    // to the last one. From 10, moves of 2 and then 5 give 12 and 15, not 17.
    onMove: (characters) => setMoved({ column, width: (model.widths[column] ?? 0) + characters }),
    onMoveEnd() {
      // After a press without a move there is no width to write.
      if (moved) write(withWidth(source, column, moved.width))
      setMoved(null)
    },
  })

  const cell = (text: string, row: number, column: number) => {
    const Cell = row ? 'td' : 'th'
    // At most one cell fits. A cell that isn't active can be focused by its `tabIndex` of -1, and
    // its `onFocus` then makes it the active one.
    const isActive = isEditable && isTyping && chosen.row === row && chosen.column === column
    return (
      <Cell
        key={column}
        data-row={row}
        data-column={column}
        tabIndex={isActive || !isEditable ? undefined : -1}
        style={{
          textAlign: model.aligns[column] ?? undefined,
          width: row ? undefined : `calc(${widthOf(column)}ch + 22px)`,
        }}
        onFocus={() => choose({ row, column })}
        onContextMenu={() => setChosen({ row, column })}
      >
        {isActive ? (
          <CellField
            text={text.replace(BREAK, '\n')}
            label={t('ccAgent.workdirBrowse.table.cell', { row: row + 1, column: column + 1 })}
            written={writtenCell(source, { row, column })}
            onChange={(changed, written) => write(withCell(source, { row, column }, changed, written))}
            onKeyDown={onKeyDown}
            onLeave={() => setTyping(false)}
          />
        ) : (
          <CellText text={text} />
        )}
        {isEditable && row === 0 && <ColumnHandle {...handleOf(column)} />}
      </Cell>
    )
  }
  const table = (
    <table className={styles.table}>
      <thead>
        <tr>{model.header.map((text, column) => cell(text, 0, column))}</tr>
      </thead>
      <tbody>
        {model.rows.map((cells, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: a row is its place.
          <tr key={index}>{cells.map((text, column) => cell(text, index + 1, column))}</tr>
        ))}
      </tbody>
    </table>
  )
  // A table that can't be edited gets no menu, as every entry would change it.
  return isEditable ? <ContextMenu entries={menu}>{table}</ContextMenu> : table
}

/** Pictures stay names: the panel draws only those that it has looked up. */
function CellText({ text }: { readonly text: string }) {
  // Text with a picture is shown as it is written, without any Markdown. Elsewhere a `<br>`
  // becomes two blanks and a line break, which is a hard break in Markdown.
  return /!\[|<img/i.test(text) ? text : <Markdown text={text.replace(BREAK, '  \n')} />
}

interface ColumnHandleProps {
  /** How many characters wider the column is than before. */
  readonly onMove: (characters: number) => void
  readonly onMoveEnd: () => void
}

/** The border to the next column. It only changes how the file looks in other editors, so the mouse is enough. */
function ColumnHandle({ onMove, onMoveEnd }: ColumnHandleProps) {
  // Where the drag began, in pixels; null while there is none, so that mere hovering does nothing.
  const start = useRef<number | null>(null)
  return (
    <span
      aria-hidden
      className={styles.handle}
      onPointerDown={(event) => {
        event.preventDefault()
        event.stopPropagation()
        // With the capture, moves still arrive here when the pointer is off the narrow handle.
        event.currentTarget.setPointerCapture(event.pointerId)
        start.current = event.clientX
      }}
      onPointerMove={({ clientX, currentTarget }) => {
        if (start.current === null) return
        // Takes a character as 0.55 of the font size. At 16px that is 8.8px, so a drag of 44px
        // gives 5 characters and one of -20px gives -2.
        const character = Number.parseFloat(getComputedStyle(currentTarget).fontSize) * 0.55
        onMove(Math.round((clientX - start.current) / character))
      }}
      onLostPointerCapture={() => {
        // The capture is lost on release and on a cancelled pointer alike, so this one handler
        // ends every drag.
        start.current = null
        onMoveEnd()
      }}
    />
  )
}

interface CellFieldProps {
  readonly text: string
  readonly label: string
  /** The cell as the file holds it. */
  readonly written: string
  /** With the cell as it was written before anything was typed. */
  readonly onChange: (text: string, written: string) => void
  readonly onKeyDown: (event: KeyboardEvent<HTMLTextAreaElement>) => void
  readonly onLeave: () => void
}

function CellField({ text, label, written, onChange, onKeyDown, onLeave }: CellFieldProps) {
  const field = useRef<HTMLTextAreaElement>(null)
  // Blanks at its ends are typed here, but not written.
  const [draft, setDraft] = useState(text)
  // State keeps the value of the first render, while the prop `written` changes with each
  // keystroke that is written to the source.
  const [before] = useState(written)
  useEffect(() => {
    // The field is mounted anew for each cell that becomes active, so it fetches the focus itself
    // and sets the caret behind the text.
    field.current?.focus({ preventScroll: true })
    field.current?.setSelectionRange(field.current.value.length, field.current.value.length)
  }, [])
  return (
    <textarea
      ref={field}
      rows={1}
      aria-label={label}
      spellCheck={false}
      className={styles.field}
      value={draft}
      onChange={({ currentTarget }) => {
        // The field shows the draft and not the `text` that comes back from the source, so a blank
        // typed at the end isn't lost before the next word.
        setDraft(currentTarget.value)
        onChange(currentTarget.value, before)
      }}
      onKeyDown={onKeyDown}
      onBlur={onLeave}
    />
  )
}
