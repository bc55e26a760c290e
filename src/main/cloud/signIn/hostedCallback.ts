/*
 * Repeats a poll until it yields a code or an error, the time is up, the signal aborts or too many
 * polls fail in a row. Each of these ends is returned as a value, not thrown.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import { AuthApiError } from '../../accounts'
import type { PollAnswer } from '../accountService/answers'
import type { BrowserAnswer } from './loopbackCallback'

const DEFAULT_MAX_CONSECUTIVE_POLL_FAILURES = 5

export interface HostedPolling {
  readonly poll: () => Promise<PollAnswer>
  readonly sleep?: (delayMs: number) => Promise<void>
  readonly now?: () => number
  readonly signal: AbortSignal
  readonly timeoutMs: number
  readonly maxConsecutiveFailures?: number
}

/** Asks the service for the browser's answer until there is one. For computers whose browser can't reach the app. */
export async function runHostedCallbackPolling(options: HostedPolling): Promise<BrowserAnswer> {
  const { poll, signal, timeoutMs, now = Date.now } = options
  // An abort makes the sleep reject; that is swallowed so the next round reports the cancel.
  const pause = options.sleep ?? ((delayMs: number) => sleep(delayMs, undefined, { signal }).catch(() => undefined))
  const limit = options.maxConsecutiveFailures ?? DEFAULT_MAX_CONSECUTIVE_POLL_FAILURES
  const started = now()
  for (let failures = 0; ; ) {
    if (signal.aborted) return { error: 'USER_CANCELLED' }
    if (now() - started >= timeoutMs) return { error: 'REQUEST_TIMEOUT' }
    try {
      const answer = await poll()
      // Only failures in a row count: with the limit of 5, four failures and one answer start
      // again at 0.
      failures = 0
      if (answer.status === 'done') return { code: answer.code }
      if (answer.status === 'error') return { error: answer.error }
    } catch (error) {
      if (signal.aborted) return { error: 'USER_CANCELLED' }
      failures++
      if (failures >= limit) return { error: error instanceof AuthApiError ? error.code : 'NETWORK_ERROR' }
    }
    // Also reached after a failed poll. At 59,999 ms the pause is 1500 ms, from 60,000 ms on it is
    // 5000.
    await pause(hostedCallbackPollDelayMs(now() - started))
  }
}

/** Most people are done within a minute. */
const hostedCallbackPollDelayMs = (elapsedMs: number) => (elapsedMs < 60_000 ? 1500 : 5000)
