import { useCallback } from 'react'
import { hostBridge } from '../../host'
import { useHostAnswer } from '../useHostAnswer'

/** What a plug-in needs, and has; with the id of a question, what that one asks for. */
export function useGhostSetup(ghostKey: string, requestId?: string) {
  const ask = useCallback(() => hostBridge.ghostSetup.read(ghostKey, requestId), [ghostKey, requestId])
  const onChanged = useCallback(
    (listener: () => void) => {
      const stop = hostBridge.ghostSetup.onChanged((changed) => {
        if (changed.ghostKey === ghostKey) listener()
      })
      // Some of it the user gives elsewhere: in a web page, or in a terminal.
      window.addEventListener('focus', listener)
      return () => {
        stop()
        window.removeEventListener('focus', listener)
      }
    },
    [ghostKey],
  )
  return useHostAnswer(ask, onChanged)
}
