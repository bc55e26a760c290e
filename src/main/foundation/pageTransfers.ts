/*
 * Runs file transfers for pages and lets them be cancelled by id. Each run registers an abort
 * controller under its id, hands the signal to the work and removes the entry when the work
 * settles. A cancel call, the end of the window or disposal all abort through that controller.
 */
import type { TransferProgress } from '@marnu/maker-shared/deviceLink/transfers'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import type { AppWindow } from '../../shell/types'
import { requireString } from './arguments'
import { steadyNow } from './clock'
import { assertTrustedAppRendererEvent, type Caller } from './router'

const PROGRESS_SAMPLE_MS = 250

export interface TransferWatch {
  readonly signal: AbortSignal
  readonly onProgress: (done: number, total: number) => void
}

/** Files that pages have ordered from elsewhere, each by an id of the page's own. */
export function createPageTransfers(tell: (progress: TransferProgress) => void) {
  const running = new Map<string, AbortController>()
  const cancelled = () => new Error('FILE_PEER_CANCELLED')
  return {
    /** It ends when its page says so, and with its window. */
    async run<T>(
      caller: Caller,
      id: unknown,
      phase: TransferProgress['phase'],
      work: (watch: TransferWatch, window: AppWindow) => Promise<T>,
    ): Promise<T> {
      assertTrustedAppRendererEvent(caller)
      const transferId = requireString(id, 'transferId', { maxLength: 100 })
      // Refused before anything is registered, so the transfer already running under this id keeps
      // its entry.
      if (running.has(transferId)) throwIpcError('ALREADY_EXISTS', 'there is such a transfer')
      const own = new AbortController()
      const end = () => own.abort(cancelled())
      running.set(transferId, own)
      const stops = [caller.window.on('closed', end), caller.window.on('crashed', end)]
      let toldAt = Number.NEGATIVE_INFINITY
      const onProgress = (received: number, total: number) => {
        // With news told at 1000 ms, a call at 1100 is dropped and one at 1250 passes. The first
        // call and the one that reaches the total always pass.
        if (received < total && steadyNow() - toldAt < PROGRESS_SAMPLE_MS) return
        toldAt = steadyNow()
        tell({ transferId, phase, received, total })
      }
      try {
        return await work({ signal: own.signal, onProgress }, caller.window)
      } catch (error) {
        // The signal decides, not the error: whatever the work throws after an abort is reported
        // as a cancellation.
        if (own.signal.aborted) throwIpcError('MUTATION_CANCELLED', 'the transfer was cancelled')
        throw error
      } finally {
        for (const stop of stops) stop()
        running.delete(transferId)
      }
    },
    cancel(caller: Caller, transferId: unknown): void {
      assertTrustedAppRendererEvent(caller)
      // An unknown or finished id does nothing. A cancelled one stays taken until its work has
      // settled.
      running.get(String(transferId))?.abort(cancelled())
    },
    dispose(): void {
      for (const own of running.values()) own.abort(cancelled())
    },
  }
}
