/*
 * Sends the app's log in three situations: on request, at a fatal shutdown and some time after the
 * start. All three go through one upload function, which asks the gate, collects records around
 * the given moments, builds the metadata and posts the batches. The crash paths write markers to
 * disk before they send, so that an attempt cut short can be taken up by a later start, and the
 * outcome decides whether a marker is deleted or given back. A manual upload touches no markers
 * and reports anything but success as an error.
 */
import type { UploadedLogs } from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import type { Clock } from '../../foundation/clock'
import type { PreviousRunReport } from '../../foundation/diagnostics'
import type { Logger } from '../../foundation/types'
import type { LogUploadTarget } from '../reportTargets'
import { type CrashMarker, PendingMarkerStore } from './crashMarkers'
import { evaluateGate, type GateDecision, type PrivacySettingsFile, type UploadReason } from './gate'
import { BACKFILL_DELAY_MS, BEFORE_MANUAL_MS, BEFORE_MS } from './limits'
import { collectRecords } from './records'
import { sendLogs } from './sendLogs'
import { buildMeta, type ReporterFacts } from './uploadMetadata'

export interface LogUploadOptions {
  readonly target: LogUploadTarget | null
  readonly settings: PrivacySettingsFile
  readonly fetch: typeof globalThis.fetch
  readonly logsDir: string
  readonly markersDir: string
  readonly appVersion: string
  readonly readFacts: () => Promise<ReporterFacts>
  readonly getPreviousRunReports: () => readonly PreviousRunReport[]
  readonly clock: Clock
  readonly log: Logger
}

export type UploadOutcome =
  | { readonly kind: 'skipped-not-configured' | 'skipped-no-consent' | 'skipped-consent-unknown' }
  | { readonly kind: 'skipped-crash-auto-off' | 'empty' }
  | { readonly kind: 'failed'; readonly status: number }
  | ({ readonly kind: 'uploaded' } & UploadedLogs)

interface UploadRequest {
  readonly reason: UploadReason
  readonly anchors: readonly number[]
  readonly crash?: CrashMarker | undefined
}

