import { randomUUID } from 'node:crypto'
import type { TurnRights } from '@marnu/maker-shared/authority'
import type { InteractionDecision, PermissionRequest, PermissionUpdate } from '@marnu/maker-shared/interactions'
import { rulesOfMode } from '@marnu/maker-shared/permissionModes'
import { followReview, type NoteReviewed, type ReviewPermission } from '../../agents/types'
import type { CaptureOwner } from '../../foundation/ownerWork'
import type { SessionRecords } from '../../sessions'
import type { ToolCaller } from './types'

interface CallingTurn extends TurnRights {
  /** One life of the session's process, and which of its turns. */
  readonly instanceId: string
  readonly turn: number
}

export interface ConsentDeps {
  readonly captureOwner: CaptureOwner
  readonly questions: Pick<SessionRecords['questions'], 'ask' | 'dismiss'>
  /** Of the turn that runs in a session; nothing when none does. */
  readonly rightsOf: (sessionId: string) => CallingTurn | undefined
}

/** Who judges in the user's place, in the mode for it. */
export interface ConsentReview {
  readonly review: ReviewPermission
  readonly note: NoteReviewed
}

interface Manner {
  /** While the session makes a plan nothing is done, but for what the user is asked about, or what changes nothing. */
  readonly whilePlanning?: 'asked' | 'free'
  /** It only writes files of the session's folder: whoever lets agents edit there has allowed it. */
  readonly isEdit?: boolean
  /** Without one the user decides in that mode, too. */
  readonly reviewer?: ConsentReview
}

interface Act extends Pick<PermissionRequest, 'toolName' | 'input' | 'metadata'> {
  /** What "always" allows, each for itself: the tool, if nothing else is said. Nothing can't be allowed for good. */
  readonly rules?: NonNullable<PermissionUpdate['rules']>
}

export interface Refusal {
  readonly code: 'PLANNING' | 'PERMISSION_DENIED'
  /** Told to the agent. */
  readonly message: string
}

/** Nothing when the session may do it. An act that takes a while to describe is described only where its rights ask for it. */
export type ToolConsent = (
  caller: ToolCaller,
  act: Act | (() => Promise<Act>),
  signal?: AbortSignal,
) => Promise<Refusal | undefined>

const denied = (message = 'The user refused this.'): Refusal => ({ code: 'PERMISSION_DENIED', message })
const PLANNING: Refusal = {
  code: 'PLANNING',
  message: 'You are planning: only look at things until the user has approved the plan.',
}

/**
 * Whether a tool of the app may act, as a command of the shell may: by the rights of the turn. Agents ask nothing before
 * such a tool, so it asks here itself, in the caller's conversation.
 */
export function createToolConsent(deps: ConsentDeps, { whilePlanning, isEdit, reviewer }: Manner = {}): ToolConsent {
  const { captureOwner, questions, rightsOf } = deps
  const allowed = new Set<string>()

  /** The question goes with the call. */
  async function ask(
    sessionId: string,
    question: PermissionRequest,
    signal?: AbortSignal,
  ): Promise<InteractionDecision> {
    if (signal?.aborted) return { kind: 'permission', behavior: 'deny' }
    const withdraw = () => questions.dismiss(sessionId, question.requestId, 'server_request_resolved')
    signal?.addEventListener('abort', withdraw, { once: true })
    try {
      return await questions.ask(sessionId, question)
    } finally {
      signal?.removeEventListener('abort', withdraw)
    }
  }

  return async (caller, act, signal) => {
    const { sessionId, agentKind, workingDir } = caller
    if (!sessionId) return denied()
    const live = rightsOf(sessionId)
    if (live?.reach === 'words') return denied('Tools are turned off for this answer.')
    const stored = await captureOwner().db.queryOne<{ mode: string; planning: number }>(
      'SELECT permission_mode AS mode, plan_mode_enabled AS planning FROM sessions WHERE id = ?',
      [sessionId],
    )
    const isPlanning = stored?.planning === 1 && whilePlanning !== 'free'
    if (isPlanning && whilePlanning !== 'asked') return PLANNING
    const { edits, decides } = rulesOfMode(live?.reach ?? stored?.mode ?? '')
    const isFree = decides === 'nobody' || (isEdit && (edits || decides === 'reviewer'))
    if (isFree && !isPlanning) return undefined
    const { toolName, input, metadata, rules = [{ toolName }] } = typeof act === 'function' ? await act() : act

    // What the user always allows counts in the turns that he began, for a life of the session's process. In those of
    // others, such as another session's agent, only what he has said in that very turn.
    const isOwn = !live || (live.trust === 'own' && !live.isUnasked)
    const grants = rules.map((rule) => JSON.stringify([sessionId, live?.instanceId, isOwn || live.turn, rule]))
    if (grants.length && grants.every((grant) => allowed.has(grant))) return undefined

    const request = {
      kind: 'permission',
      requestId: randomUUID(),
      toolName,
      input,
      ...(metadata && { metadata }),
    } as const
    if (decides !== 'reviewer' || !reviewer) {
      const lasting = { type: 'addRules', behavior: 'allow', rules, destination: 'session' } as const
      const answer = await ask(sessionId, { ...request, ...(rules.length && { suggestions: [lasting] }) }, signal)
      if (!isAllowed(answer)) return denied()
      if (answer.permissionUpdates?.length) for (const grant of grants) allowed.add(grant)
      return undefined
    }
    const places = { workingDir, writableDirs: [], extraDirs: [], cwd: null }
    const call = { sessionId, agentKind, ...places, isOwnTool: true, signal: signal ?? new AbortController().signal }
    const review = await reviewer.review(request, call)
    const answer = await followReview(request, review, {
      note: (decision) => reviewer.note(sessionId, request, decision),
      ask: (question) => ask(sessionId, question, signal),
    })
    if (isAllowed(answer)) return undefined
    return denied(review.verdict === 'block' ? review.reason : undefined)
  }
}

const isAllowed = (answer: InteractionDecision) => answer.kind === 'permission' && answer.behavior === 'allow'
