import type { LoginMode, LoginPage, ProviderLoginResult } from '@marnu/maker-shared/channels/providers'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { errorText } from '../foundation/errorCode'
import type { Logger } from '../foundation/types'
import type { LoginProgram } from './types'

export interface ProgramLoginOptions {
  readonly program: (providerId: string) => LoginProgram | null
  /** The browser should show this page now. */
  readonly onPage: (providerId: string, page: LoginPage) => void
  readonly onSignedIn: (providerId: string) => Promise<void>
  readonly onSignedOut: (providerId: string) => Promise<void>
  readonly log: Logger
}

export interface ProgramLogins {
  /** Answers once the user has signed in or given up. Whoever asks for the same meanwhile waits for the same login. */
  signIn(providerId: string, who: unknown, mode: LoginMode): Promise<ProviderLoginResult>
  /** Whoever waits last ends it. */
  leave(providerId: string, who: unknown): void
  signOut(providerId: string): Promise<void>
  /** Nobody waits for any of them any more. */
  cancelAll(): void
}

interface Attempt {
  readonly mode: LoginMode
  readonly abort: AbortController
  readonly result: Promise<ProviderLoginResult>
  /** Who waits for it, and how they stop waiting. */
  readonly waiting: Map<unknown, () => void>
  page?: LoginPage
}

const CANCELLED: ProviderLoginResult = { ok: false, reason: 'cancelled' }

/** Signs the user in and out with the agents' own programs, one attempt for each provider. */
export function createProgramLogins(options: ProgramLoginOptions): ProgramLogins {
  const { program, onPage, onSignedIn, onSignedOut, log } = options
  const attempts = new Map<string, Attempt>()
  const programOf = (providerId: string) =>
    program(providerId) ?? throwIpcError('INVALID_PARAMS', `nobody signs in to provider '${providerId}'`)

  function begin(providerId: string, mode: LoginMode): Attempt {
    const { signIn, signInWithCode } = programOf(providerId)
    const start = mode === 'browser' ? signIn : signInWithCode
    if (!start) return throwIpcError('INVALID_PARAMS', 'This login mode is only supported by codex')
    const before = attempts.get(providerId)
    before?.abort.abort()
    const abort = new AbortController()
    const { signal } = abort
    async function run(): Promise<ProviderLoginResult> {
      // Both would wait for the browser at the same address.
      await before?.result
      try {
        signal.throwIfAborted()
        await start?.({
          signal,
          onPage(page) {
            attempt.page = page
            if (!signal.aborted) onPage(providerId, page)
          },
        })
        await onSignedIn(providerId)
        return { ok: true }
      } catch (error) {
        if (signal.aborted) return CANCELLED
        log.warn('signing in failed', { providerId, error: errorText(error) })
        return { ok: false, reason: 'failed', detail: errorText(error) }
      } finally {
        if (attempts.get(providerId) === attempt) attempts.delete(providerId)
      }
    }
    const attempt: Attempt = { mode, abort, waiting: new Map(), result: Promise.resolve().then(run) }
    attempts.set(providerId, attempt)
    return attempt
  }

  return {
    signIn(providerId, who, mode) {
      const running = attempts.get(providerId)
      const isShared = running?.mode === mode && !running.abort.signal.aborted
      const attempt = isShared ? running : begin(providerId, mode)
      if (isShared && attempt.page) onPage(providerId, attempt.page)
      const left = new Promise<ProviderLoginResult>((resolve) => attempt.waiting.set(who, () => resolve(CANCELLED)))
      return Promise.race([attempt.result, left])
    },
    leave(providerId, who) {
      const attempt = attempts.get(providerId)
      attempt?.waiting.get(who)?.()
      if (attempt?.waiting.delete(who) && !attempt.waiting.size) attempt.abort.abort()
    },
    async signOut(providerId) {
      const program = programOf(providerId)
      const attempt = attempts.get(providerId)
      attempt?.abort.abort()
      // What it has just stored goes as well.
      await attempt?.result
      await program.signOut()
      await onSignedOut(providerId)
    },
    cancelAll() {
      for (const { abort } of attempts.values()) abort.abort()
    },
  }
}
