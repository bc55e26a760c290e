/*
 * Draws the boxes and numbered markers of the comment mode into one element that lies over the
 * page. Both drawBox and drawMarker take places in window coordinates, add the scroll offset and
 * append to the shadow root from ground, which creates its host at first use. The caller keeps the
 * returned element, and moves or removes it.
 */
import type { ViewRectangle } from '@marnu/maker-shared/webBrowserView'

const LOOKS = {
  highlight: 'outline: 2px dashed #2f6fed; background: #2f6fed1a',
  'element-box': 'outline: 2px solid #2f6fed',
  'text-box': 'background: #2f6fed40',
  'region-box': 'outline: 2px solid #2f6fed; background: #2f6fed1a',
  /** Takes the pointer in place of a frame, which would keep it. */
  shield: 'pointer-events: auto',
} as const

let host: HTMLElement | undefined
/**
 * Kept here because a closed root can't be reached through host.shadowRoot.
 */
let root: ShadowRoot | undefined

/** Lies over the page, where its styles don't reach. */
function ground(): ShadowRoot {
  if (!host || !root) {
    host = document.createElement('div')
    host.setAttribute('aria-hidden', 'true')
    host.style.cssText = 'all: initial; position: absolute; left: 0; top: 0; z-index: 2147483647; pointer-events: none'
    root = host.attachShadow({ mode: 'closed' })
  }
  // Puts the host back, drawings included, if the page has thrown it out.
  if (!host.isConnected) document.documentElement.append(host)
  return root
}

/**
 * Events from within the closed root reach outside listeners with the host as their target, so one
 * comparison covers all drawings.
 */
export const isOverlay = (target: EventTarget | null) => target !== null && target === host

/** A box at this place of the window. It moves with the page. */
export function drawBox(look: keyof typeof LOOKS, place: ViewRectangle): HTMLElement {
  const box = document.createElement('div')
  // The look comes last so that the shield's pointer-events wins over the none before it.
  box.style.cssText = `position: absolute; pointer-events: none; border-radius: 2px; ${LOOKS[look]}`
  placeBox(box, place)
  ground().append(box)
  return box
}

export function placeBox(box: HTMLElement, { x, y, width, height }: ViewRectangle): void {
  // With the page scrolled down by 1200, a box at y 50 gets top 1250.
  const place = { left: x + scrollX, top: y + scrollY, width, height }
  for (const [name, value] of Object.entries(place)) box.style.setProperty(name, `${value}px`)
}

export function drawMarker(number: number, { x, y }: { readonly x: number; readonly y: number }): HTMLElement {
  const marker = document.createElement('div')
  marker.textContent = String(number)
  marker.style.cssText = `position: absolute; left: ${x + scrollX}px; top: ${y + scrollY}px; transform: translate(-50%, -50%);
    box-sizing: border-box; min-width: 22px; height: 22px; padding: 0 4px; border: 2px solid #fff; border-radius: 11px;
    background: #2f6fed; color: #fff; font: 600 12px/18px sans-serif; text-align: center; box-shadow: 0 1px 4px #0006`
  ground().append(marker)
  return marker
}
