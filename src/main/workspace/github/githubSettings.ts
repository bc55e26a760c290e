import path from 'node:path'
import { isRecord } from '@marnu/maker-shared/records'
import { createLogger } from '../../foundation/logger'
import { createOverrideSettingsFile } from '../../foundation/overrideSettings'
import { assertSafeBaseUrl } from './githubClient'

const GITHUB_API_URL = 'https://api.github.com'

/** Where GitHub's interface is reached. An address that others could listen to counts as none. */
export function readApiUrl(userDataDir: string): string {
  const file = createOverrideSettingsFile<{ readonly apiUrl: string }>({
    filePath: () => path.join(userDataDir, 'github-settings.json'),
    defaults: { apiUrl: GITHUB_API_URL },
    normalize: (value) => ({ apiUrl: safeUrlOf(isRecord(value) ? value.apiUrl : undefined) }),
    log: createLogger('settings'),
    label: 'GitHub',
  })
  return file.read().apiUrl
}

function safeUrlOf(value: unknown): string {
  if (typeof value !== 'string') return GITHUB_API_URL
  try {
    assertSafeBaseUrl(value)
    return value.replace(/(?<!\/)\/+$/, '')
  } catch {
    return GITHUB_API_URL
  }
}

/** By this name GitHub's program knows the host. */
export function hostOf(apiUrl: string): string {
  const { host } = new URL(apiUrl)
  return host === 'api.github.com' ? 'github.com' : host
}

/** Who may get its token. */
export function tokenHostsOf(apiUrl: string): readonly string[] {
  const { hostname } = new URL(apiUrl)
  return hostname === 'api.github.com' ? [hostname, 'uploads.github.com', 'github.com'] : [hostname]
}
