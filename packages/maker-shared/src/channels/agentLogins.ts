import type { SubscriptionUsage } from '../subscriptionUsage'
import { push, request } from './define'

/** What the agents' own logins have left of their subscriptions. */
export const agentLoginChannels = {
  maker: {
    usage: {
      /** What was told last; null when nobody has said anything of this provider's subscription. */
      getSubscription: request<(providerId: string) => SubscriptionUsage | null>('maker:usage:subscription'),
      /** Asks the agent's program, unless it has told a moment ago. */
      refreshSubscription: request<(providerId: string) => SubscriptionUsage | null>(
        'maker:usage:refresh-subscription',
      ),
      onSubscriptionChanged: push<{ readonly providerId: string; readonly usage: SubscriptionUsage | null }>(
        'maker:usage:subscription-changed',
      ),
    },
  },
}
