import type { InteractionDecision, PermissionRequest, PermissionUpdate } from '@marnu/maker-shared/interactions'
import { rulesOfMode } from '@marnu/maker-shared/permissionModes'
import { isRecord, type JsonRecord, textOf } from '@marnu/maker-shared/records'
import { displayCommand } from '@marnu/maker-shared/toolCalls/shellWords'
import { runsInterpreter } from '../../foundation/commandInterpreters'
import { askForPermission, type CallToReview, type ReviewedQuestions } from '../shared/reviewedQuestions'
import { type RequestId, UnknownRequestError } from './appServer/appServerClient'
import type { CodexFileChange } from './appServer/protocol'
import type { CodexReviewer } from './ownReviewer'
import { askForChanges, askForCommand } from './permissionQuestions'
import { type CodexQuestion, normalizeRequestUserInputQuestions, responseFromAskUserAnswers } from './questions'
import { IS_CODE } from './sandbox/judgedCalls'
import { fillForm, MAX_ROUNDS, readForm } from './serverForms'

export interface ServerRequestContext extends ReviewedQuestions {
  /** Nothing may be allowed: a review only looks, and a turn that was stopped does nothing more. */
  readonly refusesAll: () => boolean
  /** The user has allowed this call already. */
  readonly isAllowed: (itemId: unknown) => boolean
  readonly ownReviewer: () => CodexReviewer | undefined
  /** What a reviewer has to know of whatever is asked in this session. */
  readonly describeSession: () => Omit<CallToReview, 'cwd'>
  /** Codex names only the item when it asks about changes. */
  readonly changesOf: (itemId: string) => readonly CodexFileChange[]
  /** The user has said why not; Codex' own refusal has no room for it. */
  readonly onReason: (reason: string) => void
  /** Shows a page in the user's browser. False when it could not be opened. */
  readonly openAddress: (address: string) => Promise<boolean>
}

type Answer = (context: Context, params: JsonRecord, requestId: string) => Promise<unknown>

interface Context extends ServerRequestContext {
  /** What the user has allowed for the session. Codex would keep it as long as its thread is open. */
  readonly grants: Set<string>
}

/** Answers what Codex asks in the middle of a turn. */
export class ServerRequests {
  readonly #context: Context
  /** Those that wait, by Codex' id. */
  readonly #open = new Map<RequestId, string>()

  constructor(context: ServerRequestContext) {
    this.#context = { ...context, grants: new Set() }
  }

  /** Under a narrower mode the user decides anew. */
  forgetGrants(): void {
    this.#context.grants.clear()
  }

