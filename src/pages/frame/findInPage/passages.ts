import { showMessage } from '../../stores/sessions/messagePlaces'
import { findVisibleTextRanges } from './searchedText'

/** The conversation takes its place in steps while its rows get their heights. */
const SETTLE_MS = 350
const DRAWN_WITHIN_MS = 2000

type FindRanges = (said: readonly Element[]) => readonly Range[]

/** What was said in a message, where it stands in the page; empty while it is folded up or not loaded. */
export function saidIn(view: ParentNode, clientId: string): readonly Element[] {
  const selector = `[data-said="${CSS.escape(clientId)}"]`
  const selectable = `${selector}[data-selectable], ${selector} [data-selectable]`
  return [...view.querySelectorAll(selectable)].filter((element) => !element.parentElement?.closest(selectable))
}

export const rangesOf =
  (query: string): FindRanges =>
  (said) =>
    said.flatMap((element) => findVisibleTextRanges(query, element))

/** The passage that the reader wants to see by now: an earlier one must not move the conversation any more. */
let wanted: object | undefined

/**
 * Brings a passage of a message before the reader, however far away or folded up it is. Answers false when the message
 * can't be reached.
 */
export async function showPassage(
  sessionId: string,
  clientId: string,
  find: FindRanges,
  place: number,
): Promise<boolean> {
  const own = {}
  wanted = own
  const passage = () => {
    const ranges = find(saidIn(document, clientId))
    return ranges[Math.min(place, ranges.length - 1)]
  }
  const present = passage()
  if (present && !isCutOff(present)) {
    bringIntoSight(present)
    return true
  }
  if (!(await showMessage(sessionId, clientId))) return false
  const end = performance.now() + DRAWN_WITHIN_MS
  while (!saidIn(document, clientId).length && performance.now() < end) await nextFrame()
  await new Promise((resolve) => setTimeout(resolve, SETTLE_MS))
  const shown = wanted === own && passage()
  if (shown) bringIntoSight(shown)
  return true
}

/** In the part of a long message that is folded up. */
function isCutOff(range: Range): boolean {
  const text = range.startContainer.parentElement?.closest('[data-cut]')
  return text ? range.getBoundingClientRect().bottom > text.getBoundingClientRect().bottom : false
}

/** Moves the conversation only when the passage isn't well in sight. */
function bringIntoSight(range: Range): void {
  const view = range.startContainer.parentElement?.closest('[role="log"]')
  if (!view) return
  const { top, bottom } = range.getBoundingClientRect()
  const frame = view.getBoundingClientRect()
  // The bar to search with lies over the upper edge.
  if (top < frame.top + 56 || bottom > frame.bottom - 24) view.scrollTop += top - frame.top - frame.height / 3
  // A line of code can be wider than its frame.
  const code = range.startContainer.parentElement?.closest('pre')
  if (!code) return
  const { left, right } = range.getBoundingClientRect()
  const edge = code.getBoundingClientRect()
  if (left < edge.left || right > edge.right) code.scrollLeft += left - edge.left - edge.width / 3
}

/** The messages of which the reader sees something. */
export function messagesInSight(): ReadonlySet<string> {
  const inSight = [...document.querySelectorAll<HTMLElement>('[data-said]')].filter((element) => {
    const frame = element.closest('[role="log"]')?.getBoundingClientRect()
    const { top, bottom } = element.getBoundingClientRect()
    return frame && bottom > frame.top && top < frame.bottom
  })
  return new Set(inSight.map(({ dataset }) => dataset.said ?? ''))
}

const nextFrame = () => new Promise((resolve) => requestAnimationFrame(resolve))
