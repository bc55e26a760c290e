import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { isDeepStrictEqual } from 'node:util'
import { MEMORY_SERVER } from '@marnu/maker-shared/channels'
import { isRecord, type JsonRecord, recordOf, textOf } from '@marnu/maker-shared/records'
import { AgentNotAuthenticatedError, type AgentStartOptions, type DeviceHosted } from '../../engine/types'
import { errorText } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'
import type { ModelProxy } from '../../modelProxy'
import type { ConnectTools, ToolConnection } from '../../tools'
import { AppServerError, AppServerRequestTimeoutError } from './appServer/appServerClient'
import type { ThreadHandlers } from './appServer/appServerHost'
import { type CodexHosts, FEATURES, type HostKey, type HostLease } from './appServer/hosts'
import type { CodexThread as ThreadRecord } from './appServer/protocol'
import { readAuthStatus } from './appServer/queries'
import type { CodexConversation } from './conversation'
import { describeVariables, type FolderAccess, trustSettings } from './folder'
import { type FindFolderHooks, withMarks } from './folderHooks'
import { type Recorded, readHistory, readHistoryBefore, type Said, toHistoryItems } from './history'
import type { ModelCatalogs } from './modelCatalog'
import { CodexReviewer } from './ownReviewer'
import { findLostPart, findRecord, isCutOff, isHistoryLost, readLostHistory } from './recovery'
import type { CallGuard, GuardConnection, JudgeCall } from './sandbox/callGuard'
import { sandboxProfiles } from './sandbox/profiles'
import { findReadable } from './sandbox/readablePlaces'
import { findKeptFromReview } from './sandbox/reviewedFolders'
import type { SubagentModel } from './subagentModels'
import { CodexThread, type CodexThreadOptions, type OpenCodex } from './thread'
import { isToldInstructions, markInstructions, toldInstructions } from './toldInstructions'
import { type CodexSettings, mapPermissionToCodex, turnPermissions } from './turnSettings'

export interface OpenThreadDeps {
  readonly hosts: CodexHosts
  readonly modelRoute: Pick<ModelProxy, 'prepareCodex'>
  readonly modelCatalogs: ModelCatalogs
  /** Missing: the hooks of a folder don't run. */
  readonly findFolderHooks?: FindFolderHooks
  /** What the app itself has kept of a conversation, for one that Codex has lost. */
  readonly readSaid?: (sessionId: string) => Promise<readonly Said[]>
  /** The context window that the user has set for a model on a route. */
  readonly contextLimit: (providerId: string | null, model: string) => number | null
  readonly connectTools?: ConnectTools
  readonly callGuard: () => Promise<CallGuard>
  /** False when the login that Codex keeps is another owner's. */
  readonly mayUseLogin?: () => boolean
  /** When the user's own subscription allows work with the model again. */
  readonly usageLimitEnd?: (model: string) => number | null
  /** What the proxy serves for subagents of a session on this provider. Nothing: they have the session's own model. */
  readonly subagentModels?: (providerId: string | null) => readonly SubagentModel[] | undefined
}

export interface OpenThreadRequest
  extends Pick<CodexThreadOptions, 'onRefused' | 'onAccepted' | 'turnParams' | 'plainSandbox'> {
  readonly start: AgentStartOptions
  readonly settings: CodexSettings
  readonly folder: FolderAccess
  readonly conversation: CodexConversation
  readonly handlers: ThreadHandlers
  readonly judgeCall: JudgeCall
  readonly log: Logger
  /** The thread to go on with was gone, and a new one that knows nothing has taken its place. */
  readonly onRestarted: () => void
  /** The threads of subagents that the conversation had before. Its agent can talk to them again. */
  readonly subagentThreads: () => Iterable<string>
}

type Access = Awaited<ReturnType<ModelProxy['prepareCodex']>>

/** A hanging thread would hold everything that waits for it. */
const OPEN_LIMIT_MS = 60_000
const HANDOVER_LIMIT_MS = 5000
const HANDOVER_INTERVAL_MS = 100

