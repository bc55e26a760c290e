/*
 * Puts a model's judgement behind two hooks: one answers permission requests of agents, the other
 * decides about a suspected tool loop. Permission requests go through a part that is created on
 * demand for the current owner, while the loop hook imports its reviewer itself when called. The
 * loop hook reads the session's agent, provider and model with the same query that the part is
 * given. A permission review that fails falls back to asking.
 */
import { fromStoredAgentKind, type StoredAgentKind } from '@marnu/maker-shared/agentKinds'
import { permissionReviewChannels } from '@marnu/maker-shared/channels'
import type { RequestText, SessionModel } from '../providers'
import type { Core } from './core'
import type { Data } from './data'
import { createOnDemand } from './onDemand'
import type { Sessions } from './sessions'

/**
 * Verdicts of a small model in place of the user's: on what an agent asks in the automatic mode, and on turns that seem to
 * go round in circles. What they need loads with the first.
 */
export function connectPermissionReview(
  core: Core,
  { captureOwner }: Data,
  { agents, records, sessionHost, rightsOf }: Sessions,
  requestText: RequestText,
): void {
  const { accounts, router, texts } = core
  async function readSessionModel(sessionId: string): Promise<SessionModel | undefined> {
    const row = await captureOwner().db.queryOne<SessionColumns>(
      'SELECT agent_kind AS agentKind, provider_id AS providerId, model FROM sessions WHERE id = ?',
      [sessionId],
    )
    // A row without a model gives an empty string, while a missing row is passed on as it is, so
    // callers can tell an unknown session from one that has no model set.
    return row && { ...row, agentKind: fromStoredAgentKind(row.agentKind), model: row.model ?? '' }
  }
  const load = async () => {
    const { createPermissionReview } = await import('../permissionReview')
    return createPermissionReview({
      ownerDir: accounts.ownerScopedUserDataPath(),
      workersDir: core.shell.paths.workers,
      router,
      captureOwner,
      requestText,
      language: texts.getResolvedMainLocale,
      readSessionModel,
      // A session whose rights are unknown counts as asked for, because the negation of undefined
      // is true.
      isAskedFor: (sessionId) => !rightsOf(sessionId)?.isUnasked,
      log: core.log,
      onClaudeRuleRemoved: agents.noteTakenBack,
    })
  }
  const reviewer = createOnDemand(core)('permission review', permissionReviewChannels, load, { ofOwner: true })
  agents.reviewPermission.set(async (request, call) => {
    try {
      return await (await reviewer()).review(request, call)
    } catch (error) {
      // Reached when loading fails as well as when the review does, since both are awaited inside
      // the try. A failure therefore can't turn into an approval.
      core.log.warn('permissions are left to the user', { sessionId: call.sessionId, error })
      return { verdict: 'ask', ground: 'no-verdict' }
    }
  })
  agents.noteReviewed.set(records.noteReviewed)
  sessionHost.reviewToolLoop.set(async (loop, sessionId, signal) => {
    const session = await readSessionModel(sessionId)
    // Without a row there is no model to ask, so the loop ends. Errors of the query or the
    // reviewer are not caught here and reach the caller.
    if (!session) return 'stop'
    const { reviewToolLoop } = await import('../engine/toolLoop/loopReviewer')
    return reviewToolLoop(requestText, loop, session, signal)
  })
}

interface SessionColumns {
  readonly agentKind: StoredAgentKind
  readonly providerId: string | null
  readonly model: string | null
}
