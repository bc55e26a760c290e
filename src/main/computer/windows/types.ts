import type { JsonRecord } from '@marnu/maker-shared/records'

export interface ProcessRecord {
  readonly pid: number
  readonly parent_pid?: number
  readonly name: string
  readonly command?: string
  readonly executable?: string
  readonly cwd?: string
}

export interface ProcessSnapshot {
  readonly available: boolean
  readonly processes: ReadonlyMap<number, ProcessRecord>
}

export interface WindowIdentity {
  readonly kind: 'electron-dev' | 'node-dev' | 'browser' | 'terminal' | 'unknown'
  readonly workspace_root?: string
  /** From 0 to 1. */
  readonly confidence: number
  readonly labels: readonly string[]
}

/** As the driver lists it, with what is known of its program. */
export interface ListedWindow extends JsonRecord {
  readonly window_id?: unknown
  readonly pid?: unknown
  readonly title?: unknown
  readonly app_name?: unknown
  readonly is_on_screen?: unknown
  readonly process?: ProcessRecord
  readonly identity?: WindowIdentity
}

export interface WindowListing extends JsonRecord {
  readonly ok?: boolean
  readonly windows: readonly ListedWindow[]
}
