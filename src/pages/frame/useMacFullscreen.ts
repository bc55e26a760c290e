import { useEffect, useState } from 'react'
import { hostBridge } from '../host'

/** Only macOS hides the controls of a window in full screen. */
export function useMacFullscreen(): { readonly isMac: boolean; readonly isFullscreen: boolean } {
  const isMac = hostBridge.platform === 'darwin'
  const [isFullscreen, setFullscreen] = useState(false)
  useEffect(() => {
    if (!isMac) return
    let isGone = false
    const accept = (on: boolean) => {
      if (!isGone) setFullscreen(on)
    }
    const stop = hostBridge.onFullscreenChange(accept)
    // A failing answer leaves it at "no".
    hostBridge.getFullscreenState().then(accept, () => {})
    return () => {
      isGone = true
      stop()
    }
  }, [isMac])
  return { isMac, isFullscreen }
}
