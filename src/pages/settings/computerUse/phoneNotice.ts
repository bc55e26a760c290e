/*
 * Chooses a single notice from an Android status; the first check that matches decides, so their
 * order is the priority.
 */
import type { AndroidStatus } from '@marnu/maker-shared/channels'

export type AndroidNotice = 'unauthorized' | 'offline' | 'connect'

const noticeOfState = (state: string | undefined): AndroidNotice | undefined =>
  state === 'unauthorized' || state === 'offline' ? state : undefined

/** What the user has to do before agents reach a phone. The one that he has chosen counts first. */
export function androidNoticeFor(status: AndroidStatus): AndroidNotice | undefined {
  const { adb_available, devices, configured_default_device_serial, issue } = status
  if (!adb_available) return undefined
  const chosen = configured_default_device_serial?.trim()
  // A chosen phone that is ready or away gives nothing here, and the other devices decide.
  const ofChosen = chosen && noticeOfState(devices.find((one) => one.device_serial === chosen)?.state)
  if (ofChosen) return ofChosen
  const states = devices.map(({ state }) => state)
  // One ready phone is enough to silence the troubles of those that weren't chosen.
  if (states.includes('device')) return undefined
  if (states.includes('unauthorized') || states.includes('offline')) {
    return states.includes('unauthorized') ? 'unauthorized' : 'offline'
  }
  // Reached when no listed phone is ready, unauthorized or offline, for instance with an empty
  // list.
  if (issue === 'DEVICE_UNAUTHORIZED') return 'unauthorized'
  if (issue === 'DEVICE_OFFLINE') return 'offline'
  return issue === null || issue === 'NO_DEVICE' ? 'connect' : undefined
}
