import { randomBytes } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import { atomicWriteFileSync, readAtomicFileSync, removeAtomicMarker } from '@marnu/host-files/atomicFiles'
import { parseJsonRecord } from '@marnu/maker-shared/records'
import { MARKER_LIFE_MS, MAX_MARKERS } from './limits'

/** A crash of which the makers haven't heard. */
export interface CrashMarker {
  readonly kind: 'crash' | 'native-crash'
  readonly token: string
  readonly crashAtMs: number
}

/** Crashes whose logs wait on disk to be sent. */
export class PendingMarkerStore {
  readonly #directory: string
  readonly #appVersion: string
  readonly #claimed = new Set<string>()

  constructor(directory: string, appVersion: string) {
    this.#directory = directory
    this.#appVersion = appVersion
  }

  /** Nothing when the disk doesn't take it. */
  write(kind: CrashMarker['kind'], crashAtMs: number): CrashMarker | undefined {
    const marker: CrashMarker = { kind, token: randomBytes(6).toString('hex'), crashAtMs }
    try {
      const content = { ...marker, pid: process.pid, appVersion: this.#appVersion }
      atomicWriteFileSync(this.#fileOf(marker.token), JSON.stringify(content))
      return marker
    } catch {
      return undefined
    }
  }

  /** All that nobody has claimed yet, the latest crash first. They stay on disk until `remove`. */
  claimAll(now = Date.now()): readonly CrashMarker[] {
    const found = this.#tokens()
      .map((token) => ({ token, marker: readMarker(this.#fileOf(token), token) }))
      .toSorted((a, b) => (b.marker?.crashAtMs ?? 0) - (a.marker?.crashAtMs ?? 0))
    const claimed: CrashMarker[] = []
    for (const { token, marker } of found) {
      // Of older ones no log tells any more.
      if (!marker || now - marker.crashAtMs > MARKER_LIFE_MS || claimed.length >= MAX_MARKERS) this.remove([{ token }])
      else if (!this.#claimed.has(token)) claimed.push(marker)
    }
    for (const { token } of claimed) this.#claimed.add(token)
    return claimed
  }

  /** They couldn't be sent: the next start tries again. */
  giveBack(markers: readonly CrashMarker[]): void {
    for (const { token } of markers) this.#claimed.delete(token)
  }

  remove(markers: readonly Pick<CrashMarker, 'token'>[]): void {
    for (const { token } of markers) removeAtomicMarker(this.#fileOf(token))
  }

  clearAll(): void {
    this.remove(this.#tokens().map((token) => ({ token })))
  }

  #tokens(): readonly string[] {
    try {
      return fs.readdirSync(this.#directory).flatMap((name) => /^([0-9a-f]{12})\.json$/.exec(name)?.[1] ?? [])
    } catch {
      return []
    }
  }

  #fileOf(token: string): string {
    return path.join(this.#directory, `${token}.json`)
  }
}

function readMarker(file: string, token: string): CrashMarker | undefined {
  const { kind, crashAtMs } = parseJsonRecord(readText(file)) ?? {}
  if ((kind !== 'crash' && kind !== 'native-crash') || typeof crashAtMs !== 'number') return undefined
  return { kind, token, crashAtMs }
}

function readText(file: string): string | null {
  try {
    return readAtomicFileSync(file)
  } catch {
    return null // It can't be told of, and goes.
  }
}
