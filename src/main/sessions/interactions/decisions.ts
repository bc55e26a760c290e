import type {
  InteractionDecision,
  InteractionRequest,
  PermissionUpdate,
  UserQuestionRequest,
} from '@marnu/maker-shared/interactions'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { requireBoolean, requireEnum, requireObject, requireString } from '../../foundation/arguments'

const text = { allowEmpty: true } as const

/** The answer to this request as a page sent it. */
export function parseDecision(request: InteractionRequest, value: unknown): InteractionDecision {
  const given = requireObject(value, 'decision')
  if (given.kind !== request.kind) throwIpcError('INVALID_PARAMS', `decision.kind must be ${request.kind}`)
  const dismissed = given.dismissed !== undefined && requireBoolean(given.dismissed, 'decision.dismissed')
  if (request.kind === 'ask_user_question') {
    const answers = Object.entries(requireObject(given.answers, 'decision.answers'))
    const texts = answers.map(([question, answer]) => [question, requireString(answer, 'answer', text)])
    return { kind: request.kind, answers: Object.fromEntries(texts), ...(dismissed && { dismissed }) }
  }
  const behavior = requireEnum(given.behavior, ['allow', 'deny'], 'decision.behavior')
  if (request.kind === 'input_handoff' && request.program && behavior === 'allow') {
    throwIpcError('PERMISSION_DENIED', 'what a program asks for is typed in the app itself')
  }
  if (request.kind === 'folder_trust' || request.kind === 'input_handoff') return { kind: request.kind, behavior }
  if (request.kind === 'plugin_setup') {
    // What the plug-in needs is typed at the desk, and reaches the store of its keys alone.
    if (behavior === 'allow') throwIpcError('PERMISSION_DENIED', 'a plug-in is set up in the app itself')
    return { kind: request.kind, behavior }
  }
  const reason = given.reason === undefined ? undefined : requireString(given.reason, 'decision.reason', text)
  if (request.kind === 'plan_review') {
    return { kind: request.kind, behavior, ...(reason && { reason }), ...(dismissed && { dismissed }) }
  }
  if (behavior === 'deny') return { kind: request.kind, behavior, ...(reason && { reason }) }
  const { updatedInput, permissionUpdates } = given
  return {
    kind: request.kind,
    behavior,
    ...(updatedInput !== undefined && { updatedInput: requireObject(updatedInput, 'decision.updatedInput') }),
    ...(permissionUpdates !== undefined && { permissionUpdates: parsePermissionUpdates(permissionUpdates) }),
  }
}

function parsePermissionUpdates(value: unknown): PermissionUpdate[] {
  if (!Array.isArray(value)) throwIpcError('INVALID_PARAMS', 'decision.permissionUpdates must be a list')
  return value.map((update: unknown) => {
    const given = requireObject(update, 'permission update')
    return { ...given, type: requireString(given.type, 'permission update type') }
  })
}

/**
 * What a turn gets when nobody will answer any more. Only the user himself can trust a folder or type a password or key: no
 * mode and no agent does that for him.
 */
export function decisionWithoutAnswer(
  request: InteractionRequest,
  reason: string,
  resolvedAs: 'allow' | 'deny',
): InteractionDecision {
  if (request.kind === 'ask_user_question') return { kind: request.kind, answers: {}, dismissed: true }
  if (request.kind === 'folder_trust' || request.kind === 'input_handoff' || request.kind === 'plugin_setup') {
    return { kind: request.kind, behavior: 'deny', reason }
  }
  if (resolvedAs === 'allow') return { kind: request.kind, behavior: 'allow' }
  if (request.kind === 'plan_review') return { kind: request.kind, behavior: 'deny', reason, dismissed: true }
  return { kind: request.kind, behavior: 'deny', reason }
}

/** Stands for an answer that no row may hold. */
const SECRET_ANSWER = '••••••'

/** The fields of a question's or a plan's row that the answer changes. */
export function storedDecision(request: InteractionRequest, decision: InteractionDecision) {
  if (decision.kind === 'ask_user_question' && request.kind === 'ask_user_question') {
    return { status: decision.dismissed ? 'dismissed' : 'answered', answers: withoutSecrets(request, decision.answers) }
  }
  if (decision.kind !== 'plan_review') return {}
  const status = decision.behavior === 'allow' ? 'approved' : 'rejected'
  return { status: decision.dismissed ? 'dismissed' : status, feedback: decision.reason ?? null }
}

function withoutSecrets({ questions }: UserQuestionRequest, answers: Readonly<Record<string, string>>) {
  const secrets = new Set(questions.flatMap(({ isSecret, question, id }) => (isSecret ? [question, id] : [])))
  const known = new Set(questions.flatMap(({ question, id }) => [question, id]))
  const hasSecret = secrets.size > 0
  return Object.fromEntries(
    Object.entries(answers).map(([question, answer]) => {
      // An answer that fits no question may belong to the secret one.
      const isSecret = secrets.has(question) || (hasSecret && !known.has(question))
      return [question, isSecret ? SECRET_ANSWER : answer]
    }),
  )
}
