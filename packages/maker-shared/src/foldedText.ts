import { foldCase } from './textMatches'
import type { TextRange } from './userContent'

// What a reader sees and what they type can differ in blanks, in large and small letters, and in how an accent is stored.

/** Values of the CSS property under which any run of blanks is shown as one. */
const COLLAPSING = new Set(['normal', 'nowrap', 'pre-line'])
const BLANKS = /\s+/g
const LINE_BREAK = /[\n\r\f]/
/** Written without blanks between words. */
const CJK = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\u3000-\u303f\uff00-\uffef]/u
/** What no blank and no accent can come between. */
const PIECE =
  /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}]|[^\s\p{M}\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}]+/gu
const CLUSTER = /\P{M}\p{M}*|\p{M}+/gu

interface FoldedText {
  readonly text: string
  /** Where in the source each character of the text begins and ends. */
  readonly starts: readonly number[]
  readonly ends: readonly number[]
}

/** Every place at which the query is read in the text. They never overlap. */
export function matchFoldedText(text: string, query: string, whiteSpaceMode = 'normal'): readonly TextRange[] {
  const isCollapsed = COLLAPSING.has(whiteSpaceMode)
  const wanted = foldCase((isCollapsed ? query.replace(BLANKS, ' ') : query).normalize('NFC'))
  if (!wanted || !mayContain(text, wanted)) return []
  const folded = foldClusters(isCollapsed ? collapseBlanks(text) : asItStands(text))
  const ranges: TextRange[] = []
  for (let at = folded.text.indexOf(wanted); at >= 0; at = folded.text.indexOf(wanted, at + wanted.length)) {
    const start = folded.starts[at] ?? 0
    const end = folded.ends[at + wanted.length - 1] ?? start
    ranges.push({ start, end })
  }
  return ranges
}

/** A look at the longest word spares most texts the rest of the work. */
function mayContain(text: string, wanted: string): boolean {
  const [longest = ''] = (wanted.match(PIECE) ?? []).sort((a, b) => b.length - a.length)
  return foldCase(text.normalize('NFC')).includes(longest)
}

function asItStands(text: string): FoldedText {
  const starts = Array.from({ length: text.length }, (_, index) => index)
  return { text, starts, ends: starts.map((start) => start + 1) }
}

function collapseBlanks(source: string): FoldedText {
  const starts: number[] = []
  const ends: number[] = []
  let text = ''
  const copy = (from: number, to: number) => {
    text += source.slice(from, to)
    for (let index = from; index < to; index++) {
      starts.push(index)
      ends.push(index + 1)
    }
  }
  let from = 0
  for (const { 0: run, index } of source.matchAll(BLANKS)) {
    copy(from, index)
    from = index + run.length
    // The page shows no blank there.
    if (LINE_BREAK.test(run) && CJK.test(source.charAt(index - 1)) && CJK.test(source.charAt(from))) continue
    text += ' '
    starts.push(index)
    ends.push(from)
  }
  copy(from, source.length)
  return { text, starts, ends }
}

/** A letter and its accents become one, however they were stored. */
function foldClusters(source: FoldedText): FoldedText {
  const { text, starts, ends } = source
  if (!/\p{M}/u.test(text) && text.normalize('NFC') === text) return { text: foldCase(text), starts, ends }
  const folded = { text: '', starts: [] as number[], ends: [] as number[] }
  for (const { 0: cluster, index } of text.matchAll(CLUSTER)) {
    const normal = cluster.normalize('NFC')
    folded.text += foldCase(normal)
    for (let unit = 0; unit < normal.length; unit++) {
      folded.starts.push(starts[index] ?? 0)
      folded.ends.push(ends[index + cluster.length - 1] ?? 0)
    }
  }
  return folded
}
