import fs from 'node:fs'
import path from 'node:path'
import { atomicWriteFileSync, readAtomicFileSync, removeAtomicMarker } from '@marnu/host-files/atomicFiles'
import { isProcessAlive, ownProcessStartIdentity } from '../processIdentity'

/** What a run leaves behind, rewritten while it lives. */
export interface RunMarker {
  readonly pid: number
  readonly processStartIdentity: string | null
  readonly appVersion: string
  readonly startedAt: number
  /** The last moment at which the run is known to have lived. */
  readonly heartbeatAt: number
  readonly shutdown?: { readonly reason: string; readonly beganAt: number; readonly disposersCompletedAt?: number }
  readonly exit?: { readonly code: number; readonly at: number }
}

/**
 * How an earlier run ended: "clean", "error-exit" with a code other than 0, "lost-in-shutdown" when it had begun to
 * quit, or "vanished" when nothing announced its end (a crash, a kill, a power cut).
 */
export type RunEnd = 'clean' | 'error-exit' | 'lost-in-shutdown' | 'vanished'

export interface PreviousRunReport {
  readonly kind: RunEnd
  readonly marker: RunMarker
}

export function isAbnormalEnd(kind: RunEnd): boolean {
  return kind !== 'clean'
}

/** Older markers than these are deleted unread. */
const MAX_REPORTS = 20

export interface RunMarkerOptions {
  readonly directory: string
  readonly appVersion: string
  readonly now?: () => number
}

/** This run's marker, and the ones that earlier runs left. */
export class RunMarkerStore {
  private readonly now: () => number
  private file = ''
  private marker: RunMarker | undefined

  constructor(private readonly options: RunMarkerOptions) {
    this.now = options.now ?? Date.now
  }

  /** The newest run comes first. Each run is reported once; those that still live are left alone. */
  async analyzePreviousRuns(): Promise<PreviousRunReport[]> {
    const names = await fs.promises.readdir(this.options.directory).catch(() => [])
    const files = names
      .filter((name) => /^\d+-\d+\.json$/.test(name))
      .sort((a, b) => Number.parseInt(b, 10) - Number.parseInt(a, 10))
      .map((name) => path.join(this.options.directory, name))
    const reports: PreviousRunReport[] = []
    for (const file of files.filter((one) => one !== this.file)) {
      const marker = readMarker(file)
      if (marker && !marker.exit && (await isProcessAlive(marker.pid, marker.processStartIdentity))) continue
      if (marker && reports.length < MAX_REPORTS) reports.push({ kind: classify(marker), marker })
      removeAtomicMarker(file)
    }
    return reports
  }

  async begin(): Promise<void> {
    const startedAt = this.now()
    const processStartIdentity = await ownProcessStartIdentity()
    this.file = path.join(this.options.directory, `${startedAt}-${process.pid}.json`)
    const { appVersion } = this.options
    this.save({ pid: process.pid, processStartIdentity, appVersion, startedAt, heartbeatAt: startedAt })
  }

  heartbeat(): void {
    this.change({})
  }

  noteShutdownBegin(reason: string): void {
    this.change({ shutdown: { reason, beganAt: this.now() } })
  }

  noteQuitDisposersCompleted(): void {
    const { shutdown } = this.marker ?? {}
    if (shutdown) this.change({ shutdown: { ...shutdown, disposersCompletedAt: this.now() } })
  }

  markExited(code: number): void {
    this.change({ exit: { code, at: this.now() } })
  }

  private change(change: Partial<RunMarker>): void {
    if (this.marker) this.save({ ...this.marker, ...change, heartbeatAt: this.now() })
  }

  private save(marker: RunMarker): void {
    this.marker = marker
    atomicWriteFileSync(this.file, JSON.stringify(marker))
  }
}

function classify({ exit, shutdown }: RunMarker): RunEnd {
  if (exit) return exit.code === 0 ? 'clean' : 'error-exit'
  return shutdown ? 'lost-in-shutdown' : 'vanished'
}

function readMarker(file: string): RunMarker | undefined {
  try {
    const marker = JSON.parse(readAtomicFileSync(file) ?? '') as RunMarker
    return Number.isSafeInteger(marker.pid) && Number.isFinite(marker.heartbeatAt) ? marker : undefined
  } catch {
    return undefined // It tells nothing and is deleted.
  }
}
