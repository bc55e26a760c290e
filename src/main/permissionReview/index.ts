import { permissionReviewChannels } from '@marnu/maker-shared/channels'
import type { PermissionRequest } from '@marnu/maker-shared/interactions'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import type { PermissionReview, ReviewedCall } from '../agents/types'
import { errorText } from '../foundation/errorCode'
import type { CaptureOwner } from '../foundation/ownerWork'
import type { Router } from '../foundation/router'
import type { Logger } from '../foundation/types'
import type { RequestText, SessionModel } from '../providers'
import { actionsOf } from './actions'
import { BlockedActions } from './blockedActions'
import { missingReviewEvidence } from './evidence'
import { attemptReview } from './model/attempt'
import { judgeByRules } from './rules'
import { StandingPermissions } from './standing'
import type { ReviewedAction } from './types'
import { readUserWords } from './userWords'

export interface PermissionReviewOptions {
  readonly userDataDir: string
  readonly router: Pick<Router, 'serve'>
  readonly captureOwner: CaptureOwner
  readonly requestText: RequestText
  /** Whose conversation it is. */
  readonly readSessionModel: (sessionId: string) => Promise<SessionModel | undefined>
  /** In which a model gives its reasons. */
  readonly language: () => string
  readonly log: Pick<Logger, 'info' | 'warn'>
}

export interface PermissionReviewer {
  review(request: PermissionRequest, call: ReviewedCall): Promise<PermissionReview>
  forgetSession(sessionId: string): void
  dispose(): void
}

const NO_VERDICT: PermissionReview = { verdict: 'ask', ground: 'no-verdict' }

/**
 * Judges in the user's place what an agent wants to do: what the rules know to be harmless runs, what is always the
 * user's decision is asked, and a model judges what lies between. Without a verdict the user is asked.
 */
export function createPermissionReview(options: PermissionReviewOptions): PermissionReviewer {
  const { captureOwner, router, log } = options
  const standing = new StandingPermissions(options.userDataDir)
  const blocked = new Map<string, BlockedActions>()
  const { list, takeBack } = permissionReviewChannels.standingPermissions
  const stopServing = router.serve(
    { list, takeBack },
    {
      list: () => standing.list(),
      takeBack(_caller, id) {
        if (!standing.list().some((one) => one.id === id)) throwIpcError('NOT_FOUND', 'this is not allowed any more')
        standing.takeBack(String(id))
        return standing.list()
      },
    },
  )

  async function review(request: PermissionRequest, call: ReviewedCall): Promise<PermissionReview> {
    const actions = actionsOf(request, call)
    const verdicts = actions.map((action) => judgeByRules(action, call))
    if (verdicts.some((verdict) => verdict?.ground === 'always-asked')) return { verdict: 'ask', ground: 'always-asked' }
    if (call.isFree) return { verdict: 'allow', ground: 'harmless' }
    const missing = actions.map(missingReviewEvidence).find(Boolean)
    if (missing) return { verdict: 'ask', ground: 'unclear', reason: missing }
    const allowed = verdicts.flatMap((verdict) => (verdict?.verdict === 'allow' ? [verdict] : []))
    if (allowed.length === actions.length) {
      return allowed.find(({ ground }) => ground !== 'harmless') ?? { verdict: 'allow', ground: 'harmless' }
    }
    const always = alwaysFor(request, call, actions)
    if (standing.has(always.permission)) return { verdict: 'allow', ground: 'standing' }
    const answer = verdicts.some((verdict) => verdict?.verdict === 'ask')
      ? ({ verdict: 'ask', ground: 'unclear' } as const)
      : await judgeByModel(actions, call)
    return answer.verdict === 'ask' ? { ...answer, always: always.offer } : answer
  }

  async function judgeByModel(actions: readonly ReviewedAction[], call: ReviewedCall): Promise<PermissionReview> {
    const { sessionId, signal } = call
    const { db } = captureOwner()
    const [said, session] = await Promise.all([readUserWords(db, sessionId), options.readSessionModel(sessionId)])
    if (!session) return NO_VERDICT
    const memory = blocked.get(sessionId) ?? new BlockedActions()
    blocked.set(sessionId, memory)
    memory.noteWordsOf(said.lastSaidAt)
    const before = memory.find(actions)
    if (before) return { verdict: 'block', ground: 'model', ...(before.reason && { reason: before.reason }) }

    const { workingDir, writableDirs, extraDirs } = call
    const workspace = { workingDir, writableDirs, extraDirs }
    const reviewed = { said: said.text, actions, workspace, blockedBefore: memory.preceding }
    const language = options.language()
    const decision = await attemptReview({ ...options, reviewed, session, language, signal })
    if (!decision) return NO_VERDICT
    // The user may have said something else meanwhile.
    const isOutdated = (await readUserWords(db, sessionId)).lastSaidAt !== said.lastSaidAt
    if (isOutdated) return NO_VERDICT
    const { verdict, reason } = decision
    // Who has not heard everything can't say that it goes against the user's words.
    if (verdict === 'block' && said.isIncomplete) return { ...decision, verdict: 'ask', ground: 'model' }
    if (verdict === 'block') memory.record({ actions, reason })
    return { ...decision, ground: 'model' }
  }

  /** Exactly this, in this folder. */
  function alwaysFor(request: PermissionRequest, { workingDir }: ReviewedCall, actions: readonly ReviewedAction[]) {
    const { toolName, content } = describeAlways(request.toolName, actions)
    const permission = { folder: workingDir, toolName, ...(content !== undefined && { content }) }
    const rule = { toolName, ...(content !== undefined && { ruleContent: content }) }
    const grant = { type: 'addRules', behavior: 'allow', destination: 'marnu', rules: [rule] } as const
    return { permission, offer: { grant, keep: () => standing.add(permission) } }
  }

  return {
    async review(request, call) {
      try {
        const answer = await review(request, call)
        const { verdict, ground } = answer
        if (!call.isFree) log.info('permission reviewed', { sessionId: call.sessionId, verdict, ground })
        return answer
      } catch (error) {
        log.warn('a permission could not be reviewed', { sessionId: call.sessionId, error: errorText(error) })
        return NO_VERDICT
      }
    },
    forgetSession: (sessionId) => void blocked.delete(sessionId),
    dispose: stopServing,
  }
}

/** Commands have the same name whichever agent runs them, so that what is allowed for good holds for all. */
function describeAlways(toolName: string, actions: readonly ReviewedAction[]) {
  const [action] = actions
  if (action?.kind === 'exec') return { toolName: 'Bash', content: action.command }
  if (action?.kind === 'file-write') return { toolName: 'Edit', content: pathsOf(actions).join('\n') }
  if (action?.kind === 'read') return { toolName: 'Read', content: action.path ?? '.' }
  return { toolName, content: action?.kind === 'network' ? action.target : undefined }
}

const pathsOf = (actions: readonly ReviewedAction[]) =>
  actions.flatMap((action) => (action.kind === 'file-write' ? [action.path] : []))
