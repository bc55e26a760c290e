import type { InteractionDecision, PermissionRequest, PermissionUpdate } from '@marnu/maker-shared/interactions'
import { isRecord, type JsonRecord, textOf } from '@marnu/maker-shared/records'
import { displayCommand } from '@marnu/maker-shared/toolCalls/shellWords'
import { runsInterpreter } from '../../foundation/commandInterpreters'
import { askForPermission, type CallToReview, type ReviewedQuestions } from '../shared/reviewedQuestions'
import { type RequestId, UnknownRequestError } from './appServer/appServerClient'
import type { CodexFileChange } from './appServer/protocol'
import type { CodexReviewer } from './ownReviewer'
import { type CodexQuestion, normalizeRequestUserInputQuestions, responseFromAskUserAnswers } from './questions'
import { COMMAND_TOOL, FILE_TOOL } from './toolCalls'

export interface ServerRequestContext extends ReviewedQuestions {
  /** Nothing may be allowed: a review only looks, and a turn that was stopped does nothing more. */
  readonly refusesAll: () => boolean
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

type Answer = (context: ServerRequestContext, params: JsonRecord, requestId: string) => Promise<unknown>

/** Answers what Codex asks in the middle of a turn. */
export class ServerRequests {
  readonly #context: ServerRequestContext
  /** Those that wait, by Codex' id. */
  readonly #open = new Map<RequestId, string>()

  constructor(context: ServerRequestContext) {
    this.#context = context
  }

  async answer(method: string, params: JsonRecord, id: RequestId): Promise<unknown> {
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
    if (requestId) this.#context.interactions.dismiss(requestId, 'server_request_resolved')
  }
}

const ANSWERS: Readonly<Record<string, Answer>> = {
  async 'item/commandExecution/requestApproval'(context, params, requestId) {
    const { cwd, reason, itemId, kind } = params
    const wrapped = textOf(params.command)
    const command = wrapped && displayCommand(wrapped)
    const host = isRecord(params.networkApprovalContext) ? textOf(params.networkApprovalContext.host) : undefined
    const network = host && `Connect to ${host}`
    const request: PermissionRequest = {
      kind: 'permission',
      requestId,
      toolUseId: String(itemId),
      toolName: COMMAND_TOOL,
      input: { command: command ?? network ?? '', ...(textOf(cwd) && { cwd }), ...(!command && host && { host }) },
      title: 'Allow Codex to run this command?',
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
      kind: 'permission',
      requestId,
      toolUseId: String(itemId),
      toolName: FILE_TOOL,
      input: { changes },
      title: 'Allow Codex to change these files?',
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
    const scope = decision === 'acceptForSession' ? 'session' : 'turn'
    return { permissions: decision === 'decline' ? {} : permissions, scope }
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
    const fields = isRecord(requestedSchema) && isRecord(requestedSchema.properties) ? requestedSchema.properties : {}
    const asked = Object.entries(fields).map(([id, field]) => fieldQuestion(id, field))
    if (asked.length) {
      const { answers } = responseFromAskUserAnswers(asked, await askQuestions(context, asked, requestId, undefined))
      const given = asked.flatMap(({ id }) => {
        const values = answers[id]?.answers ?? []
        return values.length ? [[id, readField(fields[id], values)] as const] : []
      })
      return { action: given.length ? 'accept' : 'decline', content: Object.fromEntries(given), _meta: null }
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
  context: ServerRequestContext,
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
  return { action: 'accept', content: {}, _meta: decision === 'acceptForSession' ? { persist: 'session' } : null }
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
  context: ServerRequestContext,
  request: PermissionRequest,
  call: Partial<CallToReview> = {},
) {
  if (context.refusesAll()) return 'decline'
  if (context.mode() === 'bypassPermissions') return 'accept'
  const session = context.describeSession()
  const decision = await askForPermission(context, request, { ...session, cwd: session.workingDir, ...call })
  if (decision.kind !== 'permission' || context.refusesAll()) return 'decline'
  if (decision.behavior === 'allow') return decision.permissionUpdates?.length ? 'acceptForSession' : 'accept'
  if (decision.reason && !IS_CODE.test(decision.reason)) context.onReason(decision.reason)
  return 'decline'
}

/** The app's own reasons, as opposed to what a user writes. */
const IS_CODE = /^[a-zA-Z]+(?:_\w+)+$/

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

function fieldQuestion(id: string, field: unknown): CodexQuestion {
  const { title, description, type } = isRecord(field) ? field : {}
  const choices = choicesOf(field)
  return {
    id,
    header: textOf(title) ?? id,
    question: textOf(description) ?? textOf(title) ?? id,
    ...(choices.length && { options: choices.map(({ label }) => ({ label })) }),
    ...(type === 'array' && { multiSelect: true }),
  }
}

interface Choice {
  readonly value: string
  /** What the user sees of it. */
  readonly label: string
}

function choicesOf(field: unknown): readonly Choice[] {
  if (!isRecord(field)) return []
  const { type, items, enum: values, enumNames, oneOf, anyOf } = field
  if (type === 'boolean') return ['true', 'false'].map((value) => ({ value, label: value }))
  if (type === 'array') return choicesOf(items)
  const titled = oneOf ?? anyOf
  if (Array.isArray(titled)) {
    return titled
      .filter(isRecord)
      .map(({ const: value, title }) => ({ value: String(value), label: textOf(title) ?? String(value) }))
  }
  const names = Array.isArray(enumNames) ? enumNames : []
  return Array.isArray(values)
    ? values.map((value, index) => ({ value: String(value), label: textOf(names[index]) ?? String(value) }))
    : []
}

function readField(field: unknown, given: readonly string[]): unknown {
  const { type } = isRecord(field) ? field : {}
  const choices = choicesOf(field)
  if (type === 'array') return given.flatMap((answer) => readChosen(answer, choices))
  const [answer = ''] = given
  const value = choices.find(({ label }) => label === answer)?.value ?? answer
  if (type === 'boolean') return value === 'true'
  return type === 'number' || type === 'integer' ? Number(value) : value
}

/** Several labels come as one text, in the order of the question, and last what was typed. */
function readChosen(answer: string, choices: readonly Choice[]): readonly string[] {
  let rest = `${answer}, `
  const chosen = choices.flatMap(({ label, value }) => {
    if (!rest.startsWith(`${label}, `)) return []
    rest = rest.slice(label.length + 2)
    return value
  })
  return rest ? [...chosen, rest.slice(0, -2)] : chosen
}
