/*
 * Describes a running instance in a JSON file that lasts until the instance removes it. The facts
 * of the launch are first turned into fixed options. The record combines these with the process
 * id, the start time and the current startup state, and each publish replaces the whole content.
 * Failures to write or delete the file are caught here, whereas a failure to obtain the options
 * reaches the caller.
 */
import fs from 'node:fs'
import path from 'node:path'
import { atomicWriteFileSync } from '@marnu/host-files/atomicFiles'
import { readOutput } from '@marnu/host-files/runProgram'
import { BRAND_IDENTITY, CURRENT_MARNU_REGION, type MarnuRegion } from '@marnu/maker-shared/brandIdentity'
import { errorText } from '../errorCode'
import { createLogger } from '../logger'

/** What the developers' tools learn about a running instance. */
export interface DesktopDevInstanceOptions {
  readonly userDataDir: string
  readonly dbFilePrefix: string
  readonly rootDir: string
  /**
   * Null for a packaged app, and also when git prints nothing.
   */
  readonly commit: string | null
  readonly mode: 'remote' | 'local' | 'unknown'
  readonly region: MarnuRegion
  readonly passive: boolean
  /**
   * Derived from the profile's kind, while isolationIntent is taken over from the profile
   * unchanged, so the two can differ.
   */
  readonly isolated: boolean
  readonly isolationIntent: boolean
  readonly profileKind: string
}

interface DevelopmentProfile {
  readonly kind: string
  readonly isolationIntent: boolean
  /** The scheduler runs nothing. */
  readonly passive: boolean
}

export interface DevInstanceFacts {
  readonly packaged: boolean
  readonly userDataDir: string
  readonly appPath: string
  readonly profile: DevelopmentProfile
  readonly env?: Readonly<Record<string, string | undefined>>
}

export async function desktopDevInstanceOptions(facts: DevInstanceFacts): Promise<DesktopDevInstanceOptions> {
  const { packaged, profile } = facts
  // In a checkout the app lies two levels below the root: /checkout/apps/desktop gives /checkout.
  const rootDir = packaged ? path.resolve(facts.appPath) : path.resolve(facts.appPath, '../..')
  const mode = (facts.env ?? process.env).TOVRA_DESKTOP_DEV_MODE
  return {
    userDataDir: facts.userDataDir,
    dbFilePrefix: BRAND_IDENTITY.dbFilePrefix,
    rootDir,
    commit: packaged ? null : await readCommit(rootDir),
    mode: mode === 'remote' || mode === 'local' ? mode : 'unknown',
    region: CURRENT_MARNU_REGION,
    passive: profile.passive,
    isolated: profile.kind === 'isolated-sandbox',
    isolationIntent: profile.isolationIntent,
    profileKind: profile.kind,
  }
}

type StartupState =
  | { readonly state: 'starting' | 'window-ready' | 'ready' }
  | { readonly state: 'failed'; readonly code: string; readonly message: string }

/** The record "dev-instance.json" in the user-data directory, there as long as the instance runs. */
export interface DevInstanceRecord {
  publish(state: StartupState, rendererPid?: number): void
  /** May be called again and then does nothing. */
  remove(): void
}

/** A record that cannot be written keeps nobody from working. */
export async function beginDesktopDevInstance(
  options: () => Promise<DesktopDevInstanceOptions>,
): Promise<DevInstanceRecord> {
  const log = createLogger('dev-instance')
  const instance = await options()
  const file = path.join(instance.userDataDir, 'dev-instance.json')
  const startedAt = Date.now()
  // Shared by both methods: once set, a late publish cannot bring the file back.
  let removed = false
  const record: DevInstanceRecord = {
    publish(startup, rendererPid) {
      if (removed) return
      // A missing process id, or 0, leaves the key out. Nothing is merged with the previous
      // content, so a caller must pass the id again each time to keep it in the file.
      const content = { ...instance, pid: process.pid, startedAt, startup, ...(rendererPid ? { rendererPid } : {}) }
      try {
        atomicWriteFileSync(file, `${JSON.stringify(content, null, 2)}\n`)
      } catch (error) {
        log.warn('the instance record could not be written', errorText(error))
      }
    },
    remove() {
      if (removed) return
      // Set before the deletion, so that even a failed one ends all publishing.
      removed = true
      try {
        fs.rmSync(file, { force: true })
      } catch {
        // The process id in it tells that the instance is gone.
      }
    },
  }
  // Written before the record is handed out, so the first state precedes any the caller publishes.
  record.publish({ state: 'starting' })
  return record
}

async function readCommit(rootDir: string): Promise<string | null> {
  return (await readOutput('git', ['rev-parse', 'HEAD'], { cwd: rootDir, timeout: 3000 })).trim() || null
}
