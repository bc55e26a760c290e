import type { BillingCatalog, CurrentSubscription } from '@marnu/maker-shared/channels'
import { useCallback, useEffect, useRef, useState } from 'react'
import { hostBridge } from '../../host'
import { accountCredit } from '../../stores/accountCredit'

export interface BillingFacts {
  readonly subscription: CurrentSubscription | null
  readonly catalog: BillingCatalog | null
}

export interface Billing {
  /** Undefined until the service has answered. */
  readonly facts: BillingFacts | undefined
  /** The service has told neither. */
  readonly isUnknown: boolean
  readonly read: () => Promise<void>
}

/** The account's plan and what is for sale. `owner` changes with whoever is signed in: what was read before is dropped. */
export function useBilling(owner: string): Billing {
  const [known, setKnown] = useState<{ readonly owner: string; readonly facts: BillingFacts; isUnknown: boolean }>()
  const latest = useRef(0)
  const read = useCallback(async () => {
    const mine = ++latest.current
    const [current, catalog] = await Promise.allSettled([
      hostBridge.billing.getCurrentSubscription(),
      hostBridge.billing.getCatalog(),
    ])
    if (mine !== latest.current) return
    const facts = {
      subscription: current.status === 'fulfilled' ? current.value.subscription : null,
      catalog: catalog.status === 'fulfilled' ? catalog.value : null,
    }
    setKnown({ owner, facts, isUnknown: current.status === 'rejected' })
    void accountCredit.refresh()
  }, [owner])
  useEffect(() => {
    void read()
    return () => void latest.current++
  }, [read])
  const isOwn = known?.owner === owner
  return { facts: isOwn ? known.facts : undefined, isUnknown: isOwn && known.isUnknown, read }
}
