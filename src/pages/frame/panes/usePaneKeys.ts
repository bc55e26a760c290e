import { useEffect, useRef } from 'react'
import { areShortcutsBlocked } from '../../common/shortcuts'
import { SESSION_KEYS } from '../../common/viewKeys'

/**
 * F6 walks through the panes, as it does elsewhere on the desktop; from outside it leads back to the one in use. The
 * handler answers true when there is somewhere to go.
 */
export function usePaneKeys(walk: (step: -1 | 0 | 1) => boolean): void {
  const latest = useRef(walk)
  latest.current = walk
  useEffect(() => {
    const onKeyDown = (event: KeyboardEvent) => {
      if (
        event.key !== SESSION_KEYS.nextPane.key ||
        event.ctrlKey ||
        event.altKey ||
        event.metaKey ||
        areShortcutsBlocked()
      )
        return
      const isInside = document.activeElement?.closest('[data-pane]')
      if (latest.current(!isInside ? 0 : event.shiftKey ? -1 : 1)) event.preventDefault()
    }
    window.addEventListener('keydown', onKeyDown)
    return () => window.removeEventListener('keydown', onKeyDown)
  }, [])
}
