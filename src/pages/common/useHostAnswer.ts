import { useCallback, useEffect, useRef, useState } from 'react'
import { describeFailure } from '../texts'

interface HostAnswer<Answer> {
  /** Undefined until it is known. */
  readonly answer: Answer | undefined
  /** Why it could not be read the last time. */
  readonly failure: string | undefined
  readonly read: () => Promise<void>
}

/** What the host answers, asked again when it tells of a change. Both functions stay the same as long as the view is there. */
export function useHostAnswer<Answer>(
  ask: () => Promise<Answer>,
  onChanged?: (listener: () => void) => () => void,
): HostAnswer<Answer> {
  const [answer, setAnswer] = useState<Answer>()
  const [failure, setFailure] = useState<string>()
  const latest = useRef(0)

  const read = useCallback(async () => {
    const own = ++latest.current
    try {
      const found = await ask()
      if (own !== latest.current) return
      setAnswer(found)
      setFailure(undefined)
    } catch (error) {
      if (own === latest.current) setFailure(describeFailure(error))
    }
  }, [ask])

  useEffect(() => {
    void read()
    const stop = onChanged?.(() => void read())
    return () => {
      latest.current++
      stop?.()
    }
  }, [read, onChanged])
  return { answer, failure, read }
}
