import { createHook, type Hook } from '@marnu/maker-shared/hook'
import { createLogger } from '../foundation/logger'
import type { RemoteMediaAccess } from '../media/types'
import type { Core } from './core'
import type { Data } from './data'
import { createOnDemand } from './onDemand'

export interface RemoteMediaDoor {
  /** Supplied by whoever links devices and hosts; null while there are none. */
  readonly access: Hook<() => RemoteMediaAccess | null>
  /** The bytes behind a remote media address. */
  readImage(url: string): Promise<{ readonly buffer: Buffer; readonly mimeType: string }>
}

/** What sessions on other devices and hosts show. Nothing of it loads before there are any. */
export function connectRemoteMedia(core: Core, { media }: Pick<Data, 'media'>): RemoteMediaDoor {
  const access = createHook<() => RemoteMediaAccess | null>(() => null)
  const load = async () => {
    const { createRemoteMedia } = await import('../media/remote')
    return createRemoteMedia({ access: access.call, log: createLogger('media/remote') })
  }
  const remote = createOnDemand(core)('remote media', {}, load, { ofOwner: true })
  media.showRemote.set(async (request) => (access.call() ? (await remote()).serve(request) : null))
  return { access, readImage: async (url) => (await remote()).fetchRemoteMediaImageBytes(url) }
}
