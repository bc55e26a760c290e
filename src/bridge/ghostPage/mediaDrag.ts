/*
 * Replaces the browser's own drag of a stored picture or film with messages to the parent frame.
 * Each pointerdown leaves its id behind; a dragstart on such media is cancelled and hands that id
 * to `follow`, which captures the pointer. From there `start` goes out, then a `move` for each
 * movement, and at last one `drop` or `cancel`.
 */
import type { GhostMediaDrag } from '@marnu/maker-shared/ghosts/pageMessages'
import { SERVED_MEDIA_PREFIX } from '@marnu/maker-shared/mediaAddress'

/** Lets the user drag pictures and films out of the page. What the page itself has made draggable is left to it. */
export function letMediaOut(): void {
  if (parent === window) return
  let pointerId = 0
  addEventListener('pointerdown', (event) => {
    // Kept because a `dragstart` event has no pointer id, which the capture needs.
    pointerId = event.pointerId
  })
  addEventListener('dragstart', (event) => {
    const media = event.target
    if (!(media instanceof HTMLImageElement || media instanceof HTMLVideoElement) || event.defaultPrevented) return
    const src = media.currentSrc || media.src
    const isStored = URL.canParse(src) && new URL(src).pathname.startsWith(SERVED_MEDIA_PREFIX)
    if (!isStored || media.closest('[draggable="true"]')) return
    event.preventDefault()
    follow(media, src, pointerId, event)
  })
}

function follow(media: HTMLElement, src: string, pointerId: number, start: MouseEvent): void {
  const tell = (step: GhostMediaDrag['step'], { clientX: x, clientY: y }: Pick<MouseEvent, 'clientX' | 'clientY'>) =>
    parent.postMessage({ type: 'marnu-media-drag', step, src, x, y } satisfies GhostMediaDrag, '*')
  const listeners = new AbortController()
  const { signal } = listeners
  const end = (step: 'drop' | 'cancel', place: Pick<MouseEvent, 'clientX' | 'clientY'>) => {
    // The first end wins: the capture is also lost after a pointerup, and that must not add a
    // `cancel` to the `drop`.
    if (signal.aborted) return
    listeners.abort()
    document.documentElement.style.removeProperty('cursor')
    tell(step, place)
  }
  document.documentElement.style.cursor = 'grabbing'
  // So that it hears of the pointer outside of its frame, too.
  media.setPointerCapture(pointerId)
  // A movement with no button held means that the release went unheard.
  addEventListener('pointermove', (event) => (event.buttons ? tell('move', event) : end('cancel', event)), { signal })
  addEventListener('pointerup', (event) => end('drop', event), { signal })
  media.addEventListener('lostpointercapture', (event) => end('cancel', event), { signal })
  addEventListener('keydown', ({ key }) => key === 'Escape' && end('cancel', start), { signal })
  addEventListener('selectstart', (event) => event.preventDefault(), { signal })
  tell('start', start)
}
