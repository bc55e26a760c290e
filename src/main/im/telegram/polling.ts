import { restAfterFailure, restUntilWake } from '../socket'
import type { ImHost } from '../types'
import { type TelegramApi, TelegramApiError, type TelegramUpdate } from './api'
import { mayGoOn } from './messages'

/** A line that died unnoticed is given up soon after, so that the bot is back within a quarter of a minute. */
const POLL_S = 8
const GIVE_UP_MS = 13_000
/** Parts of an album, and of a long text, come one by one. */
const PART_MS = 900
/** Nobody keeps the others waiting for longer. */
const MAX_PAUSES = 5

export interface PollingOptions {
  readonly api: TelegramApi
  readonly signal: AbortSignal
  readonly offset: number
  /** Resolves when all of them would survive a crash. The next question begins at `next`. */
  readonly keep: (updates: readonly TelegramUpdate[], next: number) => Promise<void>
  readonly onState: (state: 'polling' | 'offline' | 'used-elsewhere' | 'refused' | 'token', error?: unknown) => void
  readonly host: Pick<ImHost, 'onWake'>
}

/** Asks Telegram for news until it is aborted. An update counts as received once the next question names a later one. */
export async function pollUpdates(options: PollingOptions): Promise<void> {
  const { api, signal, keep, onState, host } = options
  let { offset } = options
  let failures = 0
  let conflicts = 0
  const ask = (timeout: number) => {
    const params = { offset, timeout, limit: 100, allowed_updates: ['message', 'callback_query'] }
    return api.call<readonly TelegramUpdate[]>(
      'getUpdates',
      params,
      AbortSignal.any([signal, AbortSignal.timeout(timeout * 1000 + GIVE_UP_MS - POLL_S * 1000)]),
    )
  }
  while (!signal.aborted) {
    try {
      const waits = failures === 0
      let updates = await ask(waits ? POLL_S : 0)
      onState('polling')
      failures = 0
      // One that doesn't wait is in nobody's way for long, and tells nothing of another program.
      if (waits) conflicts = 0
      for (let pauses = 0, seen = 0; pauses < MAX_PAUSES; pauses++) {
        if (!updates.slice(seen).some(({ message }) => message && mayGoOn(message))) break
        seen = updates.length
        await restUntilWake(host, signal, PART_MS)
        // Until they are confirmed they all come again.
        updates = await ask(0)
      }
      if (signal.aborted) return
      const next = Math.max(offset, ...updates.map(({ update_id }) => update_id + 1))
      if (next === offset) continue
      await keep(updates, next)
      offset = next
    } catch (error) {
      if (signal.aborted) return
      failures++
      const code = error instanceof TelegramApiError ? error.errorCode : 0
      if (code === 401 || code === 404) return onState('token', error)
      // The own connection that was just cut can answer so once.
      if (code === 409) conflicts++
      const isConflict = conflicts > 1
      onState(isConflict ? 'used-elsewhere' : code ? 'refused' : 'offline', error)
      const atLeastMs = error instanceof TelegramApiError ? (error.retryAfter ?? 0) * 1000 : 0
      await restAfterFailure(host, signal, { failures: failures - 1, isRefused: code !== 0, atLeastMs })
      if (isConflict) await untilFree()
    }
  }

  /** Another program answers with this bot. Once nobody fetches its messages for a minute, it is ours again. */
  async function untilFree(): Promise<void> {
    for (let waiting = 0; !signal.aborted && waiting < 2; ) {
      await restUntilWake(host, signal, 30_000)
      const { pending_update_count = 0 } = await api
        .call<{ readonly pending_update_count?: number }>('getWebhookInfo', {}, signal)
        .catch(() => ({ pending_update_count: 0 }))
      waiting = pending_update_count > 0 ? waiting + 1 : 0
    }
    conflicts = 0
  }
}
