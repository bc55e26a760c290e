import { useCallback, useEffect, useState } from 'react'

/** So long after a code was sent the next one can be asked for. */
const RESEND_MS = 60_000
const TICK_MS = 1000

export interface ResendCountdown {
  /** Whole seconds until then; 0 once it is possible. */
  readonly remaining: number
  readonly arm: () => void
}

/** Runs while the page waits for a code, and is over when it doesn't. */
export function useResendCountdown(active: boolean): ResendCountdown {
  const [deadline, setDeadline] = useState(0)
  const [now, setNow] = useState(Date.now)
  useEffect(() => {
    if (!active) setDeadline(0)
  }, [active])
  useEffect(() => {
    if (!active || deadline <= Date.now()) return
    const timer = setInterval(() => {
      setNow(Date.now())
      if (Date.now() >= deadline) clearInterval(timer)
    }, TICK_MS)
    return () => clearInterval(timer)
  }, [active, deadline])
  const arm = useCallback(() => {
    setNow(Date.now())
    setDeadline(Date.now() + RESEND_MS)
  }, [])
  return { remaining: active ? Math.max(0, Math.ceil((deadline - now) / 1000)) : 0, arm }
}
