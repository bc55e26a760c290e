export interface MarkdownBlock {
  /** Where it begins in the text: its identity while the text grows. */
  readonly start: number
  readonly source: string
}

/** In a line that holds more backticks it is no fence but code. */
const FENCE = /^ {0,3}(`{3,}(?=[^`]*$)|~{3,})/
const LIST_ITEM = /^ {0,3}([-*+]|\d{1,9}[.)])(\s|$)/
const INDENTED = /^(\t| {2,})/
const NOTE = /^ {0,3}\[\^[^[\]\s]+\]:/
/** HTML that goes on over empty lines, up to its end. */
const LONG_HTML: readonly (readonly [start: RegExp, end: RegExp])[] = [
  [/^ {0,3}<!--/, /-->/],
  [/^ {0,3}<(?:script|pre|style|textarea)(?:[\s>]|$)/i, /<\/(?:script|pre|style|textarea)>/i],
  [/^ {0,3}<\?/, /\?>/],
  [/^ {0,3}<!\[CDATA\[/, /\]\]>/],
  [/^ {0,3}<![a-z]/i, />/],
]
/** Headings, rules and comments: what follows them begins anew. */
const ENDS_AT_ONCE = /^ {0,3}(?:#{1,6}(?:\s|$)|(?:[-=*_][ \t]*){3,}$|<!--.*-->[ \t]*$)/
/** Nothing but an address and a title may follow the name. */
const DEFINITION =
  /^ {0,3}\[(?!\^)([^[\]]+)\]:[ \t]*(?:<[^<>]*>|[^\s<]\S*)(?:[ \t]+(?:"[^"]*"|'[^']*'|\([^()]*\)))?[ \t]*$/

/**
 * Cuts Markdown where one top-level block ends for good, so that a growing text is parsed only at its end. Blocks that
 * may belong together stay in one piece. Given the blocks of the same text when it was shorter, it goes on from there.
 */
export function splitBlocks(text: string, previous: readonly MarkdownBlock[] = []): readonly MarkdownBlock[] {
  // Notes can refer to each other from anywhere.
  return hasNotes(text) ? [{ start: 0, source: text }] : cut(text, previous)
}

/** Whether the text has footnotes, which are numbered and gathered over the whole of it. */
export const hasNotes = (text: string): boolean => text.includes('[^') && new RegExp(NOTE, 'm').test(text)

const PIECE = 1000

/** A text with footnotes in pieces that can be parsed alone: the parser takes much longer for the whole of it. */
export function cutNotes(text: string): readonly string[] {
  const pieces: string[] = []
  for (const { source } of cut(text, [])) {
    const last = pieces.at(-1)
    if (last !== undefined && last.length < PIECE) pieces[pieces.length - 1] = last + source
    else pieces.push(source)
  }
  return pieces
}

function cut(text: string, previous: readonly MarkdownBlock[]): readonly MarkdownBlock[] {
  // The last two may still change: a paragraph becomes a heading, a list goes on.
  const kept = previous.slice(0, -2)
  const resumed = kept.length > 0 && kept.every(({ start, source }) => text.startsWith(source, start)) ? kept : []
  const blocks = [...resumed]
  let start = previous[resumed.length]?.start ?? 0
  if (!resumed.length) start = 0
  let position = start
  let fence = ''
  let isMath = false
  let htmlEnd: RegExp | undefined
  let isList = false
  let afterBlank = false
  let hasText = false
  while (position < text.length) {
    const lineEnd = text.indexOf('\n', position)
    const end = lineEnd < 0 ? text.length : lineEnd + 1
    const line = text.slice(position, lineEnd < 0 ? text.length : lineEnd)
    const isBlank = line.trim() === ''
    const isOpen = fence !== '' || isMath || htmlEnd !== undefined
    if (!isOpen && !isBlank && hasText && (afterBlank || NOTE.test(line))) {
      const continues = INDENTED.test(line) || (isList && LIST_ITEM.test(line))
      if (!continues) {
        blocks.push({ start, source: text.slice(start, position) })
        start = position
        hasText = false
        isList = false
      }
    }
    if (isMath) isMath = !line.trimEnd().endsWith('$$')
    else if (htmlEnd) htmlEnd = htmlEnd.test(line) ? undefined : htmlEnd
    else {
      const wasCode = fence !== ''
      fence = fenceAfter(line, fence)
      if (!wasCode && !fence) {
        isMath = /^ {0,3}\$\$/.test(line) && !/^\$\$\s*[^\s$].*\$\$$/.test(line.trim())
        const end = LONG_HTML.find(([start]) => start.test(line))?.[1]
        htmlEnd = end?.test(line) ? undefined : end
      }
    }
    // A list can begin right below a line of text.
    if (!isOpen && LIST_ITEM.test(line)) isList = true
    if (!isBlank) hasText = true
    afterBlank = isBlank
    position = end
  }
  if (hasText) blocks.push({ start, source: text.slice(start) })
  return blocks
}

/** The lines that define what `[text][name]` leads to, by name. They hold for every block. */
export function linkDefinitions(text: string): ReadonlyMap<string, string> {
  const definitions = new Map<string, string>()
  if (!text.includes(']:')) return definitions
  let fence = ''
  let isParagraph = false
  for (const line of text.split(/\r?\n/)) {
    const name: string | undefined = fence || isParagraph ? undefined : DEFINITION.exec(line)?.[1]
    if (name !== undefined && !definitions.has(nameOf(name))) definitions.set(nameOf(name), line)
    const next = fenceAfter(line, fence)
    isParagraph = !fence && !next && name === undefined && line.trim() !== '' && !ENDS_AT_ONCE.test(line)
    fence = next
  }
  return definitions
}

/** The fence of the code that is open behind this line; empty without one. */
function fenceAfter(line: string, open: string): string {
  const run = FENCE.exec(line)?.[1] ?? ''
  if (!open) return run
  return run.startsWith(open) && line.trim() === run ? '' : open
}

/** A block that can be read alone: the definitions that it names stand before it, where no open code can take them in. */
export function withDefinitions(source: string, definitions: ReadonlyMap<string, string>): string {
  if (!definitions.size || !source.includes('[')) return source
  const names = new Set([...source.matchAll(/\[([^[\]]+)\]/g)].map(([, name = '']) => nameOf(name)))
  const lines = [...names].flatMap((name) => definitions.get(name) ?? [])
  return lines.length ? `${lines.join('\n')}\n\n${source}` : source
}

const nameOf = (label: string) => label.trim().replace(/\s+/g, ' ').toLowerCase()