/** Connects a conversation with Codex: with its own thread, or with a new one. */
export async function openThread(deps: OpenThreadDeps, request: OpenThreadRequest): Promise<OpenCodex> {
  const { start, settings, log, onRefused, onAccepted, turnParams, plainSandbox, handlers } = request
  const { providerId, model } = settings
  // A review does everything itself.
  const findOthers = () => (start.reviewMode ? undefined : deps.subagentModels?.(providerId))
  const others = findOthers()
  const subagentModels = new Map(others?.map((other) => [other.model.id, other.providerId]))
  const access = await deps.modelRoute.prepareCodex({ sessionId: start.sessionId, providerId, model, subagentModels })
  const key: HostKey = access.usesOwnLogin ? 'own-login' : 'models'
  let lease: HostLease | undefined
  let tools: ToolConnection | undefined
  let guard: GuardConnection | undefined
  const releaseAccess = () => {
    access.release()
    tools?.release()
    guard?.release()
  }
  try {
    const { sessionId, workingDir, reviewMode, deviceHosted } = start
    // A review only reads. Tools could do more.
    if (!reviewMode && !deviceHosted) {
      const caller = { sessionId, workingDir, agentKind: 'codex' } as const
      tools = await deps.connectTools?.(caller)
      guard = await (await deps.callGuard()).connect(caller, request.judgeCall)
    }
    lease = await deps.hosts.lease(key, deviceHosted ? {} : { skillsIn: workingDir })
    if (access.usesOwnLogin) await requireLogin(lease, deps.mayUseLogin?.() ?? true)
    const findLimit = () => deps.contextLimit(settings.providerId, settings.model)
    const contextLimit = findLimit()
    const place = { access, lease, key, others, guardedDirs: settings.writableDirs, guard }
    const id = await findOrStart(deps, request, { ...place, tools }).catch((error) => {
      if (!(error instanceof AppServerError) || !/required MCP servers/.test(error.reason)) throw error
      log.warn("Codex goes on without the app's tools", { error: error.reason })
      return findOrStart(deps, request, { ...place, tools: undefined })
    })
    const unsubscribe = lease.host.subscribe(id, handlers)
    const { host } = lease
    for (const threadId of request.subagentThreads()) host.registerDescendant(threadId, id)
    const reviewer = new CodexReviewer({
      host,
      log,
      // Nothing of what it judges is ever run there.
      threadParams: () => ownThreadParams(deps, request, { ...place, tools: undefined, guard: undefined }),
    })
    const release = () => {
      unsubscribe()
      void reviewer.close()
      lease?.release()
      releaseAccess()
    }
    const connection = new CodexThread({ id, lease, log, turnParams, plainSandbox, onRefused, onAccepted, release })
    return {
      connection,
      usesOwnLogin: access.usesOwnLogin,
      subagentModels,
      choosesModels: others !== undefined,
      guardedDirs: place.guardedDirs,
      reviewer,
      isOutdated: () =>
        lease?.isOutdated() ||
        access.isOutdated() ||
        !isDeepStrictEqual(findOthers(), others) ||
        findLimit() !== contextLimit ||
        hasUnguardedDirs(settings, place),
      async reopen(threadId) {
        // A subagent can have a model of its own.
        const { model: _, ...params } = await threadParams(deps, request, { ...place, tools })
        return resume({ ...place, tools }, { ...params, threadId })
      },
      setModel: (next, nextProviderId) => access.changeRoute({ providerId: nextProviderId, model: next }),
    }
  } catch (error) {
    lease?.release()
    releaseAccess()
    throw error
  }
}

/** Where commands may write, and what is protected there, the thread has to know from its beginning. */
const hasUnguardedDirs = (
  { permissionMode, writableDirs }: CodexSettings,
  { guardedDirs }: Pick<Place, 'guardedDirs'>,
) =>
  mapPermissionToCodex(permissionMode).sandbox === 'workspace-write' &&
  writableDirs.some((dir) => !guardedDirs.includes(dir))

async function requireLogin({ host }: HostLease, mayUse: boolean): Promise<void> {
  const { authMethod, requiresOpenaiAuth } = await readAuthStatus((method, params) => host.request(method, params))
  if (!mayUse || (!authMethod && requiresOpenaiAuth)) throw new AgentNotAuthenticatedError('Codex is not logged in.')
}

