/*
 * Puts the linked devices above the remote hosts, and leaves them out where the account store says
 * that no account is offered.
 */
import { account } from '../../stores/account'
import { useStore } from '../../ui/useStore'
import { RemoteHostSettings } from '../remoteHosts'
import { DeviceSettings } from './DeviceSettings'

/** Where sessions can run besides this computer. */
export function DevicesAndHosts() {
  const hasCloud = useStore(account, ({ isOffered }) => isOffered)
  return (
    <>
      {hasCloud && <DeviceSettings />}
      <RemoteHostSettings />
    </>
  )
}
