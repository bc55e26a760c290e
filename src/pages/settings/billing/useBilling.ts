import type { BillingCatalog, CreditUsage, CurrentSubscription } from '@marnu/maker-shared/channels'
import { useCallback, useEffect, useRef, useState } from 'react'
import { hostBridge } from '../../host'
import { accountCredit } from '../../stores/accountCredit'

export interface BillingFacts {
  readonly subscription: CurrentSubscription | null
  readonly catalog: BillingCatalog | null
  readonly usage: CreditUsage | null
}

export interface Billing {
  /** Undefined until the service has answered. */
  readonly facts: BillingFacts | undefined
  /** The service has told neither. */
  readonly isUnknown: boolean
  readonly read: () => Promise<void>
}

/** The account's plan, what is used of its credit, and what is for sale. Another account needs a view of its own. */
export function useBilling(): Billing {
  const [known, setKnown] = useState<Omit<Billing, 'read'>>({ facts: undefined, isUnknown: false })
  const latest = useRef(0)
  const read = useCallback(async () => {
    const mine = ++latest.current
    const [current, catalog, usage] = await Promise.allSettled([
      hostBridge.billing.getCurrentSubscription(),
      hostBridge.billing.getCatalog(),
      hostBridge.billing.getCreditUsage(),
    ])
    if (mine !== latest.current) return
    const facts = {
      subscription: current.status === 'fulfilled' ? current.value.subscription : null,
      catalog: catalog.status === 'fulfilled' ? catalog.value : null,
      usage: usage.status === 'fulfilled' ? usage.value : null,
    }
    setKnown({ facts, isUnknown: current.status === 'rejected' })
    void accountCredit.refresh()
  }, [])
  useEffect(() => {
    void read()
    return () => void latest.current++
  }, [read])
  return { ...known, read }
}
