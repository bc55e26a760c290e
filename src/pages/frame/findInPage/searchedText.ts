import { matchFoldedText } from '@marnu/maker-shared/foldedText'

/** The text of one block of the page, in which a match may run from one element into the next. */
interface Passage {
  readonly nodes: readonly Text[]
  readonly whiteSpaceMode: string
}

/** Every place at which the reader sees the query within this element, in the order of the page. */
export function findVisibleTextRanges(query: string, root: Element): readonly Range[] {
  return passagesIn(root).flatMap(({ nodes, whiteSpaceMode }) => {
    const text = nodes.map(({ data }) => data).join('')
    return matchFoldedText(text, query, whiteSpaceMode).map(({ start, end }) => {
      const range = document.createRange()
      range.setStart(...placeIn(nodes, start, false))
      range.setEnd(...placeIn(nodes, end, true))
      return range
    })
  })
}

function placeIn(nodes: readonly Text[], offset: number, isEnd: boolean): readonly [Text, number] {
  let rest = offset
  for (const node of nodes) {
    if (rest < node.length || (isEnd && rest === node.length)) return [node, rest]
    rest -= node.length
  }
  throw new RangeError('the place lies behind the text')
}

function passagesIn(root: Element): readonly Passage[] {
  const styles = new StyleCache()
  const passages: { nodes: Text[]; whiteSpaceMode: string }[] = []
  let lastBlock: Element | null = null
  const walker = document.createTreeWalker(root, NodeFilter.SHOW_TEXT | NodeFilter.SHOW_ELEMENT)
  for (let node = walker.nextNode(); node; node = walker.nextNode()) {
    // What stands in two lines is no one text.
    if (node instanceof HTMLBRElement) lastBlock = null
    if (!(node instanceof Text) || !node.parentElement || styles.isHidden(node.parentElement, root)) continue
    const block = styles.blockOf(node.parentElement)
    if (block !== lastBlock) {
      passages.push({ nodes: [], whiteSpaceMode: styles.of(node.parentElement).whiteSpace })
      lastBlock = block
    }
    passages.at(-1)?.nodes.push(node)
  }
  return passages
}

/** Asks the page about each element once. */
class StyleCache {
  readonly #styles = new Map<Element, CSSStyleDeclaration>()
  readonly #hidden = new Map<Element, boolean>()

  of(element: Element): CSSStyleDeclaration {
    const known = this.#styles.get(element) ?? getComputedStyle(element)
    this.#styles.set(element, known)
    return known
  }

  blockOf(element: Element): Element {
    const { display } = this.of(element)
    const isInline = display === 'inline' || display === 'contents'
    return isInline && element.parentElement ? this.blockOf(element.parentElement) : element
  }

  isHidden(element: Element, root: Element): boolean {
    const known = this.#hidden.get(element)
    if (known !== undefined) return known
    const isHidden =
      this.#hides(element) ||
      (element !== root && element.parentElement !== null && this.isHidden(element.parentElement, root))
    this.#hidden.set(element, isHidden)
    return isHidden
  }

  #hides(element: Element): boolean {
    const style = this.of(element)
    return (
      element.matches('script, style, noscript, template, [hidden], details:not([open]) > :not(summary)') ||
      style.display === 'none' ||
      style.visibility !== 'visible' ||
      style.opacity === '0' ||
      // The page's own words between those that were said, such as the name of a language above its code.
      style.userSelect === 'none' ||
      isVisuallyClipped(style)
    )
  }
}

/** Text that only a screen reader gets. */
export function isVisuallyClipped(
  style: Pick<CSSStyleDeclaration, 'clip' | 'clipPath' | 'width' | 'height' | 'position'>,
): boolean {
  if (/^rect\(\s*0(px)?([\s,]+0(px)?){3}\s*\)$/i.test(style.clip)) return true
  if (!style.clipPath || style.clipPath === 'none') return false
  const isTiny = [style.width, style.height].every((size) => Number.parseFloat(size) <= 1)
  return isTiny && (style.position === 'absolute' || style.position === 'fixed')
}
