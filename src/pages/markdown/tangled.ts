/** Texts that people and models mean stay far below these. */
const MAX_CONTAINERS = 60
const MAX_MARKS = 1000
const MAX_KINDS_OF_CODE = 20
const MAX_PARAGRAPH = 50_000
const MAX_OPEN_BRACKETS = 100
const MAX_CELLS = 500

const CONTAINERS = new RegExp(`^(?:[ \\t]*(?:>|(?:[-*+]|\\d{1,9}[.)])(?=[ \\t]))){${MAX_CONTAINERS}}`)
/** A list item that has to stand in as many others. */
const DEEP_ITEM = new RegExp(`^(?: {2}|\\t){${MAX_CONTAINERS}}\\s*(?:[-*+]|\\d{1,9}[.)])\\s`)
const FENCE = /^\s*(?:`{3}|~{3})/
/** Marks never belong together across these. */
const BEGINS_ANEW = /^\s*(?:$|\||#|(?:[-*+]|\d{1,9}[.)])\s)/
/** What a link's name leads to. Hundreds can follow each other. */
const DEFINITION = /^ {0,3}\[[^[\]]+\]:/
/** A picture in its own address is read at once, however long it is. */
const EMBEDDED = /;base64,[\w+/=]*/g
const LETTER = /[\p{L}\p{N}]/u

/**
 * Whether quotes, lists, emphasis, links or brackets stand inside each other, or cells in a row, so often that reading them
 * would take minutes, or end the page. Such a text is shown as it is.
 */
export function isTangled(text: string): boolean {
  let isCode = false
  let length = 0
  let marks = 0
  let open = 0
  const ticks = new Set<number>()
  for (const line of text.split('\n')) {
    if (FENCE.test(line)) isCode = !isCode
    if (isCode) continue
    if (CONTAINERS.test(line) || DEEP_ITEM.test(line)) return true
    if (BEGINS_ANEW.test(line)) {
      length = marks = open = 0
      ticks.clear()
    }
    if (length === 0 && DEFINITION.test(line)) continue
    length += line.replace(EMBEDDED, '').length
    marks += countEmphasis(line)
    for (const bracket of line.match(/[[\]]/g) ?? []) {
      open = Math.max(0, open + (bracket === '[' ? 1 : -1))
      // For each the parser looks back for its beginning.
      if (bracket === ']') marks++
      if (open > MAX_OPEN_BRACKETS) return true
    }
    // For each length of them the parser looks through the rest.
    for (const run of line.match(/`+/g) ?? []) ticks.add(run.length)
    if (marks > MAX_MARKS || ticks.size > MAX_KINDS_OF_CODE || length > MAX_PARAGRAPH) return true
    if (line.split('|').length > MAX_CELLS) return true
  }
  return false
}

/** Runs of signs that can begin or end emphasis; those inside a name such as `max_open_files` can't. */
function countEmphasis(line: string): number {
  let count = 0
  for (const { 0: run, index } of line.matchAll(/\*+|_+/g)) {
    const isInName = LETTER.test(line[index - 1] ?? '') && LETTER.test(line[index + run.length] ?? '')
    if (run.startsWith('*') || !isInName) count++
  }
  return count
}
