import { AuthApiError } from '../../accounts'

/** The service has decided. Whatever else goes wrong passes: a captive network answers 401 too, but without such a code. */
const FINAL = new Set([
  'REFRESH_TOKEN_REUSED',
  'REFRESH_TOKEN_EXPIRED',
  'REFRESH_TOKEN_INVALID',
  'SESSION_REVOKED',
  'ACCOUNT_UNAVAILABLE',
])
/** Another token of the same account may still be good: the app can have died before it could keep the newest. */
const CURABLE = new Set(['REFRESH_TOKEN_REUSED', 'REFRESH_TOKEN_EXPIRED', 'REFRESH_TOKEN_INVALID'])

export const isCurable = (error: unknown): boolean => error instanceof AuthApiError && CURABLE.has(error.code)

export type RefreshFailureAction =
  | { readonly kind: 'foreign-device' }
  | { readonly kind: 'transient-failure' }
  | { readonly kind: 'definitive-failure' }
  | { readonly kind: 'replacement-retry'; readonly refreshToken: string }

export function resolveRefreshFailureAction(
  error: unknown,
  /** A token of the account that has not been refused yet. */
  findReplacement: () => string | undefined,
): RefreshFailureAction {
  const code = error instanceof AuthApiError ? error.code : ''
  if (code === 'DEVICE_MISMATCH') return { kind: 'foreign-device' }
  if (!FINAL.has(code)) return { kind: 'transient-failure' }
  const refreshToken = isCurable(error) ? findReplacement() : undefined
  return refreshToken === undefined ? { kind: 'definitive-failure' } : { kind: 'replacement-retry', refreshToken }
}

export const isFinalRefusal = (error: unknown): boolean =>
  resolveRefreshFailureAction(error, () => undefined).kind !== 'transient-failure'

const SHORTEST_WAIT_MS = 60_000

/** When a refresh that failed for a passing reason may be tried again. It counts only for the sign-in it belongs to. */
export class AuthRefreshBackoff {
  readonly #now: () => number
  #epoch = -1
  #retryAt = 0

  constructor(now: () => number) {
    this.#now = now
  }

  remaining(epoch: number): number {
    return epoch === this.#epoch ? Math.max(0, this.#retryAt - this.#now()) : 0
  }

  defer(epoch: number, serverDeadline: number | undefined): number {
    this.#epoch = epoch
    const asked = Number.isFinite(serverDeadline) ? Number(serverDeadline) : 0
    this.#retryAt = Math.max(this.#now() + SHORTEST_WAIT_MS, asked)
    return this.remaining(epoch)
  }

  clear(): void {
    this.#epoch = -1
    this.#retryAt = 0
  }
}