interface Place {
  readonly access: Access
  readonly lease: HostLease
  readonly key: HostKey
  readonly others: readonly SubagentModel[] | undefined
  readonly guardedDirs: readonly string[]
  readonly tools: ToolConnection | undefined
  readonly guard: GuardConnection | undefined
}

async function findOrStart(deps: OpenThreadDeps, request: OpenThreadRequest, place: Place): Promise<string> {
  const { conversation, onRestarted } = request
  const params = await ownThreadParams(deps, request, place)
  const { threadId, saidAgain } = conversation
  let history: readonly Recorded[] | undefined
  if (threadId) {
    conversation.claim(threadId)
    if (saidAgain !== undefined) history = await readHistoryBefore(place.lease.host, threadId, saidAgain)
    else {
      const opened = await resumeRecord(deps, request, place, { ...params, threadId })
      if (opened !== undefined) {
        conversation.claim(opened)
        return opened
      }
    }
  }
  // The user's own login has a home of its own, and a conversation that changes to it or back leaves its thread behind.
  if (threadId) history ??= await readFromOtherHome(deps.hosts, place.key, threadId)
  if (threadId && !history) {
    if (!(await conversation.replaceMissing())) throw new MissingThreadError()
    const kept = (await deps.readSaid?.(request.start.sessionId)) ?? []
    history = await readLostHistory(place.lease.host, threadId, kept)
    if (!history.length) onRestarted()
  }
  const { thread } = await place.lease.host.request<{ thread: ThreadRecord }>('thread/start', params, {
    timeoutMs: OPEN_LIMIT_MS,
  })
  conversation.claim(thread.id)
  if (history?.length) {
    const items = toHistoryItems(history)
    await place.lease.host.request('thread/inject_items', { threadId: thread.id, items })
  }
  return thread.id
}

type ThreadParams = JsonRecord & { readonly threadId: string }

/** The thread that goes on; nothing when there is no record to go on with. */
async function resumeRecord(
  { readSaid }: OpenThreadDeps,
  { start, log }: OpenThreadRequest,
  place: Place,
  params: ThreadParams,
): Promise<string | undefined> {
  const { host } = place.lease
  const { threadId, developerInstructions } = params
  const instructions = textOf(developerInstructions)
  const { wasCutOff, isTold } = await findRecord(host, threadId)
    .then(async (record) => ({
      wasCutOff: record !== undefined && (await isCutOff(record)),
      isTold: !instructions || (record !== undefined && (await isToldInstructions(record, instructions))),
    }))
    .catch((error) => {
      log.warn('the record of the conversation could not be looked at', { threadId, error: errorText(error) })
      return { wasCutOff: false, isTold: !instructions }
    })
  const opened = await resumeOrCopy(place, params)
  if (opened === undefined) return undefined
  const inject = (items: readonly JsonRecord[]) => host.request('thread/inject_items', { threadId: opened, items })
  if (wasCutOff && readSaid) {
    const lost = await findLostPart(host, threadId, await readSaid(start.sessionId))
    log.warn('the record of the conversation was cut off', { threadId, lostMessages: lost.length })
    if (lost.length) await inject(toHistoryItems(lost))
  }
  if (!isTold && instructions) await inject([toldInstructions(instructions)])
  return opened
}

/** One that hangs stays locked as long as its process works for others: its copy goes on. */
async function resumeOrCopy(place: Place, params: ThreadParams): Promise<string | undefined> {
  const { lease } = place
  const { threadId } = params
  if (!lease.hangsElsewhere(threadId)) return (await resume(place, params)) ? threadId : undefined
  const { thread } = await lease.host.request<{ thread: ThreadRecord }>(
    'thread/fork',
    { ...params, excludeTurns: true },
    { timeoutMs: OPEN_LIMIT_MS },
  )
  return thread.id
}

class MissingThreadError extends Error {
  readonly reason = 'resume_session_not_found'
  constructor() {
    super('Codex has no record of this conversation any more.')
  }
}

