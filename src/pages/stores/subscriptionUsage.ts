/*
 * Keeps the last known usage for each provider id and gives it to views through a hook. A view
 * that names a provider makes the store ask the host once; answers and pushed changes are written
 * the same way, into one record that is replaced as a whole. When the owner changes, the record
 * and the memory of what was asked are emptied together, so that the next need asks again.
 */
import type { HostBridge } from '@marnu/maker-shared/channels'
import type { SubscriptionUsage } from '@marnu/maker-shared/subscriptionUsage'
import { useEffect } from 'react'
import { hostBridge } from '../host'
import { createPageLogger } from '../log'
import { Store } from '../ui/Store'
import { useStore } from '../ui/useStore'
import { onOwnerChange } from './appSession'

type UsageRequests = HostBridge['maker']['usage']

const log = createPageLogger('renderer/subscription-usage')

/** How much of the subscriptions is used, by the provider that they open. */
export class SubscriptionUsageStore extends Store<Readonly<Record<string, SubscriptionUsage | null>>> {
  /**
   * A function, so that the bridge is read at each use and not while the module loads.
   */
  readonly #usage: () => UsageRequests
  readonly #asked = new Set<string>()
  #isListening = false

  constructor(usage: () => UsageRequests) {
    super({})
    this.#usage = usage
  }

  /** Learns what is known of it, once, and every change from then on. */
  readonly need = (providerId: string): void => {
    // One listener serves every provider, and `forget` leaves it in place. It is there before the
    // first request goes out, so a change pushed during that request is taken.
    if (!this.#isListening)
      this.#usage().onSubscriptionChanged((changed) => this.#take(changed.providerId, changed.usage))
    this.#isListening = true
    if (this.#asked.has(providerId)) return
    // Noted before the answer comes, so a second view of the same provider sends no second
    // request.
    this.#asked.add(providerId)
    void this.#ask(providerId, 'getSubscription')
  }

  readonly forget = (): void => {
    this.#asked.clear()
    this.replace({})
  }

  /** Has the service asked how it stands now. */
  readonly refresh = (providerId: string): Promise<void> => this.#ask(providerId, 'refreshSubscription')

  async #ask(providerId: string, request: 'getSubscription' | 'refreshSubscription'): Promise<void> {
    const before = this.getSnapshot()[providerId]
    try {
      const usage = await this.#usage()[request](providerId)
      // What was pushed meanwhile is newer.
      if (this.getSnapshot()[providerId] === before) this.#take(providerId, usage)
    } catch (failure) {
      // The value known before stays, and the promise still resolves: who awaits `refresh` does
      // not learn of the failure.
      log.warn('what is left of a subscription is not known', failure)
    }
  }

  #take(providerId: string, usage: SubscriptionUsage | null): void {
    this.replace({ ...this.getSnapshot(), [providerId]: usage })
  }
}

export const subscriptionUsage = new SubscriptionUsageStore(() => hostBridge.maker.usage)

onOwnerChange(subscriptionUsage.forget)

export function useSubscriptionUsage(providerId: string | undefined): SubscriptionUsage | null {
  useEffect(() => {
    if (providerId) subscriptionUsage.need(providerId)
  }, [providerId])
  return useStore(subscriptionUsage, (known) => (providerId && known[providerId]) || null)
}
