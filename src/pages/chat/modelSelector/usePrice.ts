import type { ModelPriceView } from '@marnu/maker-shared/channels'
import { useEffect, useState } from 'react'
import { hasQuota } from '../../common/quota/subscriptions'
import { hostBridge } from '../../host'
import { createPageLogger } from '../../log'
import type { ModelItem, RowPick } from './rowSettings'

const log = createPageLogger('renderer/model-prices')

interface KnownPrice {
  readonly key: string
  readonly view: ModelPriceView
}

/** What a model costs the user. Undefined where nobody pays for single tokens, and where no price is known. */
export function usePrice(item: ModelItem | undefined, pick: RowPick | undefined): ModelPriceView | undefined {
  const [known, setKnown] = useState<KnownPrice>()
  const provider = item?.row.provider
  const agentKind = pick?.agent
  const model = agentKind && item?.row.entries.get(agentKind)?.id
  const providerId = provider && !hasQuota(provider) && provider.auth.method !== 'none' ? provider.id : undefined
  const key = [providerId, agentKind, model].join('\n')
  useEffect(() => {
    if (!providerId || !agentKind || !model) return
    let isCurrent = true
    hostBridge.spending.readPrice({ providerId, agentKind, model }).then(
      (view) => isCurrent && setKnown({ key: [providerId, agentKind, model].join('\n'), view }),
      (failure: unknown) => log.warn('the price of a model is not known', String(failure)),
    )
    return () => {
      isCurrent = false
    }
  }, [providerId, agentKind, model])
  const isKnown = known?.key === key && (known.view.own ?? known.view.reference)
  return isKnown ? known.view : undefined
}
