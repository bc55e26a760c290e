/*
 * Tells which cursor and title belong to the pointer's place, where a press happened and what a
 * context menu would be about. Moves and presses are heard in the capture phase, before the page's
 * elements get them, the context menu only in the bubbling phase. Events made by scripts are
 * ignored. isTextAt serves the cursor here and also the comment mode, which asks it whether a
 * press may begin a text selection.
 */
import type { TellWord } from './words'

const TEXT_FIELDS = 'textarea, input:not([type=button], [type=submit], [type=reset], [type=checkbox], [type=radio])'

/** What the browser itself would show around the pointer. */
export function watchPointer(tell: TellWord) {
  let last = ''
  const onMove = (event: MouseEvent) => {
    const target = event.composedPath()[0]
    if (!event.isTrusted || !(target instanceof Element)) return
    const cursor = cursorAt(target, event)
    const titled = target.closest('[title]')
    const title = titled?.getAttribute('title')?.slice(0, 1000) ?? ''
    // A move over the same kind of place tells nothing new.
    if (last === cursor + title) return
    last = cursor + title
    tell({ type: 'cursor', cursor, title })
  }
  addEventListener('mousemove', onMove, { capture: true, passive: true })
  const onPress = (event: MouseEvent) => {
    if (event.isTrusted) tell({ type: 'press', x: event.clientX, y: event.clientY })
  }
  addEventListener('mousedown', onPress, { capture: true, passive: true })
  // After the page's own listeners: one that has a menu of its own shows that.
  addEventListener('contextmenu', (event) => {
    if (!event.isTrusted || event.defaultPrevented) return
    // Keeps the browser's own menu from opening beside the one told here.
    event.preventDefault()
    const target = event.composedPath()[0]
    if (!(target instanceof Element)) return
    const link = target.closest<HTMLAnchorElement>('a[href]')
    const image = target instanceof HTMLImageElement ? target.currentSrc : ''
    // The href of a link within an svg is an object, not a string, and is told as empty. So is an
    // image address of 100,000 characters or more, which a data URL can reach.
    tell({
      type: 'menu',
      x: event.clientX,
      y: event.clientY,
      link: typeof link?.href === 'string' ? link.href : '',
      image: image.length < 100_000 ? image : '',
      selection: selectedText(target),
      isEditable: isEditable(target),
    })
  })
}

function selectedText(target: Element): string {
  if (target instanceof HTMLInputElement || target instanceof HTMLTextAreaElement) {
    const isSecret = target instanceof HTMLInputElement && target.type === 'password'
    // Fields without a text selection, such as a checkbox, have null for both ends, which gives an
    // empty text.
    return isSecret ? '' : target.value.slice(target.selectionStart ?? 0, target.selectionEnd ?? 0).slice(0, 10_000)
  }
  return String(getSelection()).slice(0, 10_000)
}

const isEditable = (target: Element) =>
  target.matches(TEXT_FIELDS) || (target instanceof HTMLElement && target.isContentEditable)

/** "auto" means what lies there: a text is marked, all else pointed at. */
function cursorAt(target: Element, { clientX, clientY }: MouseEvent): string {
  const { cursor, userSelect } = getComputedStyle(target)
  // Behind a picture of its own stands what every browser has.
  const named = cursor.slice(cursor.lastIndexOf(',') + 1).trim()
  // For a value such as url("a.png") 4 4, pointer the part after the last comma is pointer.
  // Without a comma lastIndexOf gives -1, so the value is taken whole from 0.
  if (named !== 'auto') return named
  // Asked before userSelect, so an editable thing gets the text cursor even where that is none.
  if (isEditable(target)) return 'text'
  if (userSelect === 'none') return 'default'
  return isTextAt(clientX, clientY) ? 'text' : 'default'
}

export function isTextAt(x: number, y: number): boolean {
  // The browser can answer a nearby caret for a point beside the text, so one of the text's own
  // boxes must also contain the point, edges included.
  const caret = document.caretRangeFromPoint(x, y)
  if (caret?.startContainer.nodeType !== Node.TEXT_NODE) return false
  const range = document.createRange()
  range.selectNode(caret.startContainer)
  return [...range.getClientRects()].some((box) => x >= box.left && x <= box.right && y >= box.top && y <= box.bottom)
}
