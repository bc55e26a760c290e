import { BoundedMap } from '@marnu/maker-shared/boundedMap'
import type { PermissionRequest } from '@marnu/maker-shared/interactions'
import type { PermissionReview, ReviewedCall } from '../agents/types'
import type { CaptureOwner } from '../foundation/ownerWork'
import type { Router } from '../foundation/router'
import type { Logger } from '../foundation/types'
import type { RequestText, SessionModel } from '../providers'
import { repositoryPrograms } from '../workspace'
import { actionsOf } from './actions'
import { PLANS_AHEAD } from './actions/claude'
import { alwaysFor, offerAlways } from './always'
import { BlockedActions } from './blockedActions'
import { attemptReview } from './model/attempt'
import { missingReviewEvidence } from './reviewEvidence'
import { createRuleThread } from './ruleThread'
import { StandingPermissions } from './standing'
import { serveStandingPermissions } from './standingRequests'
import type { ReviewedAction } from './types'
import { readUserWords } from './userWords'

export { actionsOf } from './actions'

export interface PermissionReviewOptions {
  /** What one owner has allowed holds for nobody else. */
  readonly ownerDir: string
  readonly workersDir: string
  readonly router: Pick<Router, 'serve'>
  readonly captureOwner: CaptureOwner
  readonly requestText: RequestText
  /** Whose conversation it is. */
  readonly readSessionModel: (sessionId: string) => Promise<SessionModel | undefined>
  /** Whether the user has asked for what runs in a session, and not somebody else. */
  readonly isAskedFor: (sessionId: string) => boolean
  /** In which a model gives its reasons. */
  readonly language: () => string
  readonly log: Pick<Logger, 'info'>
  /** Claude Code sees only after a while that its own rules have changed. */
  readonly onClaudeRuleRemoved: () => void
}

export interface PermissionReviewer {
  review(request: PermissionRequest, call: ReviewedCall): Promise<PermissionReview>
  dispose(): void
}

/** With blocked actions that are remembered. */
const MAX_SESSIONS = 100
const NO_VERDICT: PermissionReview = { verdict: 'ask', ground: 'no-verdict' }
const UNCLEAR: PermissionReview = { verdict: 'ask', ground: 'unclear' }
const HARMLESS: PermissionReview = { verdict: 'allow', ground: 'harmless' }
const RUNS_LATER: PermissionReview = { verdict: 'ask', ground: 'always-asked', about: 'runs-later' }

/**
 * Judges in the user's place what an agent wants to do: what the rules know to be harmless runs, what is always the
 * user's decision is asked, and a model judges what lies between. Without a verdict the user is asked.
 */
export function createPermissionReview(options: PermissionReviewOptions): PermissionReviewer {
  const { captureOwner, router, log } = options
  const standing = new StandingPermissions(options.ownerDir)
  const blocked = new BoundedMap<string, BlockedActions>(MAX_SESSIONS)
  const rules = createRuleThread(options.workersDir)
  const stopServing = serveStandingPermissions(router, captureOwner, standing, options.onClaudeRuleRemoved)

  async function review(request: PermissionRequest, call: ReviewedCall): Promise<PermissionReview> {
    if (call.trust && call.trust !== 'own' && PLANS_AHEAD.has(request.toolName)) return RUNS_LATER
    const actions = actionsOf(request, call)
    const verdicts = await judge(actions, call)
    // Nothing is allowed to others for good.
    const findAllowable = () => (call.trust === 'others' ? undefined : alwaysFor(request, call, actions))
    const always = verdicts.find((verdict) => verdict?.ground === 'always-asked')
    if (always) {
      const { programs: _, ...answer } = always
      if (answer.about !== 'secrets-in-reach') return answer
      const allowable = findAllowable()
      if (allowable && standing.has(allowable)) return { verdict: 'allow', ground: 'standing' }
      return { ...answer, ...(allowable && { always: offerAlways(allowable, standing) }) }
    }
    // What the user has let the program do by itself, was not for others.
    if (call.isFree && call.trust === 'others') {
      return verdicts.every((verdict) => verdict?.ground === 'harmless') ? HARMLESS : UNCLEAR
    }
    const missing = actions.map(missingReviewEvidence).find(Boolean)
    // Of a command that is too long, nobody knows what else it does.
    if (call.isFree && !(missing && actions.some(({ kind }) => kind === 'exec'))) {
      return HARMLESS
    }
    if (missing) return { ...UNCLEAR, reason: missing }
    const allowed = verdicts.flatMap((verdict) => (verdict?.verdict === 'allow' ? [verdict] : []))
    if (allowed.length === actions.length) {
      const change = allowed.find(({ ground }) => ground !== 'harmless')
      return change && call.isPlanning ? UNCLEAR : (change ?? HARMLESS)
    }
    const allowable = findAllowable()
    if (allowable && standing.has(allowable)) return { verdict: 'allow', ground: 'standing' }
    const isUnclear = verdicts.some((verdict) => verdict?.verdict === 'ask')
    const answer: PermissionReview = isUnclear ? UNCLEAR : await judgeByModel(actions, call)
    return answer.verdict === 'ask' && allowable ? { ...answer, always: offerAlways(allowable, standing) } : answer
  }

  async function judge(actions: readonly ReviewedAction[], call: ReviewedCall) {
    const verdicts = await rules.judge(actions, call)
    // What is harmless follows from files that lie elsewhere.
    if (call.isOnHost) return verdicts.map((verdict) => (verdict?.verdict === 'allow' ? undefined : verdict))
    const programs = verdicts.flatMap((verdict) => verdict?.programs ?? [])
    if (!programs.length) return verdicts
    const answer = await repositoryPrograms.call({ folder: call.workingDir, programs }).catch(() => undefined)
    // Git does without those that were refused, or left out since nobody was there.
    return answer === undefined ? verdicts : rules.judge(actions, { ...call, allowsGitPrograms: true })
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
    const { text, isIncomplete } = said
    const { isPlanning = false } = call
    const isUnasked = !options.isAskedFor(sessionId)
    const about = { isIncomplete, isPlanning, isUnasked, blockedBefore: memory.preceding }
    const reviewed = { said: text, ...about, actions, workspace }
    const language = options.language()
    // An agent's own reviewer knows nothing of plans, nor of others than the user.
    const own = isPlanning || isUnasked ? null : await call.askOwnReviewer?.(said, signal)
    const decision = own ?? (await attemptReview({ ...options, reviewed, session, language, signal }))
    if (!decision) return NO_VERDICT
    // The user may have said something else meanwhile.
    const isOutdated = (await readUserWords(db, sessionId)).lastSaidAt !== said.lastSaidAt
    if (isOutdated) return NO_VERDICT
    const { verdict, reason } = decision
    // Who has not heard everything can't say that it goes against the user's words.
    if (verdict === 'block' && said.isIncomplete) return { ...decision, verdict: 'ask', ground: 'model' }
    if (verdict === 'block') memory.record({ actions, reason })
    return { ...decision, ground: own ? 'agent' : 'model' }
  }

  return {
    async review(request, call) {
      const answer = await review(request, call)
      const { verdict, ground } = answer
      if (!call.isFree) log.info('permission reviewed', { sessionId: call.sessionId, verdict, ground })
      return answer
    },
    dispose() {
      stopServing()
      rules.dispose()
    },
  }
}
