import type { DevInstanceRecord } from './devInstance'

/** How far the start-up has come. It becomes ready or failed exactly once; later marks are ignored. */
export interface DesktopStartupStatus {
  /** The main window is shown. */
  markDesktopDevWindowReady(rendererPid: number | null): void
  recordDesktopDevLocalDbStartupResult(result: {
    readonly ready: boolean
    readonly error?: { readonly code: string; readonly message: string }
  }): void
  markDesktopDevStartupFailed(code: string, message: string): void
}

/** The start-up is ready with the window and the owner's database. */
export function createDesktopStartupStatus(record?: DevInstanceRecord): DesktopStartupStatus {
  let isSettled = false
  let rendererPid: number | undefined
  let windowReady = false
  let databaseReady = false

  function settleWhenReady(): void {
    if (isSettled || !windowReady || !databaseReady) return
    isSettled = true
    record?.publish({ state: 'ready' }, rendererPid)
  }

  function fail(code: string, message: string): void {
    if (isSettled) return
    isSettled = true
    record?.publish({ state: 'failed', code, message }, rendererPid)
  }

  return {
    markDesktopDevWindowReady(pid) {
      if (isSettled) return
      if (pid !== null && Number.isSafeInteger(pid) && pid > 0) rendererPid = pid
      windowReady = true
      record?.publish({ state: 'window-ready' }, rendererPid)
      settleWhenReady()
    },
    recordDesktopDevLocalDbStartupResult({ ready, error }) {
      if (!ready) return fail(error?.code ?? 'LOCAL_DB_FAILED', error?.message ?? 'the local database did not start')
      databaseReady = true
      settleWhenReady()
    },
    markDesktopDevStartupFailed: fail,
  }
}
