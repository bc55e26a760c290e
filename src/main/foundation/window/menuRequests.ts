import { windowChannels } from '@marnu/maker-shared/channels'
import { errorCode, errorText } from '../errorCode'
import type { HostTexts } from '../hostTexts'
import { createLogger } from '../logger'
import type { Router } from '../router'

export interface MenuRequestOptions {
  readonly router: Router
  readonly texts: HostTexts
  /** Holds while no page has named a language. */
  readonly systemLocale: string
}

/** A page tells its language, and every native surface that listens to the host's texts follows. */
export function registerMenuRequests({ router, texts, systemLocale }: MenuRequestOptions): () => void {
  return router.handle(windowChannels.appMenu.setLocale, (_caller, locale) => {
    texts.setLocale(typeof locale === 'string' ? locale : systemLocale)
    return { ok: true as const }
  })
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
