/*
 * Lets the user pick an element, a region or a piece of text with the pointer and puts a numbered
 * marker there for a comment. Window listeners swallow the pointer events while isOn is set,
 * follow turns them into a choice, and capture stores it as pending and tells it. From then on
 * follow rests until a step commits or discards the pending choice, or ends the mode. Committing
 * moves the marker to committedMarkers, where it stays until a list of valid numbers no longer has
 * it. Markers named by a keep step are drawn again, with their changes.
 */
import type { CommentStep, KeptMarker, ProposedChange, ViewRectangle } from '@marnu/maker-shared/webBrowserView'
import { isTextAt } from '../pointer'
import type { TellWord } from '../words'
import { buildCapturePayload, type Captured } from './describe'
import { drawBox, drawMarker, isOverlay, placeBox } from './overlay'
import { applyPreview, commitPreviews, keepPreviewsOf, revertPreviews } from './previews'

const MOST_SELECTED_CHARS = 4000
const MOST_TEXT_BOXES = 50
/** A pointer that moves less was meant to stay. */
const DRAG_PX = 5
/**
 * The first try comes at once and 19 follow at 500 ms, so a marker whose target is missing is
 * given up after about 9.5 seconds.
 */
const MOST_TRIES = 20
const TRY_MS = 500
const EVENTS = ['pointerdown', 'pointerup', 'pointermove', 'pointerover', 'pointerout', 'mouseover', 'mouseout']
const DEEDS = ['mousemove', 'mousedown', 'mouseup', 'click', 'dblclick', 'auxclick', 'contextmenu', 'dragstart']

interface Pending {
  readonly number: number
  readonly marker: HTMLElement
  readonly extras: readonly HTMLElement[]
  readonly element: Element | null
}

let tell: TellWord = () => {}
let isOn = false
let pending: Pending | undefined
let markerNumber = 1
let committedMarkers: readonly Pick<Pending, 'number' | 'marker'>[] = []
let highlight: HTMLElement | undefined
let shield: { readonly box: HTMLElement; readonly frame: Element } | undefined
let again: number | undefined
let pressed: { readonly x: number; readonly y: number; readonly isText: boolean } | undefined

/** While the user chooses what a comment is about, the page hears nothing of the pointer. */
export function watchComments(teller: TellWord): void {
  tell = teller
  const onEvent = (event: Event) => {
    // Events that scripts dispatch aren't trusted and pass through untouched, as all events do
    // while the mode is off.
    if (!isOn || !event.isTrusted) return
    event.stopImmediatePropagation()
    if (event.type === 'mouseover') coverFrame(event)
    if (!(event instanceof MouseEvent) || !DEEDS.includes(event.type)) return
    // Text can be marked as always.
    if (event.type !== 'mousedown' || !isTextAt(event.clientX, event.clientY)) event.preventDefault()
    // Has to come after preventDefault: follow reads defaultPrevented to learn whether the press
    // began on text.
    follow(event)
  }
  for (const type of [...EVENTS, ...DEEDS]) addEventListener(type, onEvent, { capture: true })
}

export function takeCommentStep(step: CommentStep): void | Promise<void> {
  switch (step.do) {
    case 'start':
      dropMarkers(step.validMarkerNumbers)
      markerNumber = step.markerNumber
      isOn = true
      getSelection()?.removeAllRanges()
      return
    // isOn must be false before hideHighlight runs, which otherwise leaves the shield over the
    // frame. Committed markers stay.
    case 'end':
      isOn = false
      pressed = undefined
      clearPending()
      return hideHighlight()
    case 'preview':
      return applyPendingPreview(step)
    case 'commit':
      return commitPendingComment(step)
    case 'discard':
      return discardPendingComment(step)
    case 'keep':
      dropMarkers(step.validMarkerNumbers)
      return bringBack(step.markers)
  }
}

