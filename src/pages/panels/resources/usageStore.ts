/*
 * Keeps the latest resource sample and asks the host for samples from the first viewer's arrival
 * until the last one leaves.
 */
import type { ProcessUsage } from '@marnu/maker-shared/channels'
import { hostBridge } from '../../host'
import { createPageLogger } from '../../log'
import { Store } from '../../ui/Store'

/** The last sample; null before the first. The host samples only while somebody looks. */
class UsageStore extends Store<readonly ProcessUsage[] | null> {
  #viewers = 0

  constructor() {
    super(null)
    hostBridge.processMonitor.onSample((sample) => this.replace(sample))
  }

  /**
   * An arrow property keeps its "this" when handed bare to an effect. Each cleanup must run once,
   * or the count goes wrong.
   */
  readonly watch = (): (() => void) => {
    if (this.#viewers++ === 0) this.#tell(hostBridge.processMonitor.subscribe)
    return () => {
      if (--this.#viewers === 0) this.#tell(hostBridge.processMonitor.unsubscribe)
    }
  }

  #tell(request: () => Promise<void>): void {
    request().catch((failure: unknown) => createPageLogger('renderer/resource-usage').error('no samples:', failure))
  }
}

export const usage = new UsageStore()
