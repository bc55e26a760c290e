import fs from 'node:fs'
import path from 'node:path'
import { createLogger } from '../foundation/logger'
import { createOverrideSettingsFile } from '../foundation/overrideSettings'
import { PERSISTED_ACCOUNT_CREDENTIAL_KEYS } from './credentialKeys'
import { SAFE_STORAGE_DIR } from './secrets/secretFiles'
import type { AppSessionMode } from './types'

const FILE_NAME = 'app-session.json'
const MODES: readonly unknown[] = ['local', 'cloud', 'signed-out'] satisfies AppSessionMode[]

interface PersistedAppSession {
  readonly activeMode: AppSessionMode | null
}

/** The file that remembers the mode of the last stable commit. */
export function createPersistedAppSession(userDataDir: string): {
  readMode(): AppSessionMode | null
  writeMode(mode: AppSessionMode): void
} {
  const file = createOverrideSettingsFile<PersistedAppSession>({
    filePath: () => path.join(userDataDir, FILE_NAME),
    defaults: { activeMode: null },
    normalize: (value) => ({ activeMode: readMode(value) }),
    log: createLogger('accounts'),
    label: 'app session',
  })
  return { readMode: () => file.read().activeMode, writeMode: (mode) => void file.writePatch({ activeMode: mode }) }
}

/**
 * Whether this user-data folder holds account credentials or the choice of local mode. Read before anything else runs;
 * nothing is deciphered, so it doesn't say that a session can be restored.
 */
export function hasPersistedSessionHint(
  userDataDir: string,
  exists: (file: string) => boolean = fs.existsSync,
  readText: (file: string) => string = (file) => fs.readFileSync(file, 'utf8'),
): boolean {
  const credentials = PERSISTED_ACCOUNT_CREDENTIAL_KEYS.some((key) =>
    attempt(() => exists(path.join(userDataDir, SAFE_STORAGE_DIR, `${key}.enc`))),
  )
  return credentials || attempt(() => readMode(JSON.parse(readText(path.join(userDataDir, FILE_NAME)))) === 'local')
}

function readMode(value: unknown): AppSessionMode | null {
  const mode = (value as { activeMode?: unknown } | null | undefined)?.activeMode
  return MODES.includes(mode) ? (mode as AppSessionMode) : null
}

/** A hint is never worth a failure. */
function attempt(test: () => boolean): boolean {
  try {
    return test()
  } catch {
    return false
  }
}
