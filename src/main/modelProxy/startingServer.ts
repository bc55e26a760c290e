import { runtimeOfProvider } from '@marnu/maker-shared/channels/localModels'
import type { RouteCredentials } from './types'
import { type SendUpstream, type UpstreamAnswer, UpstreamUnreachableError } from './upstream'

/**
 * Has a server that the app runs started when it doesn't answer, and sends the request again. While it answers, the app
 * knows, so that nothing starts it anew.
 */
export function startingServer(
  send: SendUpstream,
  { providerId, modelId }: { readonly providerId: string | undefined; readonly modelId: string },
  { startServer, beginAnswer }: Pick<RouteCredentials, 'startServer' | 'beginAnswer'>,
): SendUpstream {
  if (!providerId || !runtimeOfProvider(providerId)) return send
  const sendOnce: SendUpstream = async (address, init) => {
    const end = beginAnswer(providerId)
    try {
      const answer = await send(address, init)
      // Nobody reads the rest for an agent that has gone.
      init.signal?.addEventListener('abort', end, { once: true })
      return endingWith(answer, end)
    } catch (error) {
      end()
      throw error
    }
  }
  return async (address, init) => {
    try {
      return await sendOnce(address, init)
    } catch (error) {
      if (!(error instanceof UpstreamUnreachableError) || !error.isFinal) throw error
      const outage = await startServer({ providerId, modelId, hasRefused: true })
      if (outage) throw new UpstreamUnreachableError(outage, error.code)
      return sendOnce(address, init)
    }
  }
}

function endingWith(answer: UpstreamAnswer, end: () => void): UpstreamAnswer {
  async function* body() {
    try {
      yield* answer.body
    } finally {
      end()
    }
  }
  return {
    ...answer,
    body: body(),
    discard() {
      end()
      answer.discard()
    },
  }
}
