import type { ImBot } from '@marnu/maker-shared/im'
import { useCallback, useEffect, useState } from 'react'
import { hostBridge } from '../../host'
import { describeFailure } from '../../texts'

/** The bots as the host knows them, also while it connects them. */
export function useBots() {
  const [bots, setBots] = useState<readonly ImBot[]>()
  const [failure, setFailure] = useState<string>()
  const accept = useCallback(
    (bot: ImBot) => setBots((known = []) => known.map((other) => (other.channel === bot.channel ? bot : other))),
    [],
  )
  useEffect(() => {
    const stop = hostBridge.im.onChanged(accept)
    hostBridge.im.list().then(setBots, (error) => setFailure(describeFailure(error)))
    return stop
  }, [accept])
  return { bots, failure, accept }
}
