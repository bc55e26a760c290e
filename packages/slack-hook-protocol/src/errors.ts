/*
 * Two error classes that callers can tell apart by their fixed names.
 */
import type { RelayProvider } from './values'

export class HookNotConnectedError extends Error {
  override readonly name = 'HookNotConnectedError'
  readonly provider: RelayProvider | null
  constructor(provider: RelayProvider | null = null) {
    // Null gives "hook connection is not connected"; "slack" gives "slack hook connection is not
    // connected".
    const who = provider === null ? 'hook' : provider === 'slack' ? 'slack hook' : `${provider} provider`
    super(`${who} connection is not connected`)
    this.provider = provider
  }
}

/** The relay did not answer in time. */
export class HookPrefsTimeoutError extends Error {
  override readonly name = 'HookPrefsTimeoutError'
}
