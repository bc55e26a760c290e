/*
 * Puts a time limit on a promise without cancelling the work behind it. The work races a timer; if
 * the timer wins, onTimeout supplies the result or throws, and the outcome of the work goes to the
 * late callbacks only.
 */
import { AuthApiError } from '../../accounts'
import { errorText } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'

export const LOGIN_PREPARING_GATE_TIMEOUT_MS = 10_000

interface StartupTimeout<T> {
  readonly timeoutMs: number
  readonly onTimeout: () => T
  readonly onLateResult?: (value: T) => void
  readonly onLateError?: (error: unknown) => void
}

/** Waits so long and no longer. What comes later is only told. */
export async function awaitWithStartupTimeout<T>(work: Promise<T>, options: StartupTimeout<T>): Promise<T> {
  const { timeoutMs, onTimeout, onLateResult, onLateError } = options
  // Zero or less means no limit, and then none of the callbacks is ever called.
  if (timeoutMs <= 0) return work
  let isLate = false
  let timer: NodeJS.Timeout | undefined
  const limit = new Promise<T>((resolve, reject) => {
    timer = setTimeout(() => {
      isLate = true
      // A throw inside a timer callback would reach no caller; caught here, it rejects the race
      // instead.
      try {
        resolve(onTimeout())
      } catch (error) {
        reject(error)
      }
    }, timeoutMs)
  })
  // The error handler is needed even without onLateError: without it this second promise would
  // reject with nobody listening.
  work.then(
    (value) => isLate && onLateResult?.(value),
    (error) => isLate && onLateError?.(error),
  )
  try {
    return await Promise.race([work, limit])
  } finally {
    // Otherwise the timer would still fire after work that came in time, and onTimeout would log a
    // warning for nothing.
    clearTimeout(timer)
  }
}

/** The sign-in page shows that it prepares itself until the providers are there, and it must not do so for ever. */
export function awaitLoginProvidersWithPreparingGate<T>(
  providers: Promise<T>,
  log: Logger,
  timeoutMs = LOGIN_PREPARING_GATE_TIMEOUT_MS,
): Promise<T> {
  return awaitWithStartupTimeout(providers, {
    timeoutMs,
    onTimeout: () => {
      log.warn(`login providers still pending after ${timeoutMs}ms — unlocking the preparing UI`)
      throw new AuthApiError('AUTH_SERVICE_UNAVAILABLE', 0, 'Authentication server did not respond in time')
    },
    onLateResult: () => log.info('login providers settled after preparing gate timeout'),
    onLateError: (error) =>
      log.warn('login providers request failed after preparing gate timeout', { error: errorText(error) }),
  })
}
