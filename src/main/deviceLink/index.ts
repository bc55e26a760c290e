import { deviceLinkChannels } from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import type { Router } from '../foundation/router'

export interface DeviceLinkOptions {
  readonly router: Pick<Router, 'serve'>
}

/** The other devices of the account. */
export function createDeviceLink({ router }: DeviceLinkOptions) {
  const state = {
    ...({ linkStatus: 'stopped', issue: null, selfDeviceId: null } as const),
    ...{ remoteControlEnabled: false, keepAwake: false, disabledControlDeviceIds: [], revokedControllers: [] },
  }
  const refuse = () => throwIpcError('PRECONDITION_FAILED', 'no other device is linked')
  const stop = router.serve(deviceLinkChannels, {
    deviceLink: {
      getState: () => state,
      listDevices: () => ({ devices: [] }),
      renameDevice: refuse,
      setControlEnabled: refuse,
      setRemoteControlEnabled: refuse,
      setKeepAwake: refuse,
      revokeController: refuse,
      restoreController: refuse,
      invoke: refuse,
      subscribe: refuse,
      unsubscribe: () => {},
    },
  })
  return { dispose: stop }
}
