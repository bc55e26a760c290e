import { useEffect, useRef, useState } from 'react'

const TOLD_MS = 60_000

/** True for a while after a limit that stood in the way has gone. */
export function useWasLifted(providerId: string | undefined, isInTheWay: boolean): boolean {
  const before = useRef({ providerId, isInTheWay })
  const [isTold, setTold] = useState(false)
  useEffect(() => {
    const last = before.current
    before.current = { providerId, isInTheWay }
    if (last.providerId !== providerId || isInTheWay) return setTold(false)
    if (!last.isInTheWay) return
    setTold(true)
    const timer = setTimeout(() => setTold(false), TOLD_MS)
    return () => clearTimeout(timer)
  }, [providerId, isInTheWay])
  return isTold
}