  async answer(method: string, params: JsonRecord, id: RequestId): Promise<unknown> {
    // Nobody is asked twice about the same command.
    if (method === COMMAND_APPROVAL && !params.networkApprovalContext && this.#context.isAllowed(params.itemId)) {
      return { decision: this.#context.refusesAll() ? 'decline' : 'accept' }
    }
    const answer = ANSWERS[method]
    if (!answer) throw new UnknownRequestError(method)
    // Some models number their calls anew in each answer.
    const requestId = `${params.turnId ?? 'thread'}:${id}`
    this.#open.set(id, requestId)
    try {
      return await answer(this.#context, params, requestId)
    } finally {
      this.#open.delete(id)
    }
  }

  /** Codex needs no answer any more. */
  withdraw(id: unknown): void {
    const requestId = this.#open.get(id as RequestId)
    if (!requestId) return
    for (let round = 1; round <= MAX_ROUNDS; round++) {
      this.#context.interactions.dismiss(formRequestId(requestId, round), 'server_request_resolved')
    }
  }
}

const COMMAND_APPROVAL = 'item/commandExecution/requestApproval'
/** Each question needs an id of its own. */
const formRequestId = (requestId: string, round: number) => (round > 1 ? `${requestId}:${round}` : requestId)

const ANSWERS: Readonly<Record<string, Answer>> = {
  async [COMMAND_APPROVAL](context, params, requestId) {
    const { cwd, reason, itemId, kind } = params
    const wrapped = textOf(params.command)
    const command = wrapped && displayCommand(wrapped)
    const host = isRecord(params.networkApprovalContext) ? textOf(params.networkApprovalContext.host) : undefined
    const network = host && `Connect to ${host}`
    const request: PermissionRequest = {
      ...askForCommand(command ?? network ?? '', { ...(textOf(cwd) && { cwd }), ...(!command && host && { host }) }),
      requestId,
      toolUseId: String(itemId),
      ...describe(reason ?? network),
      ...(command && !runsInterpreter(command) && { suggestions: [sessionRule('Bash', command)] }),
    }
    const place = cwd === undefined || cwd === null ? context.describeSession().workingDir : (textOf(cwd) ?? null)
    // What is typed into a running program is no command of its own.
    const isCommand = command && wrapped && kind !== 'writeStdin'
    const decision = await askPermission(context, request, {
      cwd: place,
      ...(isCommand && { command: wrapped }),
      ...(isCommand &&
        place !== null && {
          askOwnReviewer: async (said, signal) =>
            (await context.ownReviewer()?.judge(command, place, said, signal)) ?? null,
        }),
    })
    return { decision }
  },

  async 'item/fileChange/requestApproval'(context, { itemId, reason, grantRoot }, requestId) {
    const changes = context.changesOf(String(itemId))
    const root = textOf(grantRoot)
    const decision = await askPermission(context, {
      ...askForChanges(changes),
      requestId,
      toolUseId: String(itemId),
      ...describe(reason),
      suggestions: root
        ? [{ type: 'addDirectories', directories: [root], destination: 'session' }]
        : changes.map(({ path }) => sessionRule('Edit', path)),
    })
    return { decision }
  },

  async 'item/permissions/requestApproval'(context, { itemId, permissions, reason }, requestId) {
    const decision = await askPermission(context, {
      kind: 'permission',
      requestId,
      toolUseId: String(itemId),
      toolName: 'permissions',
      input: { permissions },
      title: 'Allow Codex to use these permissions?',
      ...describe(reason),
      suggestions: [sessionRule('permissions', JSON.stringify(permissions))],
    })
    return { permissions: decision === 'decline' ? {} : permissions, scope: 'turn' }
  },

  async 'item/tool/requestUserInput'(context, { questions, itemId }, requestId) {
    const asked = normalizeRequestUserInputQuestions(questions)
    return responseFromAskUserAnswers(asked, await askQuestions(context, asked, requestId, itemId))
  },

  /** A server of tools asks: for a permission, for something to be opened, or for values. */
  async 'mcpServer/elicitation/request'(context, params, requestId) {
    const { message, title, url, serverName, requestedSchema, _meta: about } = params
    if (isRecord(about) && about.codex_approval_kind === 'mcp_tool_call') {
      return approveToolCall(context, params, about, requestId)
    }
    const form = readForm(requestedSchema)
    if (form.length) {
      const about = [textOf(serverName), textOf(message) ?? textOf(title)].filter(Boolean).join(': ')
      const values = await fillForm(form, about, async (questions, round) => {
        const decision = await askQuestions(context, questions, formRequestId(requestId, round), undefined)
        if (decision.kind !== 'ask_user_question' || decision.dismissed) return undefined
        const { answers } = responseFromAskUserAnswers(questions, decision)
        return Object.fromEntries(questions.map(({ id }) => [id, answers[id]?.answers ?? []]))
      })
      return { action: values ? 'accept' : 'decline', content: values ?? {}, _meta: null }
    }
    const address = textOf(url)
    const request: PermissionRequest = {
      kind: 'permission',
      requestId,
      toolName: `mcp:${serverName}`,
      input: { ...(address && { url: address }) },
      title: textOf(message) ?? textOf(title) ?? `${serverName} asks for a permission.`,
      ...describe(message),
    }
    if (address) return { action: await openForUser(context, request, address), content: null, _meta: null }
    const isAllowed = (await askPermission(context, request)) !== 'decline'
    return { action: isAllowed ? 'accept' : 'decline', content: isAllowed ? {} : null, _meta: null }
  },
}

/** Codex itself asks in a server's name whether one of its tools may run. */
async function approveToolCall(
  context: Context,
  { message, serverName }: JsonRecord,
  { tool_name: tool, tool_params: input, persist }: JsonRecord,
  requestId: string,
) {
  const toolName = `mcp:${serverName}:${tool}`
  const canLast = Array.isArray(persist) && persist.includes('session')
  const decision = await askPermission(context, {
    kind: 'permission',
    requestId,
    toolName,
    input: isRecord(input) ? input : {},
    title: textOf(message) ?? `Allow ${serverName} to run ${tool}?`,
    ...(canLast && { suggestions: [sessionRule(toolName)] }),
  })
  if (decision === 'decline') return { action: 'decline', content: null, _meta: null }
  return { action: 'accept', content: {}, _meta: null }
}

/** No mode and no reviewer sends the user to a page that a server has chosen. */
async function openForUser(
  { interactions, refusesAll, openAddress }: ServerRequestContext,
  request: PermissionRequest,
  address: string,
): Promise<'accept' | 'decline' | 'cancel'> {
  if (refusesAll()) return 'decline'
  const decision = await interactions.ask(request, { mustAsk: true })
  if (decision.kind !== 'permission' || decision.behavior !== 'allow' || refusesAll()) return 'decline'
  return (await openAddress(address)) ? 'accept' : 'cancel'
}

const describe = (reason: unknown) => {
  const text = textOf(reason)
  return text ? { description: text, metadata: { reason: text } } : {}
}

const sessionRule = (toolName: string, ruleContent?: string): PermissionUpdate => ({
  type: 'addRules',
  behavior: 'allow',
  destination: 'session',
  rules: [{ toolName, ...(ruleContent !== undefined && { ruleContent }) }],
})

async function askPermission(
  context: Context,
  request: PermissionRequest,
  call: Partial<CallToReview> = {},
): Promise<'accept' | 'decline'> {
  if (context.refusesAll()) return 'decline'
  const grants = grantsFor(request)
  // In turns of others nothing counts that was allowed before.
  const isGranted =
    context.trust() !== 'others' && grants.length > 0 && grants.every((grant) => context.grants.has(grant))
  if (isGranted || rulesOfMode(context.mode()).decides === 'nobody') return 'accept'
  const session = context.describeSession()
  const decision = await askForPermission(context, request, { ...session, cwd: session.workingDir, ...call })
  if (decision.kind !== 'permission' || context.refusesAll()) return 'decline'
  if (decision.behavior === 'allow') {
    if (decision.permissionUpdates?.length) for (const grant of grants) context.grants.add(grant)
    return 'accept'
  }
  if (decision.reason && !IS_CODE.test(decision.reason)) context.onReason(decision.reason)
  return 'decline'
}

/** The same request in the same place. */
const grantsFor = ({ suggestions = [], input }: PermissionRequest) =>
  suggestions.map((suggestion) => JSON.stringify([suggestion, input.cwd ?? null, input.host ?? null]))

async function askQuestions(
  { interactions, refusesAll }: ServerRequestContext,
  questions: readonly CodexQuestion[],
  requestId: string,
  itemId: unknown,
): Promise<InteractionDecision> {
  if (refusesAll()) return { kind: 'ask_user_question', answers: {}, dismissed: true }
  const toolUseId = textOf(itemId)
  return interactions.ask({ kind: 'ask_user_question', requestId, questions, ...(toolUseId && { toolUseId }) })
}
