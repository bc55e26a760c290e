import { type JsonRecord, parseJsonRecord } from '@marnu/maker-shared/records'
import { failureText, type RunProcess } from '../driver/process'
import type { ReadDriverStatus } from '../driver/status'
import { FALLBACK_TIMEOUT_MS, MENTION_CACHE_MS } from '../limits'
import { ComputerDriverError } from '../types'
import type { Win32Windows } from './win32'

interface MentionedWindowsOptions {
  readonly platform: NodeJS.Platform
  readonly run: RunProcess
  readonly findCommand: () => Promise<string>
  readonly readStatus: ReadDriverStatus
  readonly win32: Pick<Win32Windows, 'listWindows'>
  readonly now?: () => number
}

/** The windows that a message can name. Kept for a moment, since each typed letter asks again. */
export function createMentionedWindows(options: MentionedWindowsOptions): () => Promise<JsonRecord> {
  const { platform, run, findCommand, readStatus, win32, now = Date.now } = options
  let kept: { readonly listing: JsonRecord; readonly until: number } | undefined

  async function list(): Promise<JsonRecord> {
    if (platform === 'win32') return win32.listWindows({})
    if (platform === 'darwin') {
      const { permissionState } = await readStatus({ passivePermissionProbeOnly: true })
      if (permissionState?.accessibility !== 'granted') return { ok: true, windows: [] }
    }
    const result = await run(await findCommand(), ['call', 'list_windows'], FALLBACK_TIMEOUT_MS, { input: '{}\n' })
    if (result.exitCode !== 0) {
      throw new ComputerDriverError(failureText(result, `cua-driver call list_windows exited ${result.exitCode}`))
    }
    const answer = parseJsonRecord(result.stdout)
    if (!answer) throw new ComputerDriverError('cua-driver call list_windows returned no JSON')
    return answer
  }

  return async () => {
    if (kept && now() < kept.until) return kept.listing
    const listing = await list()
    kept = { listing, until: now() + MENTION_CACHE_MS }
    return listing
  }
}