function follow(event: MouseEvent): void {
  if (pending) return
  const target = targetOf(event)
  const { clientX: x, clientY: y } = event
  // A press at (100, 100) and a release at (103, 104) lie exactly 5 px apart, which still counts
  // as a click.
  const isDragged = pressed && Math.hypot(x - pressed.x, y - pressed.y) > DRAG_PX
  // Holds for a drag in any direction: from (200, 150) to (120, 210) gives x 120, y 150, width 80
  // and height 60.
  const region = pressed && {
    ...{ x: Math.min(x, pressed.x), y: Math.min(y, pressed.y) },
    ...{ width: Math.abs(x - pressed.x), height: Math.abs(y - pressed.y) },
  }
  if (event.type === 'mousemove') {
    // With the button down, only a drag that began off text shows a box. Over text the browser's
    // own selection shows what is chosen.
    const place = pressed ? isDragged && !pressed.isText && region : target?.getBoundingClientRect()
    if (place) showHighlight(place)
    else hideHighlight()
  } else if (event.type === 'mousedown' && event.button === 0) {
    pressed = { x, y, isText: !event.defaultPrevented }
  } else if (event.type === 'mouseup' && event.button === 0 && pressed && region) {
    const { isText } = pressed
    pressed = undefined
    if (isDragged && isText) captureTextSelection()
    else if (isDragged) {
      // The element in the middle stands for the region: with x 120, y 150, 80 by 60, that is the
      // one at (160, 180). The marker goes to the top right corner, here (200, 150).
      const middle = document.elementFromPoint(region.x + region.width / 2, region.y + region.height / 2)
      const point = { x: region.x + region.width, y: region.y }
      capture({ kind: 'region', point, region, element: middle && meaningful(middle) }, [drawBox('region-box', region)])
    } else if (target) {
      const box = target.getBoundingClientRect()
      capture({ kind: 'element', point: { x, y }, region: box, element: target }, [drawBox('element-box', box)])
    }
  }
}

type Wanted = Omit<Captured, 'markerNumber' | 'selectedText'> & { readonly selectedText?: string }

function capture(wanted: Wanted, extras: readonly HTMLElement[]): void {
  const marker = drawMarker(markerNumber, wanted.point)
  // A text gets no element here, so a preview step for it changes nothing.
  pending = { number: markerNumber, marker, extras, element: wanted.kind === 'text' ? null : wanted.element }
  hideHighlight()
  tell({ type: 'capture', capture: buildCapturePayload({ selectedText: null, ...wanted, markerNumber }) })
}

function captureTextSelection(): void {
  const selection = getSelection()
  const text = String(selection ?? '').slice(0, MOST_SELECTED_CHARS)
  // Without a real selection nothing becomes pending, and the user can go on choosing.
  if (!selection?.rangeCount || selection.isCollapsed || !text.trim()) return
  const boxes = [...selection.getRangeAt(0).getClientRects()].filter(({ width, height }) => width > 1 && height > 1)
  const shown = boxes.slice(0, MOST_TEXT_BOXES)
  const last = shown.at(-1)
  if (!last) return
  // Sits 4 px behind the last shown box, yet at least 4 px inside the window: with a width of
  // 1280, a box that ends at 1278 gives 1276, not 1282.
  const point = { x: Math.min(last.right + 4, innerWidth - 4), y: last.top + last.height / 2 }
  const anchor = selection.anchorNode instanceof Element ? selection.anchorNode : selection.anchorNode?.parentElement
  const element = anchor ? meaningful(anchor) : null
  const extras = shown.map((box) => drawBox('text-box', box))
  capture({ kind: 'text', point, region: null, element, selectedText: text }, extras)
  selection.removeAllRanges() // the boxes show it from here on
}

function applyPendingPreview(change: ProposedChange): void {
  if (pending?.element) applyPreview(pending.element, change)
}

function commitPendingComment({ nextMarkerNumber }: { readonly nextMarkerNumber?: number }): void {
  if (!pending) throw new Error('missing pending comment')
  const { number, marker, extras } = pending
  commitPreviews(number)
  // Only the marker outlives the commit.
  for (const extra of extras) extra.remove()
  committedMarkers = [...committedMarkers, { number, marker }]
  pending = undefined
  // After number 3 comes 4, unless the step names a whole number above 0. A 0 or 2.5 is passed
  // over.
  markerNumber =
    Number.isInteger(nextMarkerNumber) && Number(nextMarkerNumber) > 0 ? Number(nextMarkerNumber) : number + 1
  hideHighlight()
}

