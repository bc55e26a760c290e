import { createLogger } from '../foundation/logger'
import type { OwnerWork } from '../foundation/ownerWork'
import { repeatAfterLoss } from '../localDb'
import type { ShownOrder } from '../media/generation'
import type { MediaGeneration } from '../media/types'
import { storeMessage } from '../sessions/persister/storeMessage'
import type { Core } from './core'
import type { Data } from './data'
import type { Models } from './models'
import { createOnDemand, loadOnce } from './onDemand'
import type { Sessions } from './sessions'

/** Pictures and films by the user's own providers, which agents order for them. */
export function connectMediaGeneration(
  core: Core,
  { captureOwner, media }: Data,
  { providers }: Models,
  { tools, records, refreshAgents, rightsOf }: Sessions,
): void {
  const { accounts, network, quit, readySteps } = core
  const { files } = media
  let made: MediaGeneration | undefined
  const generation = createOnDemand(core)('media generation', {}, async () => {
    const { createMediaGeneration } = await import('../media/generation')
    made = createMediaGeneration({
      accounts,
      captureOwner,
      providers,
      fetch: network.fetch,
      files,
      show,
      log: createLogger('media/generation'),
    })
    return made
  })
  const mediaTools = loadOnce(async () => {
    const { createMediaTools } = await import('../tools/media')
    const consent = { captureOwner, questions: records.questions, rightsOf }
    return createMediaTools({ generation: await generation(), files, consent })
  })
  /** Undefined until an agent has asked for its tools. */
  let isOffered: boolean | undefined
  tools.addSource(async () => {
    isOffered = (await generation()).listModels().length > 0
    return isOffered ? [await mediaTools()] : []
  })
  // Agents learn of their tools when their process starts.
  providers.onProvidersChanged(() => {
    if (!made || isOffered === undefined) return
    const before = isOffered
    isOffered = made.listModels().length > 0
    if (isOffered !== before) refreshAgents()
  })
  quit.addActivity('media generation', () => made?.isBusy() ?? false)
  const goOn = async () => {
    const { db } = captureOwner()
    const isLeft = await db.queryOne("SELECT 1 FROM media_invocations WHERE state = 'pending' LIMIT 1")
    if (isLeft) await (await generation()).resume()
  }
  accounts.onOwnerOpened(() => readySteps.add('ordered media', goOn))
}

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
