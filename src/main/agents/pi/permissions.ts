import path from 'node:path'
import { resolveWriteTarget } from '@marnu/host-files/places'
import type { InteractionDecision, PermissionRequest, PermissionUpdate } from '@marnu/maker-shared/interactions'
import { rulesOfMode } from '@marnu/maker-shared/permissionModes'
import { isRecord, type JsonRecord, textOf } from '@marnu/maker-shared/records'
import { PI_SUBAGENT_TOOL_NAME } from '@marnu/maker-shared/subagents'
import { runsInterpreter } from '../../foundation/commandInterpreters'
import { isReviewSensitiveCredentialPath } from '../../foundation/sensitivePaths'
import { PLANNING_REFUSAL, writesDocuments } from '../shared/planGuard'
import { askForPermission, type CallToReview, mustAskUser, type ReviewedQuestions } from '../shared/reviewedQuestions'
import { ASK_TOOL, PLAN_TOOL } from './bridge'

/** A tool that pi is about to run. */
export interface PiToolCall {
  readonly toolName: string
  readonly toolCallId: string
  /** The tool that makes this call, when it is not the model itself. */
  readonly parentToolCallId?: string
  readonly input: JsonRecord
}

export type ToolAnswer =
  { readonly behavior: 'allow'; readonly input?: JsonRecord } | { readonly behavior: 'deny'; readonly reason: string }

/** What holds for a call at the moment in which it is made. */
export interface PiAccessRules {
  readonly mode: string
  readonly workingDir: string
  readonly extraDirs: readonly string[]
  readonly writableDirs: readonly string[]
  readonly isPlanning: boolean
  /** A session that may only read, whatever the user says. */
  readonly isReview: boolean
  readonly toolsDisabled: boolean
  /** Servers whose tools ask the user themselves. */
  readonly trustedServers: readonly string[]
}

const READING_TOOLS = new Set(['read', 'grep', 'find', 'ls'])
const WRITING_TOOLS = new Set(['edit', 'write'])
const SHELL_TOOLS = new Set(['bash', 'powershell'])
/** They ask the user themselves, or only lead to other tools, each of which is judged on its own. */
const FREE_TOOLS = new Set([ASK_TOOL, PLAN_TOOL, PI_SUBAGENT_TOOL_NAME, 'codemode', 'tool_search'])

/** The name under which the page knows a rule about reading a whole folder. */
const READ_RULE = 'Read'

const deny = (reason: string): ToolAnswer => ({ behavior: 'deny', reason })
const ALLOWED: ToolAnswer = { behavior: 'allow' }

export interface PermissionsOptions extends Omit<ReviewedQuestions, 'mode'> {
  readonly sessionId: string
  readonly rules: () => PiAccessRules
}

/** Answers pi, which asks before each tool and knows no rules of its own. */
export class PiPermissions {
  readonly #options: PermissionsOptions
  /** What the user has allowed for the rest of the session. */
  #grants: readonly PermissionUpdate[] = []

  constructor(options: PermissionsOptions) {
    this.#options = options
  }

  forgetGrants(): void {
    this.#grants = []
  }

