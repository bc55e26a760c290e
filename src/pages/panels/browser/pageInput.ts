/*
 * Turns what the user does on the page's surface into messages on the PageLink. The mouse is heard
 * on the surface, but keys, compositions and pastes are heard on a hidden field that each
 * mousedown focuses. Text reaches the page by one of three ways, as key events, as a finished
 * composition or as plain input, and the field is emptied after the last two so that nothing is
 * sent twice. One abort signal holds all listeners, and the returned function ends them together.
 */
import type { PastedContent } from '@marnu/maker-shared/webBrowserView'
import { toDataUrl } from '../../common/pictures/renderNodeToPng'
import { watchFileDrag } from './fileDrag'
import { commandOf, editOf, isPaste, modifiersOf } from './keys'
import type { PageLink } from './PageLink'

const BUTTONS = ['left', 'middle', 'right', 'back', 'forward'] as const
const MOST_FILE_BYTES = 16 * 1024 * 1024

interface InputPlaces {
  readonly canvas: HTMLCanvasElement
  /** The room of the page. Its picture may not fill it yet, and a click beside it means the page all the same. */
  readonly surface: HTMLElement
  /** Has the focus for the page: input methods write only into fields. */
  readonly field: HTMLTextAreaElement
  readonly zoom: () => number
  readonly onZoom: (step: 1 | -1) => void
  readonly leavesWithEscape: boolean
}

