import type { SubscriptionUsage } from '../subscriptionUsage'
import type { Currency } from '../turnUsage'
import { request } from './define'

/** What the key of a provider may be used for until its limits begin anew. */
export interface KeyQuota {
  readonly providerId: string
  readonly usage: SubscriptionUsage
  /** Where the limit is one of money. */
  readonly budget?: {
    readonly spent: number
    readonly limit: number
    readonly currency: Currency
    /** By the calendar of the service, where it tells that. */
    readonly spentToday?: number
  }
}

/** How much of the limits of a key is used. What agents' own logins have left is told by `maker.usage`. */
export const accountUsageChannels = {
  accountUsage: {
    /** Asks each provider that tells it, unless it has told a moment ago. */
    readKeyQuotas: request<() => readonly KeyQuota[]>('account-usage:read-key-quotas'),
  },
}
