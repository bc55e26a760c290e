import type { GhostMediaDrag } from '@marnu/maker-shared/ghosts/pageMessages'
import type { GhostMedia } from '@marnu/maker-shared/ghosts/pages'
import { shownAddressOf } from '@marnu/maker-shared/mediaAddress'
import { isRecord } from '@marnu/maker-shared/records'
import { hostBridge } from '../../host'
import { translate } from '../../texts'
import { notices } from '../../ui/notices'
import { Store } from '../../ui/Store'
import { attachToMessage } from '../files/attachToMessage'

interface Place {
  readonly x: number
  readonly y: number
  /** The message of the conversation below the pointer. */
  readonly draftId: string | undefined
}

interface DraggedMedia extends Place {
  /** What the host says of it. */
  readonly media: Promise<GhostMedia | null>
  readonly shown?: GhostMedia
}

/** A picture or film on its way out of a plug-in's page, into a message. */
class DraggedMediaStore extends Store<DraggedMedia | null> {
  constructor() {
    super(null)
  }

  /** Until the answer is called. */
  readonly follow = (): (() => void) => {
    const listeners = new AbortController()
    const { signal } = listeners
    window.addEventListener('message', this.#hear, { signal })
    // A quick hand is out of the frame before the frame has taken hold of the pointer.
    const onPointer = ({ type, buttons, clientX, clientY }: PointerEvent) => {
      if (!this.getSnapshot()) return
      const step = type === 'pointerup' ? 'drop' : buttons ? 'move' : 'cancel'
      this.#take(step, placeAt(clientX, clientY))
    }
    window.addEventListener('pointermove', onPointer, { signal })
    window.addEventListener('pointerup', onPointer, { signal })
    return () => listeners.abort()
  }

  readonly #hear = ({ data, source, origin }: MessageEvent<unknown>): void => {
    const frames = [...document.querySelectorAll<HTMLIFrameElement>('iframe[data-ghost-page]')]
    const frame = frames.find(({ contentWindow, src }) => contentWindow === source && new URL(src).origin === origin)
    if (!frame || !isDrag(data) || URL.parse(data.src)?.origin !== origin) return
    const { left, top } = frame.getBoundingClientRect()
    const place = placeAt(left + data.x, top + data.y)
    if (data.step !== 'start') {
      this.#take(data.step, place)
      return
    }
    // A page that nobody has touched drags nothing. Who writes a message beside it is active, too.
    if (!navigator.userActivation.isActive || document.activeElement !== frame) return
    const media = hostBridge.ghostPages.mediaAt(data.src).catch(() => null)
    this.replace({ ...place, media })
    void media.then((shown) => {
      const dragged = this.getSnapshot()
      if (dragged?.media === media && shown) this.replace({ ...dragged, shown })
    })
  }

  #take(step: 'move' | 'drop' | 'cancel', place: Place): void {
    const dragged = this.getSnapshot()
    if (!dragged) return
    this.replace(step === 'move' ? { ...dragged, ...place } : null)
    if (step === 'drop' && place.draftId) void attach(place.draftId, dragged.media)
  }
}

export const draggedMedia = new DraggedMediaStore()

const isDrag = (data: unknown): data is GhostMediaDrag =>
  isRecord(data) &&
  data.type === 'marnu-media-drag' &&
  typeof data.src === 'string' &&
  Number.isFinite(data.x) &&
  Number.isFinite(data.y)

const placeAt = (x: number, y: number): Place => ({
  ...{ x, y },
  draftId: document.elementFromPoint(x, y)?.closest<HTMLElement>('[data-draft]')?.dataset.draft,
})

async function attach(draftId: string, dragged: Promise<GhostMedia | null>): Promise<void> {
  const media = await dragged
  if (media) await attachToMessage(draftId, media.path, shownAddressOf(media.url) ?? '', media.name)
  else notices.error(translate('ghostPages.notAttached'))
}
