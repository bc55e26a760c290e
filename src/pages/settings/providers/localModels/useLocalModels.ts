import type { LocalModelState } from '@marnu/maker-shared/channels/localModels'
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
  const last = useRef<LocalModelState>(undefined)
  useEffect(() => {
    let isGone = false
    let timer: ReturnType<typeof setTimeout> | undefined
    const take = (next: LocalModelState) => {
      if (isGone) return
      if (last.current) tellFinished(last.current, next)
      last.current = next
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

/** A download that has gone while a model came has ended well; one that was cancelled leaves none. */
function tellFinished(before: LocalModelState, now: LocalModelState): void {
  for (const { runtime, name } of before.pulls) {
    const isListed = now.pulls.some((pull) => pull.runtime === runtime && pull.name === name)
    const isThere = now.runtimes[runtime].models.length > before.runtimes[runtime].models.length
    if (isListed || !isThere) continue
    notices.success(translate('settings.providers.local.pulled', { name: pullName(name) }))
  }
}
