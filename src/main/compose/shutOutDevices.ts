import { endDeviceWork } from '../engine/send'
import type { LinkedDevices } from './deviceLink'
import type { Sessions } from './sessions'

/** What another computer or phone has begun in sessions here ends as soon as the user shuts it out. */
export function endWorkWithDevices({ coordinator }: Sessions, { onShutOut }: LinkedDevices): void {
  /** Those in which something of theirs runs or waits. */
  const sessions = new Set<string>()
  coordinator.onProjection(({ sessionId, pendingQueue, activeDeviceId }) => {
    if (activeDeviceId !== undefined || pendingQueue.some(({ sourceDevice }) => sourceDevice)) sessions.add(sessionId)
    else sessions.delete(sessionId)
  })
  onShutOut.add((deviceId) => Promise.all([...sessions].map((id) => endDeviceWork(coordinator, id, deviceId))))
}
