import type { ProviderView } from '@marnu/maker-shared/channels'

/** "Pro", as the service calls the plan of the login; empty as long as nobody knows it. */
export function planName({ subscriptionAccount }: ProviderView): string {
  const { plan = '' } = subscriptionAccount ?? {}
  return plan.charAt(0).toUpperCase() + plan.slice(1)
}

/** It is reached with a login, and what it allows is a matter of the plan and not of money. */
export function hasQuota({ source, connected, suspended, loginRefused, auth, access }: ProviderView): boolean {
  const isSubscription = auth.method === 'oauth' && (access?.kind ?? 'subscription') === 'subscription'
  return isSubscription && source === 'builtin' && connected && !suspended && !loginRefused
}
