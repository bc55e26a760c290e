import { deviceLinkChannels } from '@marnu/maker-shared/channels'
import type { Core } from './core'
import { createOnDemand } from './onDemand'

/** The other devices of the account, once somebody asks for them. */
export function connectDeviceLink(core: Core): void {
  const { router } = core
  createOnDemand(core)(
    'device link',
    deviceLinkChannels,
    async () => {
      const { createDeviceLink } = await import('../deviceLink')
      return createDeviceLink({ router })
    },
    { ofOwner: true },
  )
}
