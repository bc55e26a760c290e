/*
 * Adds the cloud's gateway as one more source of generated media, provided that there are both a
 * cloud and an access object; its modules and the account are loaded only once the source function
 * is called.
 */
import type { Cloud } from '../cloud'
import type { GatewayAccess } from '../gateway/types'
import type { Core } from './core'
import type { Data } from './data'
import type { MediaSources } from './mediaGeneration'
import type { Models } from './models'

/** Pictures and films by the company's gateway, beside those of the user's own providers. */
export function connectGatewayMedia(
  { accounts, network }: Core,
  { captureOwner, media: { files } }: Data,
  { providers }: Models,
  { cloud, gateway }: { readonly cloud: (() => Promise<Cloud>) | null; readonly gateway: GatewayAccess | null },
  { addSource }: MediaSources,
): void {
  if (!cloud || !gateway) return
  addSource(async () => {
    // None of the three needs another, so they are awaited together; if one fails, the source
    // fails as a whole.
    const [{ createGatewayMedia }, { parseGatewayModels: parseModels }, account] = await Promise.all([
      import('../media/gateway'),
      import('../gateway'),
      cloud(),
    ])
    return createGatewayMedia({
      ...{ accounts, captureOwner, network, providers, files, gateway, parseModels },
      cloud: account,
    })
  })
}
