import { hostBridge } from '../host'
import { providerCatalog } from '../stores/providerCatalog'

/** Works with the login that an agent's program has on this computer. False when it isn't this user's to take. */
export async function takeFoundLogin(providerId: string): Promise<boolean> {
  await hostBridge.maker.setProviderSuspended(providerId, false)
  try {
    await hostBridge.maker.refreshProviderModels(providerId)
  } finally {
    // The login counts, also where nobody could say which models it has.
    await providerCatalog.catchUp()
  }
  const { snapshot } = providerCatalog.getSnapshot()
  return snapshot?.providers.some(({ id, connected }) => id === providerId && connected) ?? false
}
