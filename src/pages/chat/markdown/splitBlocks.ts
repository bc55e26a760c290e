export interface MarkdownBlock {
  /** Where it begins in the text: its identity while the text grows. */
  readonly start: number
  readonly source: string
}

const FENCE = /^ {0,3}(`{3,}|~{3,})/
const LIST_ITEM = /^ {0,3}([-*+]|\d{1,9}[.)])(\s|$)/
const INDENTED = /^(\t| {2,})/

/**
 * Cuts Markdown where one top-level block ends for good, so that a growing text is parsed only at its end. Blocks that
 * may belong together stay in one piece. Given the blocks of the same text when it was shorter, it goes on from there.
 */
export function splitBlocks(text: string, previous: readonly MarkdownBlock[] = []): readonly MarkdownBlock[] {
  // Notes can refer to each other from anywhere.
  if (text.includes('[^')) return text ? [{ start: 0, source: text }] : []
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
    if (!fence && !isMath && !isBlank && hasText && afterBlank) {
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

/** The lines that define what `[text][name]` leads to: every block may need them. */
export function linkDefinitions(text: string): string {
  return text.includes(']:') ? (text.match(/^ {0,3}\[[^\]^\n]+\]:[ \t]*\S.*$/gm) ?? []).join('\n') : ''
}
