/*
 * Searches the page's visible text and marks what it finds through the CSS highlight registry,
 * which leaves the page's elements unchanged. find collects ranges with placesOf when the query is
 * new or a found node has left the page, then picks the current one, paints and scrolls to it.
 * Places, query and index are kept between calls, so the same query steps on from where it was.
 */
import { matchFoldedText } from '@marnu/maker-shared/foldedText'

const MOST_PLACES = 5000
const STYLE = `::highlight(marnu-found) { background: #ffe68a; color: #000 }
::highlight(marnu-found-current) { background: #ff9632; color: #000 }`

let places: readonly Range[] = []
let words = ''
let index = 0
let sheet: CSSStyleSheet | undefined

/** Marks all places of a text, and goes to the next one, to the one before, or stays at the nearest. */
export function find(query: string, step: -1 | 0 | 1): { readonly count: number; readonly index: number } {
  const isNew = query !== words || places.some(({ startContainer }) => !startContainer.isConnected)
  if (isNew) {
    places = placesOf(query)
    index = Math.max(
      places.findIndex((place) => place.getBoundingClientRect().bottom >= 0),
      0,
    )
  }
  // A new query stays at the nearest place whatever the step. Adding the length wraps backwards:
  // with 5 places, index 0 and step -1 give 4. Without places the divisor is 1, as 0 would give
  // NaN.
  if (query === words || !isNew) index = (index + step + places.length) % Math.max(places.length, 1)
  words = query
  paint()
  places[index]?.startContainer.parentElement?.scrollIntoView({ block: 'nearest', inline: 'nearest' })
  const box = places[index]?.getBoundingClientRect()
  // Scrolling the parent into view isn't enough if it is taller than the window. A place at 1500
  // in a window of 800 then scrolls by 1100 and stands at 400.
  if (box && (box.top < 0 || box.bottom > innerHeight)) scrollBy({ top: box.top - innerHeight / 2 })
  return { count: places.length, index }
}

export function clearFound() {
  places = []
  words = ''
  CSS.highlights.delete('marnu-found')
  CSS.highlights.delete('marnu-found-current')
}

function paint() {
  if (!sheet) {
    sheet = new CSSStyleSheet()
    sheet.replaceSync(STYLE)
  }
  // The page may have replaced its list of sheets since the last call.
  if (!document.adoptedStyleSheets.includes(sheet)) document.adoptedStyleSheets.push(sheet)
  const current = places[index]
  CSS.highlights.set('marnu-found', new Highlight(...places.filter((place) => place !== current)))
  CSS.highlights.set('marnu-found-current', new Highlight(...(current ? [current] : [])))
}

/** A text can run through several elements of a line, and through no further one. */
function placesOf(query: string): readonly Range[] {
  if (!query.trim()) return []
  const passages: Text[][] = []
  let lastBlock: Element | null = null
  const walker = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT)
  for (let node = walker.nextNode(); node; node = walker.nextNode()) {
    const parent = node.parentElement
    if (!(node instanceof Text) || !parent?.checkVisibility({ visibilityProperty: true, opacityProperty: true }))
      continue
    const block = blockOf(parent)
    // Text that goes on after a nested block starts a new passage too, since the block has changed
    // in between.
    if (block !== lastBlock) passages.push([])
    lastBlock = block
    passages.at(-1)?.push(node)
  }
  const found: Range[] = []
  for (const nodes of passages) {
    const text = nodes.map(({ data }) => data).join('')
    for (const { start, end } of matchFoldedText(text, query)) {
      const range = document.createRange()
      range.setStart(...placeIn(nodes, start))
      range.setEnd(...placeIn(nodes, end, true))
      // push answers the new length, so the search ends with exactly 5000 places.
      if (found.push(range) === MOST_PLACES) return found
    }
  }
  return found
}

function blockOf(element: Element): Element {
  const { display } = getComputedStyle(element)
  return /^(inline|contents)$/.test(display) && element.parentElement ? blockOf(element.parentElement) : element
}

function placeIn(nodes: readonly Text[], offset: number, isEnd = false): [Text, number] {
  let rest = offset
  for (const node of nodes) {
    // At the seam of "Hel" and "lo", offset 3 as a start is the beginning of "lo", but as an end
    // it is the end of "Hel". So a match doesn't reach into a node that has none of its letters.
    if (rest < node.length || (isEnd && rest === node.length)) return [node, rest]
    rest -= node.length
  }
  throw new RangeError('the place lies behind the text')
}
