import type { LocalModelPull, LocalModelState } from '@marnu/maker-shared/channels/localModels'
import { useEffect, useRef, useState } from 'react'
import { hostBridge } from '../../../host'
import { translate } from '../../../texts'
import { notices } from '../../../ui/notices'
import { pullName } from './pullName'

/** The runtimes are also started and ended elsewhere, without a word to the app. */
const LOOK_AGAIN_MS = 3000

/** The runtimes, their models and the downloads, as long as the view is there; undefined until they are known. */
export function useLocalModels(): LocalModelState | undefined {
  const [state, setState] = useState<LocalModelState>()
  const pulls = useRef<readonly LocalModelPull[]>([])
  useEffect(() => {
    let isGone = false
    let timer: ReturnType<typeof setTimeout> | undefined
    const take = (next: LocalModelState) => {
      if (isGone) return
      tellFinished(pulls.current, next)
      pulls.current = next.pulls
      setState(next)
    }
    const look = async () => {
      // What is known stays; the next look follows soon.
      await hostBridge.maker.localModelStatus().then(take, () => undefined)
      if (!isGone) timer = setTimeout(look, LOOK_AGAIN_MS)
    }
    void look()
    const stop = hostBridge.maker.onLocalModelStatus(take)
    return () => {
      isGone = true
      clearTimeout(timer)
      stop()
    }
  }, [])
  return state
}

/** A download that is no longer listed has ended well, unless the user has given it up. */
function tellFinished(before: readonly LocalModelPull[], { pulls }: LocalModelState): void {
  for (const { runtime, name, phase } of before) {
    const isListed = pulls.some((pull) => pull.runtime === runtime && pull.name === name)
    if (isListed || ['cancelled', 'paused', 'error'].includes(phase)) continue
    notices.success(translate('settings.providers.local.pulled', { name: pullName(name) }))
  }
}
