/*
 * Runs one app registration at a time and keeps its progress as a state that can be read at any
 * moment. `begin` drops the attempt before it, stores the address of the page and leaves `finish`
 * running, whose promise `ended` hands out. `finish` passes the new credentials to `accept` and
 * calls `onChange` for what it reports. Each attempt has its own abort signal, and reports of an
 * aborted one are dropped.
 */
import { setTimeout as wait } from 'node:timers/promises'
import type { ImLogin } from '@marnu/maker-shared/im'
import { isIpcError } from '@marnu/maker-shared/ipcErrors'
import { errorText } from '../../foundation/errorCode'
import type { ImConnector, ImHost } from '../types'
import type { FeishuCredentials } from './api'
import { type Registration, requestAppRegistration } from './registration'

const TRIES = 4
const RETRY_MS = 2000

interface LoginOptions {
  readonly host: ImHost
  /** The connector's own life. */
  readonly signal: AbortSignal
  readonly accept: (credentials: FeishuCredentials, ownerId: string | undefined) => Promise<void>
  readonly onChange: () => void
}

/** The user gets a bot by agreeing in the browser or on the phone. */
export function createLogin({ host, signal, accept, onChange }: LoginOptions) {
  let state: ImLogin | undefined
  let current: AbortController | undefined
  let ended: Promise<void> = Promise.resolve()

  function failed(error: unknown): ImLogin {
    host.log.warn('no bot was made', { error: errorText(error) })
    return { state: 'failed', reason: isIpcError(error) ? error.message : host.t('im.failure.unreachable') }
  }

  async function finish({ end }: Registration, own: AbortSignal): Promise<void> {
    const report = (next: ImLogin | undefined) => {
      if (own.aborted) return
      state = next
      onChange()
    }
    try {
      const made = await end
      if (made.kind === 'expired') return report({ state: 'expired' })
      if (made.kind === 'refused') return report({ state: 'failed', reason: made.reason })
      // The page has done its work, so the waiting state goes before `accept` runs; a last failure
      // puts a failed state in its place.
      report(undefined)
      for (let attempt = 1; ; attempt++) {
        // The service tells the secret of the new bot only once.
        const failure = await accept(made.credentials, made.ownerId).then(
          () => undefined,
          (error: unknown) => ({ error }),
        )
        if (!failure) break
        if (attempt === TRIES) throw failure.error
        // Four tries have pauses of 2, 4 and 6 seconds between them. The pause listens to the
        // connector's signal and not to `own`: a login that is cancelled after the bot was made
        // still hands its credentials over.
        await wait(attempt * RETRY_MS, undefined, { signal })
      }
    } catch (error) {
      if (!own.aborted) report(failed(error))
    }
  }

  function cancel(): void {
    current?.abort()
    current = undefined
    state = undefined
  }

  const requests: NonNullable<ImConnector['login']> = {
    async begin() {
      cancel()
      current = new AbortController()
      const own = AbortSignal.any([signal, current.signal])
      try {
        const registration = await requestAppRegistration(host.network.fetch, own)
        state = { state: 'waiting', address: registration.address }
        ended = finish(registration, own)
      } catch (error) {
        if (!own.aborted) state = failed(error)
      }
    },
    // This login knows no codes.
    answer: async () => {},
    async cancel() {
      cancel()
    },
  }
  return { requests, state: () => state, ended: () => ended }
}
