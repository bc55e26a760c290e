import { atomicWriteFileSync, readAtomicFileSync } from '@marnu/host-files/atomicFiles'
import { parseJsonRecord } from '@marnu/maker-shared/records'
import type { Shell } from '../../../shell/types'
import { errorText } from '../../foundation/errorCode'
import type { HostText, Logger } from '../../foundation/types'

interface FirstLinksOptions {
  readonly knownDevicesFile: () => string
  readonly dialogs: Pick<Shell['dialogs'], 'showMessageBox'>
  readonly text: HostText
  readonly shutOut: (deviceId: string) => Promise<unknown>
  readonly log: Logger
}

const MAX_KNOWN = 500

/**
 * The user hears of each device that works on this computer for the first time: whoever can read his mail could have signed
 * in with it. The notice stays until he is back at this computer.
 */
export function createFirstLinks({ knownDevicesFile, dialogs, text, shutOut, log }: FirstLinksOptions) {
  const told = new Set<string>()
  const end = new AbortController()

  function readKnown(): readonly string[] {
    const { devices } = parseJsonRecord(readAtomicFileSync(knownDevicesFile())) ?? {}
    return Array.isArray(devices) ? devices.filter((id) => typeof id === 'string') : []
  }

  async function tell(deviceId: string, name: string): Promise<void> {
    const choice = await dialogs.showMessageBox({
      type: 'warning',
      title: text('systemIntegration.firstLink.title'),
      message: text('systemIntegration.firstLink.message', { name }),
      detail: text('systemIntegration.firstLink.detail'),
      buttons: [text('systemIntegration.firstLink.keep'), text('systemIntegration.firstLink.shutOut')],
      defaultId: 0,
      cancelId: 0,
      signal: end.signal,
    })
    // Nobody has seen it: the next link tells it again.
    if (end.signal.aborted) return
    atomicWriteFileSync(knownDevicesFile(), JSON.stringify({ devices: [deviceId, ...readKnown()].slice(0, MAX_KNOWN) }))
    if (choice === 1) await shutOut(deviceId)
  }

  return {
    note({ deviceId, name }: { readonly deviceId: string; readonly name: string }): void {
      if (told.has(deviceId) || readKnown().includes(deviceId)) return
      told.add(deviceId)
      tell(deviceId, name).catch((error) => {
        told.delete(deviceId)
        log.warn('nobody was told of a new device', { deviceId, error: errorText(error) })
      })
    },
    dispose: () => end.abort(),
  }
}
