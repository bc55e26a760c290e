/*
 * Offers the models that the user's own providers can run as one media source. Every request goes
 * through `asking`, which opens a connection, reports to `providers` whether the login was taken,
 * and may try once more with a new token. Image protocols answer with the bytes directly, by way
 * of a table of makers. Films are only submitted by `make`, and `fetchMade` asks for them later by
 * their task name.
 */
import type { Providers } from '../../providers/types'
import { MediaFailure } from './answers'
import { makeCodexImage } from './codexImages'
import type { Connection } from './connection'
import { type ConnectionOptions, createConnections } from './credentials'
import { makeGeminiImage } from './geminiImages'
import { type MediaProtocol, mediaModelsOf, OWN_ACCESS, type OwnMediaModel } from './mediaModels'
import { makeOpenAiImage } from './openaiImages'
import type { MediaSource, MediaWish, PlacedOrder } from './types'
import { requireMakeable } from './wishes'
import { makeXaiImage } from './xaiImages'
import { fetchXaiVideo, submitXaiVideo } from './xaiVideos'

export interface OwnAccessOptions extends Pick<ConnectionOptions, 'secrets' | 'fetch'> {
  readonly providers: ConnectionOptions['providers'] &
    Pick<Providers, 'isConnected' | 'reportLoginRefused' | 'reportLoginAccepted' | 'onProvidersChanged'>
}

type MakeImage = (connection: Connection, model: string, wish: MediaWish) => Promise<Buffer>
/**
 * Leaving out `xai-videos` makes the compiler demand a maker for every other protocol, so a new
 * one can't be forgotten here.
 */
const IMAGE_MAKERS: Readonly<Record<Exclude<MediaProtocol, 'xai-videos'>, MakeImage>> = {
  'openai-images': makeOpenAiImage,
  'codex-images': makeCodexImage,
  'xai-images': makeXaiImage,
  'gemini-images': makeGeminiImage,
}

/** Pictures and films by the user's own keys and logins. */
export function createOwnAccess({ providers, secrets, fetch }: OwnAccessOptions): MediaSource<OwnMediaModel> {
  const connect = createConnections({ providers, secrets, fetch })

  /** Asks the service, and notes whether it takes the key. */
  async function asking<T>(
    order: PlacedOrder<OwnMediaModel>,
    work: (connection: Connection) => Promise<T>,
    refused?: Connection,
  ): Promise<T> {
    const { model, signal } = order
    const connection = await connect(model, signal)
    try {
      const answer = await work(connection)
      providers.reportLoginAccepted(model.providerId)
      return answer
    } catch (error) {
      // Other faults say nothing about the login, so they are reported neither as accepted nor as
      // refused.
      if (!(error instanceof MediaFailure) || error.code !== 'LOGIN_REFUSED') throw error
      const { headers } = connection
      await providers.reportLoginRefused(model.providerId, model.agent, { status: 401, headers })
      // On the second attempt `refused` is set, so `next` is the same connection, the headers
      // match below and the error is thrown. There is thus at most one retry. If connecting anew
      // fails, the old connection leads to the same end.
      const next = refused ? connection : await connect(model, signal).catch(() => connection)
      if (next.headers.authorization === headers.authorization) throw error
      // The login has got another token, and what was refused was not made.
      return asking(order, work, connection)
    }
  }

  return {
    id: OWN_ACCESS,
    listModels() {
      const { catalog, isConnected } = providers
      return mediaModelsOf(catalog.getActiveCatalog().providers, isConnected, catalog.disableOverrides.read())
    },
    onModelsChanged: providers.onProvidersChanged,
    requireMakeable,
    async make(order, wish, noteTask) {
      const { protocol, modelId } = order.model
      if (protocol !== 'xai-videos') {
        const make = IMAGE_MAKERS[protocol]
        return asking(order, (connection) => make(connection, modelId, wish))
      }
      // The name must be handed over before null is answered: `begin` in `orderWork.ts` takes null
      // without a name to mean that nothing was made.
      await noteTask(await asking(order, (connection) => submitXaiVideo(connection, modelId, wish)))
      return null
    },
    fetchMade: (order, taskId) => asking(order, (connection) => fetchXaiVideo(connection, taskId)),
    dispose() {},
  }
}