  /** `interactions`: where the user is asked, if not among the questions of the session's own turn. */
  async answer(call: PiToolCall, requestId: string, interactions = this.#options.interactions): Promise<ToolAnswer> {
    const rules = this.#options.rules()
    const { toolName } = call
    if (rules.toolsDisabled) return deny('Tools are turned off for this answer.')
    const target = await targetOf(call, rules.workingDir)
    const isReading = READING_TOOLS.has(toolName)
    const isKnownPlace = target !== undefined && (await isWithin(target, rules, isReading))
    if (rules.isReview) {
      const isHidden = createKeyTest(await rootsOf(rules, true))
      const isNamedSoundly = !isReviewSensitiveCredentialPath(path.basename(textOf(call.input.path) ?? ''))
      return isReading && target !== undefined && isNamedSoundly && !isHidden(target)
        ? ALLOWED
        : deny('Marnu Review only permits read-only access to this task and its explicit artifacts.')
    }
    if (rules.isPlanning && (WRITING_TOOLS.has(toolName) || writesDocuments(toolName))) return deny(PLANNING_REFUSAL)
    const { edits, decides } = rulesOfMode(rules.mode)
    if (decides === 'nobody' || FREE_TOOLS.has(toolName)) return ALLOWED
    if (rules.trustedServers.some((server) => toolName.startsWith(`mcp__${server}__`))) return ALLOWED
    const isFree =
      (isKnownPlace && (isReading || (edits && WRITING_TOOLS.has(toolName)))) ||
      this.#isGranted(call, target, isKnownPlace)
    if (isFree && !(await this.#mustAsk(call, requestId, rules))) return ALLOWED
    const grant = grantFor(call, target, isKnownPlace)
    return this.#ask(call, requestId, { target, grant, rules, interactions })
  }

  /** Of what a search has found below a folder, all that a review may see. Each line begins with its file. */
  async withoutKeys(text: string, folder = '.'): Promise<string> {
    const rules = this.#options.rules()
    const isHidden = createKeyTest(await rootsOf(rules, true))
    const files = (line: string) => [...line.matchAll(/[:-]\d+[:-] /g)].map(({ index }) => line.slice(0, index))
    const base = path.resolve(rules.workingDir, folder)
    const lines = text.split('\n').filter((line) => !files(line).some((file) => isHidden(path.resolve(base, file))))
    return lines.join('\n')
  }

  #isGranted({ toolName, input }: PiToolCall, target: string | undefined, isKnownPlace: boolean): boolean {
    return this.#grants
      .flatMap(({ rules = [] }) => rules)
      .some((rule) => {
        if (READING_TOOLS.has(toolName)) {
          const folder = /^\/(.*)\/\*\*$/s.exec(rule.ruleContent ?? '')?.[1]
          return rule.toolName === READ_RULE && folder !== undefined && target !== undefined && isBelow(target, folder)
        }
        if (rule.toolName !== toolName) return false
        return SHELL_TOOLS.has(toolName)
          ? rule.ruleContent === input.command
          : isKnownPlace || !WRITING_TOOLS.has(toolName)
      })
  }

  /** What pi may do without asking can still be something that always is the user's decision. */
  #mustAsk({ toolName, input }: PiToolCall, requestId: string, rules: PiAccessRules): Promise<boolean> {
    const questions = { ...this.#options, mode: () => rules.mode }
    const request = { kind: 'permission', requestId, toolName, input } as const
    return mustAskUser(questions, request, { ...this.#describeCall(rules), signal: new AbortController().signal })
  }

  #describeCall({ workingDir, extraDirs, writableDirs, isPlanning }: PiAccessRules): CallToReview {
    // Each command of pi begins in the folder of the session.
    const folders = { workingDir, extraDirs, writableDirs, cwd: workingDir }
    return { sessionId: this.#options.sessionId, agentKind: 'pi', ...folders, isPlanning }
  }

  async #ask({ toolName, toolCallId, parentToolCallId, input }: PiToolCall, requestId: string, about: AskAbout) {
    const { target, grant, rules, interactions } = about
    const { workingDir } = rules
    const named = textOf(input.path)
    const isElsewhere = named && target && path.resolve(workingDir, named) !== target
    const request: PermissionRequest = {
      kind: 'permission',
      requestId,
      toolUseId: parentToolCallId ?? toolCallId,
      toolName,
      input,
      ...(grant && { suggestions: [grant] }),
      ...(isElsewhere && { metadata: { realPath: target } }),
    }
    const questions = { ...this.#options, interactions, mode: () => this.#options.rules().mode }
    const decision = await askForPermission(questions, request, this.#describeCall(rules))
    if (decision.kind !== 'permission' || decision.behavior === 'deny') {
      return deny(reasonOf(decision) || 'The user refused this.')
    }
    const { updatedInput, permissionUpdates = [] } = decision
    this.#grants = [...this.#grants, ...permissionUpdates]
    return updatedInput ? { ...ALLOWED, input: updatedInput } : ALLOWED
  }
}

interface AskAbout {
  readonly target: string | undefined
  readonly grant: PermissionUpdate | undefined
  readonly rules: PiAccessRules
  readonly interactions: ReviewedQuestions['interactions']
}

export const reasonOf = (decision: InteractionDecision) => ('reason' in decision ? decision.reason : undefined)

/** The file or folder that a tool would reach, links followed. */
async function targetOf({ toolName, input }: PiToolCall, workingDir: string): Promise<string | undefined> {
  if (!READING_TOOLS.has(toolName) && !WRITING_TOOLS.has(toolName)) return undefined
  const given = textOf(input.path)
  // pi reads these as the home folder, a mention and an address, and finds them elsewhere than they seem to be.
  if (given && /^(?:~|@|file:)/i.test(given)) return undefined
  return resolveWriteTarget(workingDir, given ?? '.')
}

async function isWithin(target: string, rules: PiAccessRules, isReading: boolean): Promise<boolean> {
  return (await rootsOf(rules, isReading)).some((root) => isBelow(target, root))
}

async function rootsOf({ workingDir, writableDirs, extraDirs }: PiAccessRules, isReading: boolean) {
  const folders = [workingDir, ...writableDirs, ...(isReading ? extraDirs : [])]
  const roots = await Promise.all(folders.map((folder) => resolveWriteTarget(workingDir, folder)))
  return roots.filter((root) => root !== undefined)
}

/** A review reads no keys and passwords. The folders themselves are the user's choice, whatever they are called. */
const createKeyTest = (roots: readonly string[]) => (file: string) =>
  !roots.some((root) => isBelow(file, root) && !isReviewSensitiveCredentialPath(path.relative(root, file)))

function isBelow(target: string, root: string): boolean {
  const way = path.relative(root, target)
  return way !== '..' && !way.startsWith(`..${path.sep}`) && !path.isAbsolute(way)
}

/** What "always" would mean for a call: this very command, this folder, or every use of the tool. */
function grantFor(
  { toolName, input }: PiToolCall,
  target: string | undefined,
  isKnownPlace: boolean,
): PermissionUpdate | undefined {
  if (READING_TOOLS.has(toolName)) {
    const folder = target && (toolName === 'read' ? path.dirname(target) : target)
    return folder ? sessionRule({ toolName: READ_RULE, ruleContent: `/${folder}/**` }) : undefined
  }
  const ruleContent = SHELL_TOOLS.has(toolName) ? textOf(input.command) : undefined
  if (ruleContent && runsInterpreter(ruleContent)) return undefined
  if (ruleContent) return sessionRule({ toolName, ruleContent })
  return isKnownPlace || !WRITING_TOOLS.has(toolName) ? sessionRule({ toolName }) : undefined
}

const sessionRule = (rule: { readonly toolName: string; readonly ruleContent?: string }): PermissionUpdate => ({
  type: 'addRules',
  rules: [rule],
  behavior: 'allow',
  destination: 'session',
})

export function readToolCall(request: unknown): PiToolCall | undefined {
  if (!isRecord(request) || !isRecord(request.input)) return undefined
  const { toolName, toolCallId, parentToolCallId, input } = request
  if (typeof toolName !== 'string' || typeof toolCallId !== 'string') return undefined
  return { toolName, toolCallId, input, ...(typeof parentToolCallId === 'string' && { parentToolCallId }) }
}