/** False when Codex doesn't know the thread. */
async function resume(place: Place, params: ThreadParams, startedAt = Date.now()): Promise<boolean> {
  const { lease } = place
  try {
    await lease.host.request('thread/resume', { ...params, excludeTurns: true }, { timeoutMs: OPEN_LIMIT_MS })
    return true
  } catch (error) {
    // A thread that hangs in this process opens in the next one.
    if (error instanceof AppServerRequestTimeoutError) lease.replace('it did not answer any more', params.threadId)
    if (!(error instanceof AppServerError)) throw error
    if (isHistoryLost(error)) return false
    const isLate = Date.now() > startedAt + HANDOVER_LIMIT_MS
    if (/is archived/i.test(error.reason) && !isLate) {
      // Whoever goes on with a conversation has taken it out of the archive.
      await lease.host.request('thread/unarchive', { threadId: params.threadId })
      return resume(place, params, startedAt)
    }
    if (!/already has an active writer|is closing/i.test(error.reason)) throw error
    if (!isLate) {
      // Whoever has just left it holds it for a moment.
      await wait(HANDOVER_INTERVAL_MS)
      return resume(place, params, startedAt)
    }
    throw new Error('This conversation is open in another Codex. Close it there and send the message again.')
  }
}

async function readFromOtherHome(hosts: CodexHosts, key: HostKey, threadId: string) {
  const other = key === 'models' ? 'own-login' : 'models'
  if (!(await hosts.hasHome(other))) return undefined
  const { host, release } = await hosts.lease(other)
  try {
    return await readHistory(host, threadId)
  } finally {
    release()
  }
}

/** With the instructions for the agent that the user talks to. */
async function ownThreadParams(deps: OpenThreadDeps, request: OpenThreadRequest, place: Place) {
  const { start, folder } = request
  const text = [start.deviceHosted?.note, folder.instructions, start.userPrompt].filter(Boolean).join('\n\n')
  const [params, developerInstructions] = await Promise.all([
    threadParams(deps, request, place),
    text && !start.reviewMode ? withOwnInstructions(text, start, place) : undefined,
  ])
  return { ...params, ...(developerInstructions && { developerInstructions }) }
}

async function threadParams(deps: OpenThreadDeps, request: OpenThreadRequest, place: Place) {
  const params = await localThreadParams(deps, request, place)
  const { deviceHosted } = request.start
  return deviceHosted
    ? hostedThreadParams(params, deviceHosted, await withoutUserServers(request.start, place))
    : params
}

async function localThreadParams(deps: OpenThreadDeps, request: OpenThreadRequest, place: Place) {
  const { access, lease, key, others, tools, guardedDirs, guard } = place
  const { start, settings, folder } = request
  const { permissionMode, providerId, model } = settings
  const { approvalPolicy, sandbox, approvalsReviewer } = turnPermissions(permissionMode, {
    isReview: start.reviewMode ?? false,
    toolsDisabled: false,
  })
  // A review only reads. Hooks and servers of tools could do more.
  const userSettings = start.reviewMode ? await withoutUserServers(start, place) : lease.userSettings
  const marks = start.reviewMode ? {} : await deps.findFolderHooks?.(start.workingDir, folder)
  const hooks = marks && Object.keys(marks).length ? withMarks(userSettings.hooks, marks) : userSettings.hooks
  const limit = deps.contextLimit(providerId, model)
  const window = limit ?? Number(access.config.model_context_window ?? 0)
  const wanted = { model: access.model, window, forSubagents: others?.map((other) => other.model) ?? [] }
  const catalog = key === 'models' ? await deps.modelCatalogs.find(lease.host, wanted) : undefined
  return {
    cwd: start.workingDir,
    model: access.model,
    modelProvider: access.modelProvider,
    approvalPolicy,
    approvalsReviewer,
    sandbox,
    config: {
      ...userSettings,
      ...access.config,
      ...describeVariables({ ...folder.variables, ...tools?.variables }, userSettings.shell_environment_policy),
      ...(limit && { model_context_window: limit, model_auto_compact_token_limit: Math.floor(limit * 0.9) }),
      ...(catalog && { model_catalog_json: catalog }),
      // A table replaces the one before it.
      tools: { ...recordOf(userSettings.tools), update_plan: { enabled: true } },
      features: {
        ...recordOf(userSettings.features),
        ...FEATURES,
        ...(start.reviewMode && { hooks: false }),
        // What it notes by itself no other agent would know.
        ...(tools?.servers.some(({ name }) => name === MEMORY_SERVER) && { memories: false }),
      },
      permissions: sandboxProfiles({
        folders: [start.workingDir, ...guardedDirs],
        readable: findReadable(await deps.hosts.userFolder()),
        kept: start.reviewMode
          ? await findKeptFromReview([start.workingDir, ...settings.extraDirs, ...guardedDirs])
          : [],
        programFolder: await deps.hosts.programFolder(),
      }),
      // Each turn states its own. But without a default, Codex refuses the profiles before it asks ChatGPT's models.
      default_permissions: ':read-only',
      ...(lease.skillsOff.length && { skills: withoutSkills(userSettings.skills, lease.skillsOff) }),
      // Another process may need it at once.
      thread_unload_delay_secs: 0,
      projects: trustSettings(folder.roots, folder.isTrusted),
      ...(guard ? { hooks: guard.addTo(hooks) } : hooks !== undefined && { hooks }),
      ...describeServers(tools, guard, userSettings.mcp_servers),
    },
  }
}

