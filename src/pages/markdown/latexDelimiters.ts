/** Inclusive start, exclusive end. */
type Span = readonly [start: number, end: number]

const FENCE = /^\s*(?:>\s*)*(`{3,}|~{3,})/
const LINK_DEFINITION = /^ {0,3}\[[^[\]\n]+\]:/gm

/**
 * Turns the LaTeX delimiters that models write, `\(…\)` and `\[…\]`, into the dollar signs that the parser knows. Code
 * and the addresses of links stay as they are.
 */
export function normalizeLatexDelimiters(text: string, { preserveLineCount = false } = {}): string {
  if (!text.includes('\\(') && !text.includes('\\[')) return text
  const output: string[] = []
  // Lines outside fences gather here and are converted together, so a formula or code span may run
  // over several lines but not across a fence.
  let pending: string[] = []
  let fence = ''
  const convertPending = () => {
    if (pending.length) output.push(convertLatexOutsideCodeSpans(pending.join('\n'), preserveLineCount))
    pending = []
  }
  for (const line of text.split('\n')) {
    const run = FENCE.exec(line)?.[1] ?? ''
    if (fence) {
      output.push(line)
      // The end needs at least as many of the same mark and nothing else on the line: four
      // backticks close three, but three followed by "ts" do not.
      if (run.startsWith(fence) && line.trim() === run) fence = ''
    } else if (run) {
      convertPending()
      output.push(line)
      fence = run
    } else {
      pending.push(line)
    }
  }
  // Text after the last fence is still waiting; a fence left open has put its lines out already.
  convertPending()
  return output.join('\n')
}

function convertLatexOutsideCodeSpans(text: string, preserveLineCount: boolean): string {
  const ends = endsOfCodeSpans(text)
  let output = ''
  let from = 0
  while (true) {
    const open = text.indexOf('`', from)
    if (open < 0) return output + convertLatexDelimiters(text.slice(from), preserveLineCount)
    const bodyStart = endOfRun(text, open)
    // A run without a partner is copied alone, so the text behind a stray backtick is still
    // converted.
    const next = ends.get(open) ?? bodyStart
    output += convertLatexDelimiters(text.slice(from, open), preserveLineCount) + text.slice(open, next)
    from = next
  }
}

function convertLatexDelimiters(text: string, preserveLineCount: boolean): string {
  if (!text.includes('\\(') && !text.includes('\\[')) return text
  const spans = text.includes('](') || text.includes(']:') ? findLinkSpans(text) : []
  // Once an opener finds no closing mark, none further on can find one either. Remembering that
  // saves a search to the end for each of them.
  const failed = new Set<string>()
  let span = 0
  let output = ''
  let copied = 0
  let i = text.indexOf('\\')
  while (i >= 0 && i < text.length - 1) {
    while (span < spans.length && (spans[span]?.[1] ?? 0) <= i) span++
    const [start, end] = spans[span] ?? [Number.POSITIVE_INFINITY, 0]
    const opener = text[i + 1]
    // Stepping over two characters takes an escaped backslash as a pair, so the second of two
    // backslashes before "(" opens nothing. It also stays the next position when a formula is
    // kept, so its body is searched too.
    let next = i + 2
    if (start <= i) {
      next = end
    } else if ((opener === '(' || opener === '[') && !failed.has(opener)) {
      const close = text.indexOf(opener === '(' ? '\\)' : '\\]', i + 2)
      const body = text.slice(i + 2, Math.max(close, i + 2))
      const isKept = preserveLineCount && (opener === '[' || body.includes('\n'))
      if (close < 0) failed.add(opener)
      else if (body && !isKept) {
        output += text.slice(copied, i) + (opener === '(' ? `$${body.trim()}$` : `\n\n$$\n${body.trim()}\n$$\n\n`)
        copied = close + 2
        next = copied
      }
    }
    i = text.indexOf('\\', next)
  }
  return output + text.slice(copied)
}

/** The destinations of inline links and the lines that define references. */
function findLinkSpans(text: string): readonly Span[] {
  const spans: Span[] = []
  let from = text.indexOf('](')
  while (from >= 0) {
    let i = from + 2
    for (let depth = 1; i < text.length && text[i] !== '\n' && depth > 0; i++) {
      if (text[i] === '\\') i++
      else if (text[i] === '(') depth++
      else if (text[i] === ')' && --depth === 0) spans.push([from, i + 1])
    }
    // A destination that never closes is given up at the end of its line, and the search goes on
    // from there, so a line full of openers is read only once.
    from = text.indexOf('](', Math.max(from + 2, i))
  }
  for (const { index } of text.matchAll(LINK_DEFINITION)) {
    const end = text.indexOf('\n', index)
    spans.push([index, end < 0 ? text.length : end])
  }
  // The definitions were added after all inline links, while the conversion walks the spans once
  // from front to back and needs them by start.
  return spans.sort((a, b) => a[0] - b[0])
}

function endOfRun(text: string, start: number): number {
  let end = start
  while (text[end] === '`') end++
  return end
}

/** By where a run of backticks begins: the end of the next one of the same length. */
function endsOfCodeSpans(text: string): ReadonlyMap<number, number> {
  const ends = new Map<number, number>()
  const lastOf = new Map<number, number>()
  for (const { 0: run, index } of text.matchAll(/`+/g)) {
    const last = lastOf.get(run.length)
    // In "`a``b`" the runs begin at 0, 2 and 5: 0 leads to 6, and the double run at 2 gets no
    // entry.
    if (last !== undefined) ends.set(last, index + run.length)
    lastOf.set(run.length, index)
  }
  return ends
}