/** Sends the app's own log to its makers: when the user asks for it, or after a crash if the user has allowed that. */
export function createLogUpload(options: LogUploadOptions) {
  const { target, settings, clock, log } = options
  const markers = new PendingMarkerStore(options.markersDir, options.appVersion)
  const gate = (reason: UploadReason) => evaluateGate(target, settings, reason)
  let uploading: Promise<UploadOutcome> | undefined
  let cancelBackfill = () => {}

  async function upload({ reason, anchors, crash }: UploadRequest): Promise<UploadOutcome> {
    const decision = gate(reason)
    // The gate has already refused a missing target; testing it here again lets the type checker
    // treat it as present below.
    if (!target || decision.kind !== 'allowed') return skipped(decision)
    // A crash at 12:00 brings records from 11:00 to 12:01, a manual request at 12:00 those since
    // 12:00 the day before.
    const beforeMs = reason === 'manual' ? BEFORE_MANUAL_MS : BEFORE_MS
    const records = await collectRecords(options.logsDir, { anchors, beforeMs })
    if (!records.length) return { kind: 'empty' }
    const metadata = buildMeta(await options.readFacts(), reason, crash)
    // The user may have thought better of it meanwhile.
    const last = gate(reason)
    if (last.kind !== 'allowed') return skipped(last)
    const result = await sendLogs(options.fetch, target, metadata, records)
    // Earlier batches may have got through by then. A retry collects afresh and sends under a new
    // upload code.
    if (!result.ok) return { kind: 'failed', status: result.status }
    return { kind: 'uploaded', uploadCode: metadata.uploadCode, records: result.records }
  }

  /** What was told, or may never be, waits no longer. */
  function settle(claimed: readonly CrashMarker[], { kind }: UploadOutcome): void {
    // Only these two outcomes can turn out differently later, so the files stay and their tokens
    // can be claimed again. An empty log counts as settled, just like a refusal.
    if (kind === 'failed' || kind === 'skipped-consent-unknown') markers.giveBack(claimed)
    else markers.remove(claimed)
  }

  /** Nobody waits for it, and it has as long as the app still lives. */
  async function sendAtOnce(crash: CrashMarker | undefined): Promise<void> {
    // Without a marker, because the disk didn't take it, the upload is still tried around the
    // present moment, and there is nothing to settle afterwards.
    const crashAtMs = crash?.crashAtMs ?? clock.now()
    const outcome = await upload({ reason: 'crash-immediate', anchors: [crashAtMs], crash })
    if (crash) settle([crash], outcome)
  }

  /** The app ends because of a fault. What can't be told now is told after the next start. */
  function handleFatalShutdown(reason: string): void {
    try {
      if (!target) return
      const decision = gate('crash-immediate')
      // A firm denial also drops the markers of earlier crashes; an unknown answer must not get
      // here.
      if (decision.kind === 'denied') {
        markers.clearAll()
        return
      }
      // Written synchronously and before any sending, since the process may end at any await that
      // follows.
      const marker = markers.write('crash', clock.now())
      // Unreadable settings allow no sending, but the marker stays so that a later start can ask
      // the gate again.
      if (decision.kind === 'unknown') return
      log.warn(`fatal shutdown (${reason}) — attempting immediate log upload (best effort)`)
      sendAtOnce(marker).catch(() => {}) // the marker waits for the next start
    } catch (error) {
      log.warn('fatal-shutdown log upload hook failed (non-fatal)', { error })
    }
  }

  /** Crashes that left the app no time to say anything. Whatever ended with an error has left its marker. */
  function noteEarlierCrashes(): void {
    try {
      for (const { kind, marker } of options.getPreviousRunReports()) {
        if (kind !== 'vanished' && kind !== 'lost-in-shutdown') continue
        // A heartbeat of 0 must fall back too, hence no `??`: a marker dated 1970 would be past
        // its 14 days and be deleted instead of claimed.
        const crashAtMs = marker.heartbeatAt || clock.now()
        const token = markers.write('native-crash', crashAtMs)?.token ?? '(write failed)'
        const crashAt = new Date(crashAtMs).toISOString()
        log.warn(`postmortem kind=${kind} → pending log-upload marker token=${token} crashAt=${crashAt}`)
      }
    } catch (error) {
      log.warn('postmortem marker backfill failed (non-fatal)', { error })
    }
  }

  async function backfill(): Promise<void> {
    // Has to run before the claim, so that crashes found only now are sent in the same pass.
    noteEarlierCrashes()
    const claimed = markers.claimAll(clock.now())
    // The claim is sorted with the latest crash first, so the metadata names that one, while the
    // anchors below cover the logs of all.
    const [crash] = claimed
    if (!crash) return
    log.info(`startup log-upload backfill: ${claimed.length} pending crash marker(s)`)
    try {
      const anchors = claimed.map(({ crashAtMs }) => crashAtMs)
      const outcome = await upload({ reason: 'crash-backfill', anchors, crash })
      settle(claimed, outcome)
      log.info(`startup log-upload backfill outcome=${outcome.kind}`)
    } catch (error) {
      // An exception, say from reading the logs, counts like a failed upload: nothing is deleted.
      markers.giveBack(claimed)
      log.warn('startup log-upload backfill failed (non-fatal)', { error })
    }
  }

  return {
    handleFatalShutdown,
    /** Once the window stands. */
    scheduleStartupBackfill(): void {
      // A second call replaces the waiting timer, so two backfills don't get scheduled side by
      // side.
      cancelBackfill()
      cancelBackfill = clock.setTimer(() => void backfill(), BACKFILL_DELAY_MS)
    },
    /** Whoever asks while it runs gets the same answer. */
    async uploadNow(): Promise<UploadedLogs> {
      // Later callers share the first one's promise and its anchor. It is cleared on failure as
      // well, or each later request would get the old error again.
      uploading ??= upload({ reason: 'manual', anchors: [clock.now()] }).finally(() => {
        uploading = undefined
      })
      const outcome = await uploading
      if (outcome.kind !== 'uploaded') return throwForOutcome(outcome)
      const { uploadCode, records } = outcome
      return { uploadCode, records }
    },
    /** The consent is taken back: what happened under it is told no more. */
    forgetCrashes: () => markers.clearAll(),
    dispose: () => cancelBackfill(),
  }
}

function skipped(decision: GateDecision): UploadOutcome {
  if (decision.kind !== 'denied') return { kind: 'skipped-consent-unknown' }
  // The reasons of the gate complete the outcome names: 'no-consent' becomes 'skipped-no-consent'.
  // A new reason needs its matching kind in `UploadOutcome`.
  return { kind: `skipped-${decision.reason}` }
}

export function throwForOutcome(outcome: Exclude<UploadOutcome, { readonly kind: 'uploaded' }>): never {
  switch (outcome.kind) {
    case 'skipped-not-configured':
      return throwIpcError('LOG_UPLOAD_UNAVAILABLE', 'log upload target is not configured')
    case 'skipped-no-consent':
    case 'skipped-consent-unknown':
      return throwIpcError('PRIVACY_CONSENT_REQUIRED', 'privacy policy consent is required')
    case 'empty':
      return throwIpcError('LOG_UPLOAD_EMPTY', 'no uploadable log records were collected')
    case 'failed':
      return throwIpcError('LOG_UPLOAD_FAILED', `log upload failed with status ${outcome.status}`)
    // Takes 'skipped-crash-auto-off', which the gate doesn't give for a manual request.
    default:
      return throwIpcError('LOG_UPLOAD_FAILED', `log upload failed (${outcome.kind})`)
  }
}
