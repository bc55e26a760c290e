/*
 * Keeps the browser settings in settings.json within the given folder, and brings whatever is
 * stored there into a valid shape through normalize and accessIn.
 */
import path from 'node:path'
import type { BrowserBackendKind, UserBrowserAccess } from '@marnu/maker-shared/channels'
import { type JsonRecord, recordOf, textOf } from '@marnu/maker-shared/records'
import { createOverrideSettingsFile, type OverrideSettingsFile } from '../foundation/overrideSettings'
import type { Logger } from '../foundation/types'
import { parseDevToolsAddress } from './userBrowser/address'

interface BrowserSettings {
  readonly kind: BrowserBackendKind
  readonly useRealProfile: boolean
  readonly userBrowser: UserBrowserAccess
}

/** `dir`: the owner's folder for the browser. */
export const createBrowserSettings = (
  dir: string,
  log: Logger,
): Pick<OverrideSettingsFile<BrowserSettings>, 'read' | 'write' | 'reset'> =>
  createOverrideSettingsFile<BrowserSettings>({
    filePath: () => path.join(dir, 'settings.json'),
    defaults: { kind: 'rsb-webview', useRealProfile: false, userBrowser: { enabled: false, address: '' } },
    // Stored values are not trusted to have the right type: only a real true switches something
    // on, so the text "true" counts as false, and an unknown kind falls back to the default one.
    normalize: (stored) => ({
      kind: recordOf(stored).kind === 'external' ? 'external' : 'rsb-webview',
      useRealProfile: recordOf(stored).useRealProfile === true,
      userBrowser: accessIn(recordOf(recordOf(stored).userBrowser)),
    }),
    log,
    label: 'agent browser',
  })

const accessIn = ({ enabled, address }: JsonRecord): UserBrowserAccess => ({
  enabled: enabled === true,
  address: parseDevToolsAddress(textOf(address) ?? '') ?? '',
})
