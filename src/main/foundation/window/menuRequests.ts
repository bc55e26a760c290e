import { windowChannels } from '@marnu/maker-shared/channels'
import { errorCode, errorText, isTransientNetworkError } from '../errorCode'
import type { HostTexts } from '../hostTexts'
import { createLogger } from '../logger'
import type { Router } from '../router'

export interface MenuRequestOptions {
  readonly router: Router
  readonly texts: HostTexts
  /** Holds while no page has named a language. */
  readonly systemLocale: string
  readonly quit: () => void
}

export function registerMenuRequests({ router, texts, systemLocale, quit }: MenuRequestOptions): () => void {
  return router.serve(windowChannels.appMenu, {
    // A page tells its language, and every native surface that listens to the host's texts follows.
    async setLocale(_caller, locale) {
      await texts.setLocale(typeof locale === 'string' ? locale : systemLocale)
      return { ok: true }
    },
    quit,
  })
}

const NETWORK_TIP_PAUSE_MS = 60_000

/** Tells the windows of failures that may be gone at the next try, however many there are, once in a while. */
export function createNetworkFailureTip(router: Router, now: () => number = Date.now): (error: unknown) => void {
  let toldAt = Number.NEGATIVE_INFINITY
  return (error) => {
    if (!isTransientNetworkError(error) || now() - toldAt < NETWORK_TIP_PAUSE_MS) return
    toldAt = now()
    broadcastTransientNetworkErrorTip(router, error)
  }
}

/** Lets every window show that the connection failed for a moment. */
export function broadcastTransientNetworkErrorTip(router: Router, error: unknown): void {
  try {
    const { address, port } = (error ?? {}) as { address?: unknown; port?: unknown }
    router.push(windowChannels.onTransientNetworkError, {
      code: errorCode(error) ?? 'UNKNOWN',
      ...(typeof address === 'string' ? { address } : {}),
      ...(typeof port === 'number' ? { port } : {}),
    })
  } catch (fault) {
    createLogger('app-menu').warn('failed to broadcast transient-network-error tip', { error: errorText(fault) })
  }
}
