import type { SpendingHistory } from '@marnu/maker-shared/channels'
import { useEffect, useState } from 'react'
import { hostBridge } from '../../host'

/** Several agents can end their turns at about the same time. */
const SETTLE_MS = 500

export interface ShownHistory {
  readonly history: SpendingHistory
  readonly dayCount: number
}

/** What was used on so many days until today, and what is used from now on. The last answer stays until the next one. */
export function useSpendingHistory(dayCount: number) {
  const [shown, setShown] = useState<ShownHistory>()
  const [failure, setFailure] = useState<unknown>()
  const [tries, setTries] = useState(0)
  // biome-ignore lint/correctness/useExhaustiveDependencies: each try reads anew.
  useEffect(() => {
    let isCurrent = true
    let timer: ReturnType<typeof setTimeout> | undefined
    const load = async () => {
      try {
        const history = await hostBridge.spending.readHistory(dayCount)
        if (!isCurrent) return
        setShown({ history, dayCount })
        setFailure(undefined)
      } catch (reason) {
        if (isCurrent) setFailure(reason)
      }
    }
    void load()
    const stop = hostBridge.spending.onChanged(() => {
      clearTimeout(timer)
      timer = setTimeout(load, SETTLE_MS)
    })
    return () => {
      isCurrent = false
      clearTimeout(timer)
      stop()
    }
  }, [dayCount, tries])
  return { shown, failure, tryAgain: () => setTries((count) => count + 1) }
}
