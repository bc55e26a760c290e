export interface MarkdownBlock {
  /** Where it begins in the text: its identity while the text grows. */
  readonly start: number
  readonly source: string
}

const FENCE = /^ {0,3}(`{3,}|~{3,})/
const LIST_ITEM = /^ {0,3}([-*+]|\d{1,9}[.)])(\s|$)/
const INDENTED = /^(\t| {2,})/
const NOTE = /^ {0,3}\[\^[^\]\s]+\]:/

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
  let isList = false
  let afterBlank = false
  let hasText = false
  while (position < text.length) {
    const lineEnd = text.indexOf('\n', position)
    const end = lineEnd < 0 ? text.length : lineEnd + 1
    const line = text.slice(position, lineEnd < 0 ? text.length : lineEnd)
    const isBlank = line.trim() === ''
    if (!fence && !isMath && !isBlank && hasText && (afterBlank || NOTE.test(line))) {
      const continues = INDENTED.test(line) || (isList && LIST_ITEM.test(line))
      if (!continues) {
        blocks.push({ start, source: text.slice(start, position) })
        start = position
        hasText = false
        isList = false
      }
    }
    const run = FENCE.exec(line)?.[1]
    if (fence) {
      if (run?.startsWith(fence) && line.trim() === run) fence = ''
    } else if (isMath) {
      if (line.trimEnd().endsWith('$$')) isMath = false
    } else if (run) {
      fence = run
    } else if (/^ {0,3}\$\$/.test(line)) {
      isMath = !/^\s*\$\$.*\S.*\$\$\s*$/.test(line)
    }
    if (!isBlank) {
      if (!hasText) isList = LIST_ITEM.test(line)
      hasText = true
    }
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
  for (const [line, name = ''] of text.matchAll(/^ {0,3}\[([^\]^\n]+)\]:[ \t]*\S.*$/gm)) {
    if (!definitions.has(nameOf(name))) definitions.set(nameOf(name), line)
  }
  return definitions
}

/** A block that can be read alone: the definitions that it names stand before it, where no open code can take them in. */
export function withDefinitions(source: string, definitions: ReadonlyMap<string, string>): string {
  if (!definitions.size || !source.includes('[')) return source
  const names = new Set([...source.matchAll(/\[([^[\]]+)\]/g)].map(([, name = '']) => nameOf(name)))
  const lines = [...names].flatMap((name) => definitions.get(name) ?? [])
  return lines.length ? `${lines.join('\n')}\n\n${source}` : source
}

const nameOf = (label: string) => label.trim().replace(/\s+/g, ' ').toLowerCase()
