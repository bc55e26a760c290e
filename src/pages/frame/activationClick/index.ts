/*
 * Connects the events of a window to the activation filter. Focus and blur only inform it, while a
 * press event of the primary button is kept from the page when the filter claims it. One abort
 * signal removes all the listeners together.
 */
import type { HostBridge } from '@marnu/maker-shared/channels'
import { createActivationClickFilter } from './filter'

const PRESS_EVENTS = ['pointerdown', 'mousedown', 'pointerup', 'mouseup', 'click'] as const

interface ActivationEnvironment {
  readonly window: Pick<Window, 'addEventListener'>
  readonly platform: HostBridge['platform']
  readonly isEnabled: () => boolean
}

/** On Windows the click that brings a window to the front also reaches the page, and could press a button there. */
export function installActivationClickSwallowing({ window, platform, isEnabled }: ActivationEnvironment): () => void {
  if (platform !== 'win32') return () => {}
  const listeners = new AbortController()
  const filter = createActivationClickFilter()
  const { signal } = listeners
  for (const kind of ['focus', 'blur'] as const) {
    const note = ({ timeStamp }: Event) => void (isEnabled() && filter.handle({ kind, nowMs: timeStamp }))
    window.addEventListener(kind, note, { signal })
  }
  const filterOut = (event: MouseEvent) => {
    // Another button or a switched-off setting returns before the filter is asked, so neither
    // changes its state.
    if (event.button !== 0 || !isEnabled() || !filter.handle({ kind: event.type, nowMs: event.timeStamp })) return
    event.stopImmediatePropagation()
    event.preventDefault()
  }
  // Capturing on the window comes before the handlers of the elements inside it.
  for (const kind of PRESS_EVENTS) window.addEventListener(kind, filterOut, { capture: true, signal })
  return () => listeners.abort()
}
