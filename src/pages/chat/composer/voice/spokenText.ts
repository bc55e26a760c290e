import { isWrittenClose } from '@marnu/maker-shared/voice/closeWriting'
import type { Node } from '@tiptap/pm/model'
import type { EditorState, Transaction } from '@tiptap/pm/state'
import type { SpokenWords } from '../../../stores/composerDrafts'
import { schema } from '../editor/composerSchema'

export const nothingHeard = (runId: string): SpokenWords => ({ runId, heard: '', live: '' })

/**
 * Writes what was understood by now in the place of what was understood before. Words that the user has corrected meanwhile
 * stay as they are. The first words stand at the caret.
 */
export function writeSpoken(
  { doc, selection, tr }: EditorState,
  { runId, heard, live }: SpokenWords,
  text: string,
  isOver: boolean,
): { readonly tr: Transaction; readonly words: SpokenWords } {
  const range = findSpoken(doc, runId)
  const shown = range ? readSpoken(doc, range) : ''
  const untouched = untouchedWords(shown, live)
  const to = range?.to ?? selection.to
  const from = to - untouched.length
  const next = restAfter(text, heard.slice(0, heard.length - untouched.length)).trim()

  const mark = schema.marks.spoken.create({ run: runId })
  tr.removeMark(0, doc.content.size, mark)
  const $from = doc.resolve(from)
  const before = doc.textBetween($from.start(), from, '\n', ' ').at(-1)
  const after = doc.textBetween(to, doc.resolve(to).end(), '\n', ' ').at(0)
  // Blanks come with the first words. From then on the user may type beside them.
  const isFirst = from === to && next !== ''
  const blank = isFirst && needsBlank(before, next.charAt(0)) ? ' ' : ''
  const blankAfter = isFirst && needsBlank(next.at(-1), after) ? ' ' : ''
  // What is the same stays in place, and so does the caret of somebody who corrects a word there.
  const same = lengthOfSameStart(untouched, next)
  const changed = blank + next.slice(same) + blankAfter
  tr.replaceWith(from + same, to, inlineOf(changed))
  const start = from + blank.length
  if (next && !isOver) tr.addMark(start, start + next.length, mark)
  return { tr, words: { runId, heard: text, live: next } }
}

/** Of what was written, all up to the last word that the user has changed, or is about to, with the caret in it. */
export function settledWords({ doc, selection }: EditorState, { runId, heard, live }: SpokenWords): string {
  const range = findSpoken(doc, runId)
  if (!range) return heard
  const isInside = selection.to > range.from && selection.from < range.to
  const from = isInside ? Math.min(selection.to, range.to) : range.from
  return heard.slice(0, heard.length - untouchedWords(readSpoken(doc, { from, to: range.to }), live).length)
}

/** Each sign of it is one place of the document. */
function readSpoken(doc: Node, { from, to }: SpokenRange): string {
  return doc.textBetween(from, to, '\u2029', ({ type }) => (type === schema.nodes.hardBreak ? '\n' : '\ufffc'))
}

const inlineOf = (text: string): readonly Node[] =>
  text
    .split('\n')
    .flatMap((line, index) => [
      ...(index > 0 ? [schema.nodes.hardBreak.create()] : []),
      ...(line ? [schema.text(line)] : []),
    ])

function lengthOfSameStart(one: string, other: string): number {
  let length = 0
  while (length < one.length && one.charAt(length) === other.charAt(length)) length++
  return length
}

interface SpokenRange {
  readonly from: number
  readonly to: number
}

function findSpoken(doc: Node, runId: string): SpokenRange | undefined {
  const found: number[] = []
  doc.descendants((node, place) => {
    if (node.marks.some(({ type, attrs }) => type === schema.marks.spoken && attrs.run === runId)) {
      found.push(place, place + node.nodeSize)
    }
  })
  const [from] = found
  const to = found.at(-1)
  return from === undefined || to === undefined ? undefined : { from, to }
}

/** The whole words at the end that are still as they were written. */
function untouchedWords(shown: string, live: string): string {
  if (shown === live) return live
  let length = 0
  while (length < live.length && shown.at(-1 - length) === live.at(-1 - length)) length++
  const end = live.slice(live.length - length)
  if (!isWordSign(live.at(-1 - length)) && !isWordSign(shown.at(-1 - length))) return end
  const blank = end.indexOf(' ')
  return blank < 0 ? '' : end.slice(blank + 1)
}

/** What follows the words that are settled, although a service may spell those in another way by now. */
function restAfter(text: string, settled: string): string {
  if (text.startsWith(settled)) return text.slice(settled.length)
  let left = [...settled].filter(isWordSign).length
  let place = 0
  for (const sign of text) {
    if (left === 0) break
    if (isWordSign(sign)) left--
    place += sign.length
  }
  // The rest of a word that has begun belongs to it, and so do the marks behind it.
  while (place < text.length && !beginsWord(text.charAt(place))) place++
  return text.slice(place)
}

const isWordSign = (sign: string | undefined): boolean => sign !== undefined && /[\p{L}\p{N}]/u.test(sign)

const beginsWord = (sign: string): boolean => /\s/.test(sign) || (isWrittenClose(sign) && isWordSign(sign))

const isSpaced = (sign: string | undefined): boolean => sign !== undefined && !/\s/.test(sign) && !isWrittenClose(sign)

const needsBlank = (left: string | undefined, right: string | undefined): boolean =>
  isSpaced(left) && isSpaced(right) && !/[([{“‘]/.test(left ?? '') && !/[,.;:!?)\]}”’]/.test(right ?? '')
