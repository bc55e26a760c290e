/*
 * Holds two commands that change the document in a single dispatch each and return whether they
 * handled the key, as CodeMirror expects of key bindings. One sets or removes bold marks around
 * each selection range; the other writes a table template at or below a line.
 */
import { EditorSelection } from '@codemirror/state'
import type { EditorView } from '@codemirror/view'

const MARK = '**'

/** Makes the selected text, or the word with the caret, bold, or takes that back. */
export function toggleBold(view: EditorView): boolean {
  const { state } = view
  // Each range gets its own changes and its own new selection, and CodeMirror shifts them for the
  // changes made at the other ranges.
  const changes = state.changeByRange((range) => {
    const line = state.doc.lineAt(range.from)
    const span = boldSpanAround(line.text, range.from - line.from, range.to - line.from)
    if (span) {
      const [open, close] = [line.from + span.from, line.from + span.to - MARK.length]
      // Moves a position back by the opening mark and holds it within the bare text. In "a
      // **word** here" open is 2 and close is 8, so a caret at 6 lands on 4, still between "wo"
      // and "rd".
      const inside = (place: number) => Math.min(Math.max(place - MARK.length, open), close - MARK.length)
      return {
        changes: [
          { from: open, to: open + MARK.length },
          { from: close, to: close + MARK.length },
        ],
        range: EditorSelection.range(inside(range.anchor), inside(range.head)),
      }
    }
    const target = range.empty ? (state.wordAt(range.head) ?? range) : range
    return {
      changes: [
        { from: target.from, insert: MARK },
        { from: target.to, insert: MARK },
      ],
      range: EditorSelection.range(target.from + MARK.length, target.to + MARK.length),
    }
  })
  view.dispatch(state.update(changes, { userEvent: 'input', scrollIntoView: true }))
  return true
}

function boldSpanAround(line: string, from: number, to: number) {
  // The text between the marks must neither start nor end with a space. A selection that reaches
  // past the marks finds no span and is made bold instead.
  for (const match of line.matchAll(/\*\*(?=\S)(.+?)(?<=\S)\*\*/g)) {
    const end = match.index + match[0].length
    if (match.index <= from && to <= end) return { from: match.index, to: end }
  }
  return undefined
}

const TABLE = '| Header 1 | Header 2 |\n| --- | --- |\n|  |  |\n|  |  |'
const COMMAND = '/table'

export interface TableOptions {
  /** Only a line that says "/table" becomes one. */
  readonly requireSlashCommand?: boolean
}

/** Puts an empty table where the caret stands, or below a line that has text. */
export function insertTableTemplate(view: EditorView, position: number, options: TableOptions = {}): boolean {
  const { doc, lineBreak } = view.state
  const line = doc.lineAt(position)
  const text = line.text.trim()
  if (options.requireSlashCommand && text !== COMMAND) return false
  const isBlank = (number: number) => number < 1 || number > doc.lines || !doc.line(number).text.trim()
  // The line break already in the document ends the table's last row; this extra one leaves an
  // empty line before text that follows.
  const after = isBlank(line.number + 1) ? '' : '\n'
  // An empty line or "/table" is replaced as a whole. For other text from moves to the line's end,
  // so nothing is removed.
  let from = line.from
  let insert = TABLE
  if (!text) insert = (isBlank(line.number - 1) ? '' : '\n') + TABLE + after
  else if (text !== COMMAND) {
    from = line.to
    insert = (line.number === doc.lines ? '\n' : '\n\n') + TABLE + after
  }
  // toText splits at the state's own separator, so \n has to become that first. The length then
  // counts each break as one, as caret positions do.
  const inserted = view.state.toText(insert.replaceAll('\n', lineBreak))
  view.dispatch({
    changes: { from, to: line.to, insert: inserted },
    selection: { anchor: from + inserted.length },
    userEvent: 'input',
    scrollIntoView: true,
  })
  return true
}
