/*
 * Reads Markdown with patterns, line by line, instead of the syntax tree. findPreviewBlocks walks
 * a whole document and returns its blocks in order and without overlap. The functions for a single
 * line know nothing of the lines around it, so a caller has to rule out code first.
 */
import type { Text } from '@codemirror/state'
import { splitTableRow } from './table/tableModel'

/** A part of a Markdown document that is also shown as what it means. */
export interface PreviewBlock {
  readonly kind: 'image' | 'diagram' | 'table'
  readonly from: number
  readonly to: number
  /** The Markdown that draws it. */
  readonly source: string
}

const FENCE = /^ {0,3}(`{3,}|~{3,})(.*)$/s
const DIAGRAM = /^\s*mermaid\b/i
/**
 * The address may hold one level of round brackets, as in `![x](a(1).png)`.
 */
const IMAGE = /^\s*!\[[^\]]*\]\((?:<[^>]+>|[^()\s]+(?:\([^()]*\)[^()\s]*)*)(?:\s+"[^"]*")?\)\s*$/
const ROW = /^\s*\|.*\|\s*$/
/**
 * At least two columns: `| - |` doesn't match, `| - | - |` does.
 */
const DIVIDER = /^\s*\|(?:\s*:?-+:?\s*\|){2,}\s*$/

/** Images, diagrams and tables that stand in lines of their own. Code stays code, and so does what a fence leaves open. */
export function findPreviewBlocks(doc: Text): readonly PreviewBlock[] {
  const blocks: PreviewBlock[] = []
  const block = (kind: PreviewBlock['kind'], first: number, last: number) => {
    const [from, to] = [doc.line(first).from, doc.line(last).to]
    blocks.push({ kind, from, to, source: doc.sliceString(from, to, '\n') })
  }
  for (let number = 1; number <= doc.lines; number++) {
    const { text } = doc.line(number)
    const fence = FENCE.exec(text)
    if (fence) {
      const end = closingLine(doc, number + 1, fence[1] ?? '')
      const isDiagram = DIAGRAM.test(fence[2] ?? '')
      // An open fence turns all that follows into code, so the search ends. An open diagram skips
      // only its own line.
      if (!end && !isDiagram) return blocks
      if (end && isDiagram) block('diagram', number, end)
      // The loop goes on behind the closing line, so table rows inside code are not found.
      number = end || number
    } else if (IMAGE.test(text)) block('image', number, number)
    else if (ROW.test(text) && number < doc.lines && DIVIDER.test(doc.line(number + 1).text)) {
      let last = number + 1
      while (last < doc.lines && ROW.test(doc.line(last + 1).text)) last++
      // `| a \| b |` is a single cell, so it makes no block.
      if (splitTableRow(text).length > 1) block('table', number, last)
      number = last
    }
  }
  return blocks
}

/** The line that ends a fence, or 0. */
function closingLine(doc: Text, start: number, run: string): number {
  // The closing run needs the same character and at least the opening length: three backticks
  // don't close four.
  const closer = new RegExp(`^ {0,3}${run[0] === '`' ? '`' : '~'}{${run.length},}\\s*$`)
  for (let number = start; number <= doc.lines; number++) if (closer.test(doc.line(number).text)) return number
  return 0
}

/**
 * The first match wins, so tasks must stand before plain lists, whose pattern fits them too.
 */
const LINE_CLASSES: readonly (readonly [RegExp, (match: RegExpExecArray) => string])[] = [
  [/^(#{1,6})\s/, ([, marks = '']) => `cm-md-heading-line cm-md-heading-${marks.length}`],
  [/^\s*> ?/, () => 'cm-md-quote-line'],
  [/^\s*[-*+]\s+\[[ xX]\]\s/, () => 'cm-md-list-line cm-md-task-line'],
  [/^\s*(?:[-*+]|\d+[.)])\s/, () => 'cm-md-list-line'],
  [/^\s*\|(?:.*\|)?\s*$/, () => 'cm-md-table-line'],
  [/^\s*(?:`{3}|~{3})/, () => 'cm-md-fence-line'],
]

/** How a line of Markdown is dressed. */
export function markdownLineClass(line: string): string | undefined {
  for (const [pattern, classOf] of LINE_CLASSES) {
    const match = pattern.exec(line)
    if (match) return classOf(match)
  }
  return undefined
}

export interface ListMarker {
  readonly kind: 'bullet' | 'ordered' | 'checked' | 'unchecked'
  readonly label: string
  /** Within the line, with the blank behind it. */
  readonly from: number
  readonly to: number
}

export function listMarkerOf(line: string): ListMarker | undefined {
  const [whole = '', indent = '', mark = '', box] = /^(\s*)([-*+]|\d+[.)])\s+(?:\[([ xX])\]\s+)?/.exec(line) ?? []
  if (!whole) return undefined
  const place = { from: indent.length, to: whole.length }
  // `box` is undefined without a checkbox. `12. [x] done` counts as checked, with `to` at 8.
  if (box !== undefined) return { ...place, kind: box === ' ' ? 'unchecked' : 'checked', label: '' }
  return /\d/.test(mark) ? { ...place, kind: 'ordered', label: mark } : { ...place, kind: 'bullet', label: '' }
}
