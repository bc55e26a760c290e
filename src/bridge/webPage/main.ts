import type { EditCommand, ViewRectangle } from '@marnu/maker-shared/webBrowserView'
import { answerChoice, watchChoices } from './choices'
import { takeCommentStep, watchComments } from './comments'
import { clearFound, find } from './find'
import { drawIcon } from './icon'
import { paste } from './paste'
import { watchPointer } from './pointer'
import type { PageWord } from './words'

// Runs in every foreign page, beside the page's own scripts and out of their sight.

declare const tellMarnu: (text: string) => void

const tell = (word: PageWord) => tellMarnu(JSON.stringify(word))

/** Where the next letter will stand. */
function caret(): ViewRectangle | null {
  const focused = document.activeElement
  const range = getSelection()?.rangeCount ? getSelection()?.getRangeAt(0) : undefined
  const isField = focused instanceof HTMLInputElement || focused instanceof HTMLTextAreaElement
  const box = (!isField && range?.getClientRects()[0]) || focused?.getBoundingClientRect()
  return box ? { x: box.x, y: box.y, width: box.width, height: box.height } : null
}

/** What gets the keys, also within a component. */
function focusedThing(): Element | null {
  let thing = document.activeElement
  while (thing?.shadowRoot?.activeElement) thing = thing.shadowRoot.activeElement
  return thing
}

const FRAMES = 'iframe, frame, object, embed'

/** The one frame in which keys arrive. */
const hasFocus = () => document.hasFocus() && !focusedThing()?.matches(FRAMES)
/** What has the keys without being able to take them: the field lies in a component that doesn't show its inside. */
const isClosed = (thing: HTMLElement) =>
  thing.tabIndex < 0 && !thing.matches('body, dialog, [tabindex], [contenteditable]')
/** Some fields draw dots in place of letters without being one for passwords. */
const hidesText = (thing: Element) => getComputedStyle(thing).getPropertyValue('-webkit-text-security') !== 'none'
/** A thing of this kind gets the keys, or one in which people may write unseen. */
const isFocusOn = (selector: string) => {
  const thing = focusedThing()
  return thing instanceof HTMLElement && (thing.matches(selector) || hidesText(thing) || isClosed(thing))
}

/** The icon that the page wants to have, of the size that a tab shows. */
function tellIcon() {
  const links = [...document.querySelectorAll<HTMLLinkElement>('link[rel~="icon" i]')]
  const sizeOf = ({ sizes }: HTMLLinkElement) => Number.parseInt(sizes.value, 10) || 16
  const best = links.sort((a, b) => Math.abs(sizeOf(a) - 32) - Math.abs(sizeOf(b) - 32))[0]
  const icon = best?.href ?? (/^https?:/.test(location.protocol) ? new URL('/favicon.ico', location.href).href : '')
  tell({ type: 'icon', icon })
}

/** Pages change theirs at any time. */
function watchTitle() {
  let last = ''
  const tellTitle = () => {
    if (document.title === last) return
    last = document.title
    tell({ type: 'title', title: last.slice(0, 300) })
  }
  tellTitle()
  const changes = { childList: true, characterData: true, subtree: true }
  new MutationObserver(tellTitle).observe(document.head ?? document.documentElement, changes)
}

function watchSound() {
  const tellSound = () => {
    const media = [...document.querySelectorAll<HTMLMediaElement>('audio, video')]
    tell({ type: 'sound', isAudible: media.some(({ paused, muted, volume }) => !paused && !muted && volume > 0) })
  }
  for (const type of ['playing', 'pause', 'ended', 'volumechange', 'emptied']) {
    addEventListener(type, tellSound, { capture: true })
  }
}

function watchCopies() {
  const onCopy = (event: ClipboardEvent) => {
    if (!event.isTrusted) return
    const focused = document.activeElement
    const isField = focused instanceof HTMLInputElement || focused instanceof HTMLTextAreaElement
    const own = event.defaultPrevented ? event.clipboardData : null
    const inField = () => {
      const { selectionStart, selectionEnd, value, type } = focused as HTMLInputElement
      return type === 'password' ? '' : value.slice(selectionStart ?? 0, selectionEnd ?? 0)
    }
    const text = own ? own.getData('text/plain') : isField ? inField() : String(getSelection())
    if (text) tell({ type: 'copied', text, html: own?.getData('text/html') || (isField || own ? '' : selectedHtml()) })
  }
  addEventListener('copy', onCopy)
  addEventListener('cut', onCopy)
}

function selectedHtml(): string {
  const selection = getSelection()
  if (!selection?.rangeCount) return ''
  const holder = document.implementation.createHTMLDocument().createElement('div')
  holder.append(selection.getRangeAt(0).cloneContents())
  return holder.innerHTML
}

const edit = (command: EditCommand) => document.execCommand(command)

const operations = {
  caret,
  edit,
  hasFocus,
  isFocusOn,
  paste,
  find,
  clearFound,
  answerChoice,
  takeCommentStep,
  drawIcon,
}
Object.assign(globalThis, { marnuPage: operations })
// Before all others: a click that chooses something does nothing else.
watchComments(tell)
watchPointer(tell)
watchChoices(tell)
watchCopies()
watchSound()
if (window.top === window) {
  if (document.readyState === 'loading') addEventListener('DOMContentLoaded', watchTitle)
  else watchTitle()
  if (document.readyState === 'complete') tellIcon()
  addEventListener('load', () => setTimeout(tellIcon))
}
