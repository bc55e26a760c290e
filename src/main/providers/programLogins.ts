import type { ProviderLoginResult } from '@marnu/maker-shared/channels/providers'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { errorText } from '../foundation/errorCode'
import type { Logger } from '../foundation/types'
import type { LoginProgram } from './types'

export interface ProgramLoginOptions {
  readonly program: (providerId: string) => LoginProgram | null
  /** The browser should show this address now. */
  readonly onPage: (providerId: string, address: string) => void
  readonly onChanged: (providerId: string) => void
  readonly log: Logger
}

export interface ProgramLogins {
  /** Answers once the user has signed in or given up. A new attempt ends the one before. */
  signIn(providerId: string): Promise<ProviderLoginResult>
  cancel(providerId: string): void
  signOut(providerId: string): Promise<void>
  dispose(): void
}

/** Signs the user in and out with the agents' own programs, one attempt for each provider. */
export function createProgramLogins({ program, onPage, onChanged, log }: ProgramLoginOptions): ProgramLogins {
  const attempts = new Map<string, AbortController>()
  const cancel = (providerId: string) => attempts.get(providerId)?.abort()
  const programOf = (providerId: string) =>
    program(providerId) ?? throwIpcError('INVALID_PARAMS', `nobody signs in to provider '${providerId}'`)

  return {
    async signIn(providerId) {
      const { signIn } = programOf(providerId)
      cancel(providerId)
      const attempt = new AbortController()
      attempts.set(providerId, attempt)
      try {
        await signIn({ signal: attempt.signal, onPage: (address) => onPage(providerId, address) })
        onChanged(providerId)
        return { ok: true }
      } catch (error) {
        if (attempt.signal.aborted) return { ok: false, reason: 'cancelled' }
        log.warn('signing in failed', { providerId, error: errorText(error) })
        return { ok: false, reason: 'failed', detail: errorText(error) }
      } finally {
        if (attempts.get(providerId) === attempt) attempts.delete(providerId)
      }
    },
    cancel,
    async signOut(providerId) {
      await programOf(providerId).signOut()
      onChanged(providerId)
    },
    dispose() {
      for (const attempt of attempts.values()) attempt.abort()
    },
  }
}
