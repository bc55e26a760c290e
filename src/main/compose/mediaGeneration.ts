import { mediaGenerationChannels } from '@marnu/maker-shared/channels'
import { createLogger } from '../foundation/logger'
import type { OwnerWork } from '../foundation/ownerWork'
import { repeatAfterLoss } from '../localDb'
import type { ShownOrder } from '../media/generation'
import type { MediaGeneration, MediaSource } from '../media/types'
import { storeMessage } from '../sessions/persister/storeMessage'
import type { ToolServer } from '../tools/framework'
import type { Core } from './core'
import type { Data } from './data'
import type { Models } from './models'
import { createOnDemand } from './onDemand'
import type { Sessions } from './sessions'

export interface MediaSources {
  /** Someone else who makes pictures and films. It loads with the first use, once for each owner. */
  addSource(load: () => Promise<MediaSource>): void
  /** It loads with the first use. */
  readonly generation: () => Promise<MediaGeneration>
}

/** Pictures and films by the user's own providers and whoever joins them, which agents order for the user. */
export function connectMediaGeneration(
  core: Core,
  { captureOwner, media }: Data,
  { providers }: Models,
  { tools, refreshAgents, consent }: Sessions,
): MediaSources {
  const { accounts, network, quit, readySteps, router, settings } = core
  const { files } = media
  const others: (() => Promise<MediaSource>)[] = []
  let made: MediaGeneration | undefined
  /** What the agents were offered; undefined until one has asked for its tools. */
  let offered: string | undefined
  const load = async () => {
    const { createMediaGeneration, createOwnAccess } = await import('../media/generation')
    const own = createOwnAccess({ providers, secrets: accounts.secrets, fetch: network.fetch })
    const generation = createMediaGeneration({
      sources: [own, ...(await Promise.all(others.map((loadSource) => loadSource())))],
      accounts,
      captureOwner,
      router,
      settings: settings.mediaModels,
      files,
      show,
      log: createLogger('media/generation'),
    })
    // Agents learn of their tools when their process starts.
    generation.onModelsChanged(() => {
      const before = offered
      if (before === undefined) return
      offered = kindsOf(generation)
      if (offered !== before) refreshAgents()
    })
    made = generation
    return generation
  }
  const generation = createOnDemand(core)('media generation', mediaGenerationChannels, load, { ofOwner: true })

  let server: { readonly of: MediaGeneration; readonly tools: ToolServer } | undefined
  tools.addSource(async () => {
    const current = await generation()
    offered = kindsOf(current)
    if (!offered) return []
    const { createMediaTools } = await import('../tools/media')
    if (server?.of !== current) {
      server = { of: current, tools: createMediaTools({ generation: current, files, consent }) }
    }
    return [server.tools]
  })
  quit.addActivity('media generation', () => made?.isBusy() ?? false)
  accounts.onOwnerOpened(() =>
    readySteps.add('ordered media', async () => {
      const { db } = captureOwner()
      const isLeft = await db.queryOne("SELECT 1 FROM media_invocations WHERE state = 'pending' LIMIT 1")
      if (isLeft) await (await generation()).resume()
    }),
  )
  accounts.onOwnerOpened(() => {
    if (!others.length || !accounts.getAppCapabilities().canUseMarnuGateway) return undefined
    // A cloud that is slow to name its models, or silent, keeps no agent waiting that begins later.
    return readySteps.add('media models', () => void generation().catch(() => {})) // whoever needs it tries again
  })
  return { addSource: (loadSource) => void others.push(loadSource), generation }
}

const kindsOf = (generation: MediaGeneration): string =>
  [...new Set(generation.listModels().map(({ kind }) => kind))].sort().join(' ')

/** Writes the row of an order, also where the conversation was copied while it was being made. */
async function show(owner: OwnerWork, { media, sessionId: orderedIn, ...row }: ShownOrder): Promise<void> {
  const sessions = await owner.db.query<{ readonly id: string }>(
    `SELECT id FROM sessions WHERE status <> 'deleted' AND (id = ? OR (parent_session_id = ? AND EXISTS
       (SELECT 1 FROM messages WHERE session_id = sessions.id AND client_id = ?)))`,
    [orderedIn, orderedIn, row.clientId],
  )
  const content = JSON.stringify(media)
  for (const { id: sessionId } of sessions) {
    await repeatAfterLoss(() => storeMessage(owner, { ...row, sessionId, role: 'image', content }))
  }
}
