import { errorText } from '../errorCode'
import type { DevInstanceRecord } from './devInstance'

interface AccountState {
  readonly isAuthenticated: boolean
  readonly user: unknown
}

/** How far the start-up has come. It becomes ready or failed exactly once; later marks are ignored. */
export interface DesktopStartupStatus {
  /** The main window is shown. */
  markDesktopDevWindowReady(rendererPid: number | null): void
  /** Called after the account service has answered; a cold start may still be on its way. */
  recordDesktopDevAuthStartupResult(
    state: AccountState,
    pendingColdStart: Promise<unknown> | undefined,
    readState: () => AccountState,
  ): Promise<void>
  recordDesktopDevLocalDbStartupResult(result: {
    readonly ready: boolean
    readonly error?: { readonly code: string; readonly message: string }
  }): void
  markDesktopDevStartupFailed(code: string, message: string, details?: { readonly phase?: string }): void
  /** Told once: true for ready, false for failed. Who comes late is told at once. */
  observeDesktopStartupResult(listener: (ready: boolean) => void): void
}

/** The start-up is ready with the window and either the owner's database or nobody signed in, who needs none. */
export function createDesktopStartupStatus(record?: DevInstanceRecord): DesktopStartupStatus {
  const observers: ((ready: boolean) => void)[] = []
  let result: boolean | undefined
  let rendererPid: number | undefined
  let windowReady = false
  let accountReady = false
  let databaseReady = false

  function settle(ready: boolean): void {
    result = ready
    for (const observer of observers.splice(0)) observer(ready)
  }

  function settleWhenReady(): void {
    if (result !== undefined || !windowReady || !(accountReady || databaseReady)) return
    record?.publish({ state: 'ready' }, rendererPid)
    settle(true)
  }

  function fail(code: string, message: string, { phase }: { readonly phase?: string } = {}): void {
    if (result !== undefined) return
    record?.publish({ state: 'failed', code, message, ...(phase ? { phase } : {}) }, rendererPid)
    settle(false)
  }

  return {
    markDesktopDevWindowReady(pid) {
      if (result !== undefined) return
      if (pid !== null && Number.isSafeInteger(pid) && pid > 0) rendererPid = pid
      windowReady = true
      record?.publish({ state: 'window-ready' }, rendererPid)
      settleWhenReady()
    },
    async recordDesktopDevAuthStartupResult(state, pendingColdStart, readState) {
      const isSignedIn = ({ isAuthenticated, user }: AccountState) => isAuthenticated && !!user
      if (isSignedIn(state)) return
      try {
        await pendingColdStart
      } catch (error) {
        return fail('AUTH_INIT_FAILED', errorText(error), { phase: 'auth:initialize:late' })
      }
      if (pendingColdStart && isSignedIn(readState())) return
      accountReady = true
      settleWhenReady()
    },
    recordDesktopDevLocalDbStartupResult({ ready, error }) {
      if (!ready) return fail(error?.code ?? 'LOCAL_DB_FAILED', error?.message ?? 'the local database did not start')
      databaseReady = true
      settleWhenReady()
    },
    markDesktopDevStartupFailed: fail,
    observeDesktopStartupResult(listener) {
      if (result === undefined) observers.push(listener)
      else listener(result)
    },
  }
}