/** Resolves once the page is seen without it. */
async function discardPendingComment(step: { readonly validMarkerNumbers?: readonly number[] }): Promise<void> {
  if (!pending) throw new Error('missing pending comment')
  clearPending()
  if (step.validMarkerNumbers) dropMarkers(step.validMarkerNumbers)
  // The first callback runs before the restored page is painted, the second in the frame after
  // that, so two are awaited.
  for (const _ of [1, 2]) await new Promise(requestAnimationFrame)
}

function clearPending(): void {
  revertPreviews()
  for (const drawn of pending ? [pending.marker, ...pending.extras] : []) drawn.remove()
  pending = undefined
}

function dropMarkers(validMarkerNumbers: readonly number[]): void {
  const isValid = ({ number }: { readonly number: number }) => validMarkerNumbers.includes(number)
  for (const { number, marker } of committedMarkers) if (!isValid({ number })) marker.remove()
  committedMarkers = committedMarkers.filter(isValid)
  // The changes committed with a comment leave the page together with its marker.
  keepPreviewsOf(validMarkerNumbers)
}

/** Many pages make what they show only after they have loaded. */
function bringBack(markers: readonly KeptMarker[], tries = MOST_TRIES): void {
  // A newer list replaces the one still being retried, so two never run side by side.
  clearTimeout(again)
  // A number that is already drawn or pending is skipped, so repeating a keep step draws no second
  // marker.
  const missing = markers.filter(({ number }) => {
    return number !== pending?.number && !committedMarkers.some((marker) => marker.number === number)
  })
  const left = missing.filter((kept) => !drawKept(kept))
  if (left.length && tries > 1) again = window.setTimeout(() => bringBack(left, tries - 1), TRY_MS)
}

function drawKept({ number, targetSelector, fromTarget = { x: 0, y: 0 }, ...change }: KeptMarker): boolean {
  const target = document.querySelector(targetSelector ?? ':root')
  if (!target) return false
  const { x, y } = target.getBoundingClientRect()
  // fromTarget counts from the target's top left corner: (10, 5) within a target at (40, 300)
  // gives (50, 305).
  const marker = drawMarker(number, { x: x + fromTarget.x, y: y + fromTarget.y })
  committedMarkers = [...committedMarkers, { number, marker }]
  // While another place is being written about, its changes are the ones that count.
  if (targetSelector && !pending) {
    // Committed at once, so that a later discard leaves these changes alone. With a comment
    // pending, commitPreviews would also put this number on the overrides that belong to it.
    applyPreview(target, change)
    commitPreviews(number)
  }
  return true
}

/** The parts of a drawing, and what a button consists of, are nothing by themselves. */
function meaningful(element: Element): Element {
  // A surrounding button wins over all else. A shape in a linked drawing gives the link, in any
  // other drawing the whole svg. A span in a link without a drawing stays the span.
  const drawing = element.closest('svg')
  return element.closest('button') ?? drawing?.closest('a') ?? drawing ?? element
}

function targetOf(event: Event): Element | undefined {
  const [target] = event.composedPath()
  // The shield is the one part of the overlay that takes the pointer, so an event on the host
  // means the frame beneath.
  if (shield && isOverlay(event.target)) return shield.frame
  const isPage = target === document.documentElement || isOverlay(event.target)
  return target instanceof Element && !isPage ? meaningful(target) : undefined
}

function coverFrame({ target }: Event): void {
  // Drawing the shield puts it under the pointer, which causes a mouseover of its own. Removing it
  // then would uncover the frame again, and the two would take turns.
  if (isOverlay(target)) return
  shield?.box.remove()
  const isFrame = target instanceof HTMLIFrameElement
  shield = isFrame ? { box: drawBox('shield', target.getBoundingClientRect()), frame: target } : undefined
}

function showHighlight(place: ViewRectangle): void {
  if (highlight) placeBox(highlight, place)
  else highlight = drawBox('highlight', place)
}

function hideHighlight(): void {
  highlight?.remove()
  highlight = undefined
  // follow calls this in the middle of choosing too, when the frame must stay covered.
  if (isOn) return
  shield?.box.remove()
  shield = undefined
}
