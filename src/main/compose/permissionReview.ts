import { fromStoredAgentKind, type StoredAgentKind } from '@marnu/maker-shared/agentKinds'
import { permissionReviewChannels } from '@marnu/maker-shared/channels'
import type { RequestText } from '../providers'
import type { Core } from './core'
import type { Data } from './data'
import { createOnDemand } from './onDemand'
import type { Sessions } from './sessions'

/** In the automatic mode, the app judges for the user what an agent asks. It loads with the first question. */
export function connectPermissionReview(
  core: Core,
  { captureOwner }: Data,
  { agents, records }: Sessions,
  requestText: RequestText,
): void {
  const { userDataDir, router, texts } = core
  const reviewer = createOnDemand(core)('permission review', permissionReviewChannels, async () => {
    const { createPermissionReview } = await import('../permissionReview')
    return createPermissionReview({
      userDataDir,
      router,
      captureOwner,
      requestText,
      language: texts.getResolvedMainLocale,
      async readSessionModel(sessionId) {
        const row = await captureOwner().db.queryOne<SessionColumns>(
          'SELECT agent_kind AS agentKind, provider_id AS providerId, model FROM sessions WHERE id = ?',
          [sessionId],
        )
        return row && { ...row, agentKind: fromStoredAgentKind(row.agentKind), model: row.model ?? '' }
      },
      log: core.log,
    })
  })
  agents.reviewPermission.set(async (request, call) => (await reviewer()).review(request, call))
  agents.noteReviewed.set(records.noteReviewed)
}

interface SessionColumns {
  readonly agentKind: StoredAgentKind
  readonly providerId: string | null
  readonly model: string | null
}
