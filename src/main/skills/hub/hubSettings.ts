import path from 'node:path'
import { isRecord, parseJsonRecord, textOf } from '@marnu/maker-shared/records'
import type { SecretIo } from '../../accounts/types'
import { createOverrideSettingsFile } from '../../foundation/overrideSettings'
import type { Logger } from '../../foundation/types'
import { parseHubAddress } from './address'

const TOKEN_KEY = 'skill_hub_token'

export interface HubSettingsOptions {
  readonly settingsDir: () => string
  readonly secrets: SecretIo
  readonly log: Logger
}

/** Where the hub is, and what it knows the user by. */
export function createHubSettings({ settingsDir, secrets, log }: HubSettingsOptions) {
  const file = createOverrideSettingsFile<{ readonly address: string }>({
    filePath: () => path.join(settingsDir(), 'skill-hub.json'),
    defaults: { address: '' },
    normalize: (value) => ({ address: readAddress(isRecord(value) ? value.address : undefined) }),
    log,
    label: 'skill hub',
  })
  const address = (): string | null => {
    file.invalidateIfChanged()
    return file.read().address || null
  }
  return {
    address,
    setAddress: (given: string | null) => file.write('address', given === null ? '' : parseHubAddress(given)),
    /** It opens the hub that it was entered for, and is sent to no other. */
    token(): string | undefined {
      const kept = parseJsonRecord(secrets.read(TOKEN_KEY))
      return kept?.address === address() ? textOf(kept?.token) : undefined
    },
    /** False when it can't be kept. */
    setToken(token: string | null): boolean {
      if (token) return secrets.write(TOKEN_KEY, JSON.stringify({ address: address(), token }))
      secrets.remove(TOKEN_KEY)
      return true
    },
  }
}

function readAddress(value: unknown): string {
  try {
    return value ? parseHubAddress(String(value)) : ''
  } catch {
    return '' // Somebody has written something else into the file.
  }
}
