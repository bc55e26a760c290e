import fs from 'node:fs'
import path from 'node:path'
import { parseJsonRecord } from '@marnu/maker-shared/records'
import { quoteForShell } from '@marnu/maker-shared/shellQuotes'

const DEFAULT_CONTEXT_WINDOW = 128_000
const DEFAULT_COMPACT_PCT = 90
/** What of the user's own settings for pi holds in our sessions, too. */
const PI_USER_SETTINGS_PASSTHROUGH_KEYS = ['npmCommand', 'shellPath', 'shellCommandPrefix'] as const

export interface PiRunSettings {
  readonly contextWindow: number
  /** At which part of the context window pi compacts by itself, in percent. */
  readonly thresholdPct?: number
  /** The smaller window that the session is held to. */
  readonly workingContextWindow?: number
  readonly packages?: readonly unknown[]
}

/** The content of pi's "settings.json" for one run. */
export function buildPiSettingsJsonContent({ packages = [], ...window }: PiRunSettings): string {
  const reserveTokens = compactionReserve(window)
  return toFile({
    transport: 'sse',
    retry: { enabled: true, maxRetries: 6, baseDelayMs: 2000, provider: { maxRetries: 0 } },
    ...(reserveTokens && { compaction: { reserveTokens } }),
    ...(packages.length && { packages }),
    // It would send requests that no turn has asked for.
    cacheWarming: 'off',
  })
}

/** pi compacts once so many tokens or fewer are left. Nothing leaves that to pi. */
function compactionReserve({ contextWindow, thresholdPct, workingContextWindow = 0 }: PiRunSettings) {
  const window = contextWindow > 0 ? contextWindow : DEFAULT_CONTEXT_WINDOW
  const held = workingContextWindow > 0 ? Math.min(workingContextWindow, window) : window
  if (thresholdPct === undefined && held === window) return undefined
  return Math.max(1, Math.ceil(window - (held * (thresholdPct ?? DEFAULT_COMPACT_PCT)) / 100))
}

export function collectPiUserSettingsPassthrough(userSettings: string | undefined): Readonly<Record<string, unknown>> {
  const settings = parseJsonRecord(userSettings) ?? {}
  const passed = PI_USER_SETTINGS_PASSTHROUGH_KEYS.filter((key) => mayPass(key, settings[key]))
  return Object.fromEntries(passed.map((key) => [key, settings[key]]))
}

const isText = (value: unknown) => typeof value === 'string'

const mayPass = (key: string, value: unknown) =>
  key === 'npmCommand'
    ? Array.isArray(value) && value.length > 0 && value.every(isText)
    : typeof value === 'string' && value.trim() !== ''

/** Adds the user's own settings. What the app has set stays. */
export function mergePiUserSettingsPassthrough(content: string, ...userSettings: (string | undefined)[]): string {
  const passed = Object.assign({}, ...userSettings.map(collectPiUserSettingsPassthrough))
  return Object.keys(passed).length
    ? toFile({ ...parseJsonRecord(content), ...withoutKeysOf(content, passed) })
    : content
}

function withoutKeysOf(content: string, passed: Readonly<Record<string, unknown>>) {
  const written = parseJsonRecord(content) ?? {}
  return Object.fromEntries(Object.entries(passed).filter(([key]) => !(key in written)))
}

/** When the agent itself runs pi, to add a package or a server, it means the user's and not a folder that soon goes. */
export function leadCommandsTo(userHome: string, content: string): string {
  const { shellCommandPrefix, ...settings } = parseJsonRecord(content) ?? {}
  const places = `export PI_CODING_AGENT_DIR=${quoteForShell(userHome, false)} PI_OFFLINE=`
  return toFile({ ...settings, shellCommandPrefix: [places, shellCommandPrefix].filter(Boolean).join('\n') })
}

/** The settings that the user has made for pi in the terminal. */
export function readPiUserSettings(home: string): string | undefined {
  try {
    return fs.readFileSync(path.join(home, 'settings.json'), 'utf8')
  } catch {
    return undefined // Most users have none.
  }
}

const toFile = (value: unknown) => `${JSON.stringify(value, null, 2)}\n`
