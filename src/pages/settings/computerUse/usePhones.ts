import type { AndroidStatus } from '@marnu/maker-shared/channels'
import { useCallback, useEffect, useRef, useState } from 'react'
import { hostBridge } from '../../host'
import { describeFailure } from '../../texts'

/** Whoever has plugged one in, or answers its question, looks at the page meanwhile. */
const LOOK_AGAIN_MS = 3000

/** Which phones are connected, as long as somebody looks. */
export function usePhones() {
  const [status, setStatus] = useState<AndroidStatus>()
  const [lookFailure, setLookFailure] = useState<string>()
  /** Stands until the next try, whatever is seen meanwhile. */
  const [changeFailure, setChangeFailure] = useState<string>()
  const changes = useRef(0)
  /** What was asked before a change is no news after it. */
  const ask = useCallback(async (request: () => Promise<AndroidStatus>, isChange: boolean) => {
    const setFailure = isChange ? setChangeFailure : setLookFailure
    const own = isChange ? ++changes.current : changes.current
    try {
      const found = await request()
      if (own !== changes.current) return
      setStatus(found)
      setFailure(undefined)
    } catch (error) {
      if (own === changes.current) setFailure(describeFailure(error))
    }
  }, [])
  const change = useCallback((request: () => Promise<AndroidStatus>) => ask(request, true), [ask])

  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined
    let isOver = false
    const look = async () => {
      if (document.visibilityState === 'visible') await ask(hostBridge.android.status, false)
      if (!isOver) timer = setTimeout(() => void look(), LOOK_AGAIN_MS)
    }
    void look()
    return () => {
      isOver = true
      clearTimeout(timer)
    }
  }, [ask])
  return { status, failure: changeFailure ?? lookFailure, change }
}