/** Hands on to the page what the user does in its place. */
export function watchInput(
  link: PageLink,
  { canvas, surface, field, zoom, onZoom, leavesWithEscape }: InputPlaces,
): () => void {
  const listeners = new AbortController()
  const { signal } = listeners

  const tellMouse = (type: string, event: MouseEvent, more: object = {}) => {
    // Measured anew for each event, as the canvas can move. At left 50 and a zoom of 2, a pointer
    // at 250 is at x = 100 on the page.
    const { left, top } = canvas.getBoundingClientRect()
    const place = { x: (event.clientX - left) / zoom(), y: (event.clientY - top) / zoom() }
    link.send({
      type: 'mouse',
      event: { type, ...place, modifiers: modifiersOf(event), buttons: event.buttons, ...more },
    })
  }
  // A detail of 0 would mean no click at all, so it counts as 1.
  const buttonOf = ({ button, detail }: MouseEvent) => ({ button: BUTTONS[button] ?? 'none', clickCount: detail || 1 })
  surface.addEventListener(
    'mousedown',
    (event) => {
      // The browser's own handling would move the focus away from the field, so it is prevented
      // and the field is focused by hand.
      event.preventDefault()
      field.dataset.pointed = ''
      field.focus({ preventScroll: true })
      tellMouse('mousePressed', event, buttonOf(event))
      // Until the button is up the pointer can leave the page, and still marks text there.
      const pressed = new AbortController()
      // The listeners on the window end with the release of the button or with the whole input,
      // whichever comes first.
      const options = { signal: AbortSignal.any([signal, pressed.signal]) }
      const onMove = (moved: MouseEvent) => {
        // Moves inside the surface are told by its own listener; without this test they would be
        // sent twice.
        if (!surface.contains(moved.target as Node)) tellMouse('mouseMoved', moved, { button: buttonOf(event).button })
      }
      addEventListener('mousemove', onMove, options)
      addEventListener(
        'mouseup',
        (released) => {
          // Each pressed button has its own pair of listeners, so the release of another button
          // must not end this one.
          if (released.button !== event.button) return
          pressed.abort()
          tellMouse('mouseReleased', released, buttonOf(released))
        },
        options,
      )
    },
    { signal },
  )
  const onMove = (event: MouseEvent) => {
    // buttons is a sum of bits: 1 for left, 2 for right, 4 for middle. With left and right held it
    // is 3, and left wins.
    const pressed = event.buttons & 1 ? 'left' : event.buttons & 4 ? 'middle' : event.buttons & 2 ? 'right' : 'none'
    tellMouse('mouseMoved', event, { button: pressed })
  }
  surface.addEventListener('mousemove', onMove, { signal })
  const onWheel = (event: WheelEvent) => {
    event.preventDefault()
    // Wheel with Ctrl, which is also how browsers report a pinch on a touchpad, changes the zoom
    // and is kept from the page.
    if (event.ctrlKey && event.deltaY) return onZoom(event.deltaY < 0 ? 1 : -1)
    tellMouse('mouseWheel', event, { deltaX: event.deltaX, deltaY: event.deltaY })
  }
  surface.addEventListener('wheel', onWheel, { signal, passive: false })
  surface.addEventListener('contextmenu', (event) => event.preventDefault(), { signal })
  watchFileDrag(canvas, zoom, link, signal)

  const key = (isDown: boolean) => (event: KeyboardEvent) => {
    // What an input method makes of the keys comes by itself. The panel has some of its own.
    if (event.isComposing || event.keyCode === 229 || event.key === 'Dead' || commandOf(event) || isPaste(event)) return
    // Returns before stopPropagation, so the key can bubble to the elements around the field.
    if (event.key === 'Escape' && leavesWithEscape) return
    event.preventDefault()
    event.stopPropagation()
    // Only the press becomes an edit command and replaces the key event; the release goes out as
    // an ordinary keyUp.
    const edit = isDown && editOf(event)
    if (edit) return link.send({ type: 'edit', command: edit })
    // Windows reports AltGr as Ctrl and Alt together, so without the last test signs such as @ on
    // a German keyboard would be taken for shortcuts.
    const isText = event.key.length === 1 && ((!event.ctrlKey && !event.metaKey) || event.getModifierState('AltGraph'))
    const text = event.key === 'Enter' ? '\r' : isText ? event.key : undefined
    link.send({
      type: 'key',
      event: {
        type: isDown ? (text ? 'keyDown' : 'rawKeyDown') : 'keyUp',
        key: event.key,
        code: event.code,
        windowsVirtualKeyCode: event.keyCode,
        modifiers: modifiersOf(event),
        location: event.location,
        isKeypad: event.location === 3,
        ...(isDown && text && { text, unmodifiedText: text }),
        autoRepeat: event.repeat,
      },
    })
  }
  field.addEventListener('keydown', key(true), { signal })
  field.addEventListener('keyup', key(false), { signal })
  field.addEventListener('blur', () => delete field.dataset.pointed, { signal })
  const compose = (text: string) => link.send({ type: 'compose', text, start: text.length, end: text.length })
  field.addEventListener('compositionupdate', ({ data }) => compose(data), { signal })
  field.addEventListener(
    'compositionend',
    ({ data }) => {
      // An empty result means that the composition was given up, and the empty compose removes its
      // unfinished text from the page.
      if (data) link.send({ type: 'text', text: data })
      else compose('')
      field.value = ''
    },
    { signal },
  )
  field.addEventListener(
    'input',
    (event) => {
      // Signs from a list of the system, accents, dictated words.
      if ((event as InputEvent).isComposing || !field.value) return
      link.send({ type: 'text', text: field.value })
      field.value = ''
    },
    { signal },
  )
  field.addEventListener(
    'paste',
    (event) => {
      event.preventDefault()
      if (event.clipboardData) {
        void contentOf(event.clipboardData).then((content) => link.send({ type: 'paste', content }))
      }
    },
    { signal },
  )
  return () => listeners.abort()
}

/**
 * The clipboard data is readable only during the paste event, so texts and files are all taken
 * before the first await.
 */
async function contentOf(data: DataTransfer): Promise<PastedContent> {
  const [text, html] = [data.getData('text/plain'), data.getData('text/html')]
  // Filters before it picks: with files of 20 MB and 1 MB the first is passed over and the second
  // is sent. One file at most goes along.
  const files = [...data.files].filter(({ size }) => size <= MOST_FILE_BYTES).slice(0, 1)
  const read = files.map(async (file) => ({ name: file.name, type: file.type, base64: await base64Of(file) }))
  return { text, html, files: await Promise.all(read) }
}

/**
 * Cuts the data URL after its first comma, so "data:image/png;base64,AAAA" leaves "AAAA".
 */
const base64Of = async (file: File) => (await toDataUrl(file)).replace(/^[^,]*,/, '')
