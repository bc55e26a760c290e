import { visibleText } from '@marnu/maker-shared/visibleText'
import type { Shell } from '../../../shell/types'
import { errorText } from '../../foundation/errorCode'
import type { HostText, Logger } from '../../foundation/types'
import { throwDesktopError } from '../desktopError'

/** Whoever sits at the screen has so long to answer. */
const ANSWER_LIMIT_MS = 60_000
const MAX_NAME_CHARS = 60

interface ScreenSettings {
  readonly remoteDesktopEnabled: boolean
  /** Devices that may see the screen. */
  readonly remoteDesktopDevices: readonly string[]
}

export interface AdmissionOptions {
  readonly settings: {
    read(): ScreenSettings
    update(change: (now: ScreenSettings) => Partial<ScreenSettings>): Promise<unknown>
  }
  /** The account's other devices, as the user calls them. */
  readonly listDevices: () => Promise<readonly { readonly deviceId: string; readonly name: string }[]>
  readonly dialogs: Pick<Shell['dialogs'], 'showMessageBox'>
  readonly text: HostText
  readonly log: Pick<Logger, 'warn'>
}

/** Who may see the screen. A device that came later than the user's yes is allowed at the screen itself. */
export function createAdmission({ settings, listDevices, dialogs, text, log }: AdmissionOptions) {
  const over = new AbortController()
  /** The user has stopped them: they don't come back unasked. */
  const asked = new Set<string>()

  const isEnabled = () => settings.read().remoteDesktopEnabled
  const isLetIn = (deviceId: string) => isEnabled() && settings.read().remoteDesktopDevices.includes(deviceId)

  async function nameOf(deviceId: string, own: string | undefined): Promise<string> {
    const devices = await listDevices().catch(() => []) // its own name has to do
    const name = devices.find((device) => device.deviceId === deviceId)?.name ?? own ?? ''
    return visibleText(name).trim().slice(0, MAX_NAME_CHARS) || deviceId.slice(0, 8)
  }

  async function askAtScreen(name: string, givenUp: AbortSignal | undefined): Promise<boolean> {
    const limits = [over.signal, AbortSignal.timeout(ANSWER_LIMIT_MS), ...(givenUp ? [givenUp] : [])]
    const choice = await dialogs.showMessageBox({
      type: 'question',
      message: text('remoteDesktop.ask.message', { name }),
      detail: text('remoteDesktop.ask.detail'),
      buttons: [text('remoteDesktop.ask.refuse'), text('remoteDesktop.ask.allow')],
      defaultId: 0,
      cancelId: 0,
      mustBeRead: true,
      signal: AbortSignal.any(limits),
    })
    return choice === 1
  }

  return {
    isEnabled,
    isLetIn,
    async setEnabled(remoteDesktopEnabled: boolean): Promise<void> {
      const devices = remoteDesktopEnabled ? await listDevices() : []
      const remoteDesktopDevices = devices.map(({ deviceId }) => deviceId)
      await settings.update(() => ({ remoteDesktopEnabled, remoteDesktopDevices }))
      asked.clear()
    },
    /** Answers what the device is called. Fails when the user doesn't want it. */
    async letIn(deviceId: string, own: string | undefined, givenUp: AbortSignal | undefined): Promise<string> {
      const name = await nameOf(deviceId, own)
      if (isLetIn(deviceId) && !asked.has(deviceId)) return name
      if (!(await askAtScreen(name, givenUp))) return throwDesktopError('DESKTOP_NOT_ALLOWED')
      asked.delete(deviceId)
      await settings.update(({ remoteDesktopDevices: known }) => ({
        remoteDesktopDevices: [...known.filter((id) => id !== deviceId), deviceId],
      }))
      return name
    },
    askAgain(deviceId: string): void {
      asked.add(deviceId)
      // Also after the next start of the app.
      settings
        .update(({ remoteDesktopDevices: known }) => ({ remoteDesktopDevices: known.filter((id) => id !== deviceId) }))
        .catch((error) => log.warn('a device may come back unasked', { deviceId, error: errorText(error) }))
    },
    dispose: () => over.abort(),
  }
}
