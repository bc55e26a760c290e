import { runtimeOfProvider } from '@marnu/maker-shared/channels/localModels'
import type { RouteCredentials } from './types'
import { type SendUpstream, UpstreamUnreachableError } from './upstream'

/** Has a server that the app runs started when it doesn't answer, and sends the request again. */
export function startingServer(
  send: SendUpstream,
  { providerId, modelId }: { readonly providerId: string | undefined; readonly modelId: string },
  { startServer }: Pick<RouteCredentials, 'startServer'>,
): SendUpstream {
  if (!providerId || !runtimeOfProvider(providerId)) return send
  return async (address, init) => {
    try {
      return await send(address, init)
    } catch (error) {
      if (!(error instanceof UpstreamUnreachableError) || !error.isFinal) throw error
      const outage = await startServer({ providerId, modelId, hasRefused: true })
      if (outage) throw new UpstreamUnreachableError(outage, error.code)
      return send(address, init)
    }
  }
}
