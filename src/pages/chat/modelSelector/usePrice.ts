import type { ModelPriceView } from '@marnu/maker-shared/channels'
import { useEffect, useRef, useState } from 'react'
import { isPaidPerUse } from '../../common/modelFacts'
import { hasQuota } from '../../common/quota/subscriptions'
import { hostBridge } from '../../host'
import { createPageLogger } from '../../log'
import { useComputerInView } from '../../stores/devices/ComputerInView'
import type { ModelItem, RowPick } from './rowSettings'

const log = createPageLogger('renderer/model-prices')

/** What a model costs the user. Undefined where nobody pays for single tokens, and where no price is known. */
export function usePrice(item: ModelItem | undefined, pick: RowPick | undefined): ModelPriceView | undefined {
  const [known, setKnown] = useState<ReadonlyMap<string, ModelPriceView>>(new Map())
  /** The pointer comes by the same models again and again. */
  const asked = useRef(new Set<string>())
  // What its user has to pay on another computer isn't known here.
  const isHere = useComputerInView() === undefined && !item?.row.computer
  const provider = isHere ? item?.row.provider : undefined
  const agentKind = pick?.agent
  const model = agentKind && item?.row.entries.get(agentKind)?.id
  const providerId = provider && isPaidPerUse(provider) && !hasQuota(provider) ? provider.id : undefined
  const key = [providerId, agentKind, model].join('\n')
  useEffect(() => {
    if (!providerId || !agentKind || !model || asked.current.has(key)) return
    asked.current.add(key)
    hostBridge.spending.readPrice({ providerId, agentKind, model }).then(
      (view) => setKnown((before) => new Map(before).set(key, view)),
      (failure: unknown) => log.warn('the price of a model is not known', String(failure)),
    )
  }, [key, providerId, agentKind, model])
  const view = known.get(key)
  return view?.own || view?.reference ? view : undefined
}
