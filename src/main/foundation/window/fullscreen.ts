/*
 * Connects a window's full screen state with its page: changes are pushed to the page, and the
 * page can ask for the state or leave full screen. Requests concern the window they come from,
 * after a check of the caller.
 */
import { windowChannels } from '@marnu/maker-shared/channels'
import type { AppWindow } from '../../../shell/types'
import { assertTrustedAppRendererEvent, type Router } from '../router'

/** Tells the window's page whenever it enters full screen, and once when it leaves it again. */
export function installWindowFullscreenStateBroadcast(router: Router, window: AppWindow): () => void {
  // Read at the start, so that a window already in full screen also reports leaving it.
  let isFullscreen = window.isFullscreen()
  return window.on('fullscreen', (on) => {
    // A second "off" in a row is dropped; a repeated "on" is still sent.
    if (!on && !isFullscreen) return
    isFullscreen = on
    router.pushTo(window, windowChannels.onFullscreenChange, on)
  })
}

export function registerFullscreenRequests(router: Router): () => void {
  const { getFullscreenState, windowExitFullscreen } = windowChannels
  return router.serve(
    { getFullscreenState, windowExitFullscreen },
    {
      getFullscreenState(caller) {
        assertTrustedAppRendererEvent(caller)
        return caller.window.isFullscreen()
      },
      windowExitFullscreen(caller) {
        assertTrustedAppRendererEvent(caller)
        return caller.window.setFullscreen(false)
      },
    },
  )
}