type LocalParams = Awaited<ReturnType<typeof localThreadParams>>

/**
 * For a conversation of another computer: nothing that the user of this one has added to Codex works in it, and nothing of
 * the folder there does anything here.
 */
function hostedThreadParams({ config, ...params }: LocalParams, hosted: DeviceHosted, noServers: JsonRecord) {
  const { hooks: _, mcp_servers: _servers, ...kept } = config as JsonRecord
  const { workingDir, ownTools, servers, ...connection } = hosted
  const others = { ...connection, release() {}, servers: servers.filter(({ name }) => name !== ownTools.server) }
  return {
    ...params,
    cwd: workingDir,
    config: {
      ...kept,
      ...noServers,
      ...describeServers(others, undefined, noServers.mcp_servers),
      features: { ...recordOf(kept.features), hooks: false, memories: false },
      // With the user's own login Codex reads their file all the same.
      notify: [],
      projects: { [workingDir]: { trust_level: 'untrusted' } },
    },
  }
}

const readConfig = async ({ host }: HostLease, cwd: string): Promise<JsonRecord> =>
  (await host.request<{ config: JsonRecord }>('config/read', { includeLayers: false, cwd })).config

/** Those in the user's own file come by themselves. */
async function withoutUserServers({ workingDir }: AgentStartOptions, { lease, key }: Place): Promise<JsonRecord> {
  if (key !== 'own-login') return {}
  const servers = Object.keys(recordOf((await readConfig(lease, workingDir)).mcp_servers))
  return { mcp_servers: Object.fromEntries(servers.map((name) => [name, { enabled: false }])) }
}

/** What a thread is told takes the place of what the user has written into the settings of Codex. */
async function withOwnInstructions(text: string, start: AgentStartOptions, { lease, key }: Place) {
  const isInUsersHome = key === 'own-login' && !start.deviceHosted
  const settings = isInUsersHome ? await readConfig(lease, start.workingDir) : lease.userSettings
  return markInstructions([textOf(settings.developer_instructions), text].filter(Boolean).join('\n\n'))
}

/** They come beside the servers that the user has: in the table that goes along, or to the ones in the user's own file. */
function describeServers(
  tools: ToolConnection | undefined,
  guard: GuardConnection | undefined,
  userServers: unknown,
): JsonRecord {
  const own = (tools?.servers ?? []).map(({ name, url, isTrusted }) => {
    const server = {
      url,
      http_headers: { authorization: `Bearer ${tools?.token}` },
      // Else the first turn may begin without its tools.
      required: isTrusted,
      tool_timeout_sec: tools?.limitSeconds,
      default_tools_approval_mode: isTrusted ? 'approve' : 'prompt',
    }
    return [name, server] as const
  })
  const servers = [...own, ...Object.entries(guard?.servers ?? {})]
  if (isRecord(userServers)) return { mcp_servers: { ...userServers, ...Object.fromEntries(servers) } }
  return Object.fromEntries(servers.map(([name, server]) => [`mcp_servers.${name}`, server]))
}

/** The rules in the user's own file hold beside these. */
function withoutSkills(userSkills: unknown, folders: readonly string[]): JsonRecord {
  const { config, ...more } = recordOf(userSkills)
  const off = folders.map((folder) => ({ path: path.join(folder, 'SKILL.md'), enabled: false }))
  return { ...more, config: [...(Array.isArray(config) ? config : []), ...off] }
}
