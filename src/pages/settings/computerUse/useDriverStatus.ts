/*
 * Holds the driver's status and whether it is being read. Reads on mounting, on window focus and
 * after a cancelled permission guide, and also takes the statuses that the guide reports. All of
 * them pass through accept.
 */
import type { DriverStatus } from '@marnu/maker-shared/channels'
import { useCallback, useEffect, useState } from 'react'
import { hostBridge } from '../../host'
import { describeFailure } from '../../texts'
import { summarizeComputerUseStatus } from './driverStates'

/** How the driver is, looked at again when the user comes back from the system's settings. */
export function useDriverStatus() {
  const [status, setStatus] = useState<DriverStatus>()
  const [isReading, setReading] = useState(true)
  const accept = useCallback((found: DriverStatus) => {
    // Version and error are no part of the summary, so they are added here. Equal texts keep the
    // old object, and React then sees no change.
    const summary = (one: DriverStatus) => JSON.stringify([summarizeComputerUseStatus(one), one.version, one.error])
    // The same again is no news.
    setStatus((known) => (known && summary(known) === summary(found) ? known : found))
  }, [])
  const read = useCallback(async () => {
    setReading(true)
    // A failed call becomes a status with the error in it, so reading still ends.
    const failed = (error: unknown) => ({ installed: false, error: describeFailure(error) })
    accept(await hostBridge.maker.computer.driverStatus().catch(failed))
    setReading(false)
  }, [accept])
  // Both callbacks stay the same between renders, so this subscribes once per mount.
  useEffect(() => {
    const look = () => void read()
    look()
    window.addEventListener('focus', look)
    const { onPermissionGuideStatus, onPermissionGuideCancelled } = hostBridge.maker.computer
    const stops = [onPermissionGuideStatus(accept), onPermissionGuideCancelled(look)]
    return () => {
      window.removeEventListener('focus', look)
      for (const stop of stops) stop()
    }
  }, [read, accept])
  return { status, isReading, read, accept }
}
