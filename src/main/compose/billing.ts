import { billingChannels } from '@marnu/maker-shared/channels'
import type { Cloud } from '../cloud'
import type { Core } from './core'
import { createOnDemand } from './onDemand'

/** Credit and plans of the account. Where the app knows no cloud nobody asks for them. */
export function connectBilling(core: Core, cloud: (() => Promise<Cloud>) | null): void {
  const { router, accounts, network, shell } = core
  if (!cloud) {
    router.serveLater(billingChannels, async () => {})
    return
  }
  createOnDemand(core)('billing', billingChannels, async () => {
    const [{ createBilling }, account] = await Promise.all([import('../billing'), cloud()])
    return createBilling({ router, accounts, cloud: account, network, opener: shell.opener })
  })
}
