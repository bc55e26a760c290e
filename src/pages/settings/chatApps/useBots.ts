import type { ImBot, ImChannel } from '@marnu/maker-shared/im'
import { useCallback, useEffect, useState } from 'react'
import { useHostAnswer } from '../../common/useHostAnswer'
import { hostBridge } from '../../host'

/** The bots as the host knows them, also while it connects them. */
export function useBots() {
  const { answer: listed, failure } = useHostAnswer(hostBridge.im.list)
  // The list can come after news of one of them.
  const [told, setTold] = useState<Partial<Readonly<Record<ImChannel, ImBot>>>>({})
  const accept = useCallback((bot: ImBot) => setTold((others) => ({ ...others, [bot.channel]: bot })), [])
  useEffect(() => hostBridge.im.onChanged(accept), [accept])
  return { bots: listed?.map((bot) => told[bot.channel] ?? bot), failure, accept }
}
