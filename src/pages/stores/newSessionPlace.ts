import { linkedDevices, sessionPlaces } from '../host'
import { NEW_SESSION_DRAFT } from './ComposerDraftStore'
import type { LinkedDevicesState } from './devices/LinkedDevices'
import { changeNewSessionDraft } from './newSessionDraft'
import { ownerPreference } from './ownerPreference'

/** On which other computer the next session begins; null for this one. */
const chosenComputer = ownerPreference('newSessionComputer', (stored) => (typeof stored === 'string' ? stored : null))

/** Whether the others are known. Without a line there are none. */
const areComputersKnown = ({ link, devices }: LinkedDevicesState) =>
  link?.linkStatus === 'stopped' || devices.length > 0

/** One that is no longer linked means this computer. */
function currentComputer(): string | undefined {
  const deviceId = chosenComputer().getSnapshot() ?? undefined
  return deviceId && areComputersKnown(linkedDevices.getSnapshot()) && !linkedDevices.find(deviceId)
    ? undefined
    : deviceId
}

/** Where the next session begins: the id of another computer, or undefined. */
export const newSessionComputer = {
  getSnapshot: currentComputer,
  subscribe(listener: () => void): () => void {
    const stops = [chosenComputer().subscribe(listener), linkedDevices.subscribe(listener)]
    return () => {
      for (const stop of stops) stop()
    }
  },
}

// What is asked for its draft, like the files that can be mentioned, is asked there.
sessionPlaces.plan(NEW_SESSION_DRAFT, currentComputer)

export const chooseNewSessionComputer = (deviceId: string | undefined): void => chosenComputer().set(deviceId ?? null)

export function chooseNewSessionPlace(workingDir: string, deviceId?: string, remoteHostId?: string): void {
  changeNewSessionDraft({ workingDir, remoteHostId: remoteHostId ?? null }, deviceId)
  chooseNewSessionComputer(deviceId)
}
