import type { ProviderView } from '@marnu/maker-shared/channels'

/** It is reached with a login, and what it allows is a matter of the plan and not of money. */
export function hasQuota({ source, connected, suspended, loginRefused, auth, access }: ProviderView): boolean {
  const isSubscription = auth.method === 'oauth' && (access?.kind ?? 'subscription') === 'subscription'
  return isSubscription && source === 'builtin' && connected && !suspended && !loginRefused
}
