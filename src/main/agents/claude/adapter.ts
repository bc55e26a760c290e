/*
 * Starts conversations with Claude Code on this computer or on a host, and copies, packs, renames
 * and forgets their transcripts. startSession makes a folder and a session that share one set of
 * grants and one set of trusted servers, and the session gets its processes through connect.
 * connect gathers program, environment, model route, place on the host and tools, turns them into
 * options, and returns the connection together with checks that tell whether the process still
 * fits. What is held along the way is given back by connect if it fails, and by the connection's
 * release after that.
 */
import { mkdir } from 'node:fs/promises'
import { isDeepStrictEqual } from 'node:util'
import type { AgentStartOptions } from '../../engine/types'
import { createLogger, createMakerLogger } from '../../foundation/logger'
import { legacyToSdkModelString } from '../../modelProxy'
import { createForgottenSessions } from '../shared/forgottenSessions'
import { reviewFor, trustOnHost } from '../shared/hostTrust'
import { prepareSession } from '../shared/prepareSession'
import type { AgentHost } from '../types'
import { claudeSkillOptions } from './appSkills'
import { claudeCodeCapabilities } from './capabilities'
import { ClaudeConnection } from './connection'
import { claudeEnvironment } from './environment'
import { ClaudeFolder } from './folder'
import { ClaudeHostFolder } from './hostFolder'
import { reachedFromHost } from './hostRoute'
import { createClaudeLogin } from './login'
import type { OpenClaude } from './openProcess'
import { packTranscript, unpackTranscript } from './packedTranscript'
import type { ClaudeMessage } from './protocol'
import { modelEnvironment, permissionSettings, queryOptions } from './queryOptions'
import { findRoute } from './route'
import { loadSdk } from './sdk'
import { ClaudeSession, type ClaudeSessionSettings, type ConnectionEvents } from './session'
import { SessionGrants } from './sessionGrants'
import { listClaudeSkills } from './skills'
import { watchSubscription } from './subscriptionUsage'
import { configDirOf } from './terminalTrust'
import { findContinuedTranscript, OwnTranscripts } from './transcripts'
import type { ClaudeAdapter, ClaudeAdapterOptions } from './types'

/**
 * What one start of a session shares with the processes it opens. The set and the grants are
 * handed on as the same objects, so that what is added for one process still counts for the next.
 */
interface SessionParts {
  readonly trustedServers: Set<string>
  readonly granted: SessionGrants
  /** Where the conversation is, if not on this computer. */
  readonly host: AgentHost | undefined
}

/** The adapter that runs Claude Code, one process for each conversation. */
export function createClaudeAdapter(deps: ClaudeAdapterOptions): ClaudeAdapter {
  const log = createLogger('claude-code')
  const sessions = new Set<ClaudeSession>()
  // Kept by session id and outside the session, so that a session started again under the same id
  // finds what was allowed before. forgetSession drops the entry.
  const grants = new Map<string, SessionGrants>()
  const configDir = async () => configDirOf(await deps.environment())
  const transcripts = new OwnTranscripts(deps.transcriptsFile, configDir)
  // The conversations still in use are asked for once for the whole batch. remove gets them as a
  // test, with which it can tell an id that is still needed.
  const forgotten = createForgottenSessions(async (gone) => {
    const { sdkSessionIds } = await deps.usedConversations()
    const used = new Set(sdkSessionIds)
    for (const { sessionId, sdkSessionId } of gone) {
      await transcripts.remove(sessionId, sdkSessionId, (id) => used.has(id))
    }
  })
  const noteSubscription = deps.subscription && watchSubscription(deps.subscription)
  // Undefined until the first process on this computer is opened. The login gets a function and
  // not the value, so that it reads the path that is set later.
  let binaryPath: string | undefined
  const login = deps.login ?? createClaudeLogin({ binaryPath: () => binaryPath, environment: deps.environment, log })

  // Opens one process for a session. The route is taken first, then the place on the host, then
  // the tools. A failure on the way gives back what is held so far, because release only takes
  // over once the connection exists.
  async function connect(
    start: AgentStartOptions,
    folder: ClaudeFolder,
    settings: ClaudeSessionSettings,
    events: ConnectionEvents,
    { trustedServers, granted, host }: SessionParts,
  ): Promise<OpenClaude> {
    const { sessionId, workingDir } = start
    const { providerId, model } = settings
    const startQuery = deps.startQuery ?? (await loadSdk())
    const program = host ? (await host.ensureProgram('claude-code')).command : await deps.binary()
    // The login reads this path on this computer, so the path of a program on a host must not get
    // here.
    if (!host) binaryPath = program
    const systemPrompt = await deps.systemPrompt?.(start)
    const { isTrusted } = settings.folder
    // Remembered for a later comparison. It is read before the waits for route, place and tools,
    // so that something taken back while the process is still being started counts too.
    const takenBack = deps.takenBack?.()
    if (!isTrusted && !host) await mkdir(deps.emptyFolder, { recursive: true })
    const environment = host ? claudeEnvironment(host.environment) : await deps.environment()
    const { deviceHosted } = start
    // They lie on this computer.
    const skills = start.reviewMode || deviceHosted || host ? undefined : await deps.findSkills?.(workingDir)
    const wanted = { sessionId, workingDir, providerId, model, isTrusted, isElsewhere: host !== undefined }
    // Before the place: who gives that back ends the agent that goes on there.
    const route = await findRoute(deps.modelRoute, login, wanted)
    const place = await host?.hold(sessionId, 'claude-code').catch((error) => {
      route.release()
      throw error
    })
    const findTools = async () => {
      const networkEnvironment = host ? undefined : await deps.networkEnvironment?.()
      // A conversation hosted for a device counts as a review here, so connectTools isn't asked.
      // Its servers come with start instead.
      const reviewMode = start.reviewMode || deviceHosted
      const isOnHost = host !== undefined
      const request = { sessionId, workingDir, agentKind: 'claude-code', isOnHost } as const
      return { networkEnvironment, tools: reviewMode ? undefined : await deps.connectTools?.(request) }
    }
    // By now both the route and the place may be held. The two waits of findTools end in this one
    // catch, so a failure of either gives both back.
    const { networkEnvironment, tools } = await findTools().catch((error) => {
      route.release()
      place?.release()
      throw error
    })
    // Names are only added, also when the session opens another process. The approval policy in
    // startSession reads the same set and lets calls to these servers pass without a question.
    for (const { name, isTrusted: isAppsOwn } of (deviceHosted ?? tools)?.servers ?? [])
      if (isAppsOwn) trustedServers.add(name)
    const parts = {
      start,
      folder,
      granted,
      settings,
      events,
      environment,
      networkEnvironment,
      binaryPath: program,
      emptyFolder: host?.emptyFolder ?? deps.emptyFolder,
      systemPrompt,
      ...(place ? reachedFromHost(place, { route, tools }) : { route, tools }),
      skills: skills && claudeSkillOptions(skills, environment, workingDir),
      // Uses the connection that is declared further down, so it can only be called once that
      // exists.
      hideTexts: () => connection.query.applyFlagSettings({ claudeMdExcludes: folder.allHidden(settings.folder) }),
    }
    const options = queryOptions(deps, parts)
    // The environment for the model as the process got it at its start. isOutdated works it out
    // again and compares by content, so a new object with equal values changes nothing.
    const told = modelEnvironment(deps, parts, settings)
    const { onEnd } = events
    const onMessage = (message: ClaudeMessage) => {
      events.onMessage(message)
      if (route.usesOwnLogin) noteSubscription?.(message, connection.query)
    }
    const { registerProcess } = deps
    const release = () => {
      route.release()
      tools?.release()
      place?.release()
    }
    const connection: ClaudeConnection = new ClaudeConnection({
      startQuery,
      options,
      sessionId,
      place,
      // It reads what it is told in the order in which that was said.
      onSend({ message: { content } }) {
        // Blocks that aren't text become empty strings, and the line breaks keep the texts of two
        // blocks from running together.
        const texts =
          typeof content === 'string' ? [content] : content.map((block) => (block.type === 'text' ? block.text : ''))
        const found = folder.below.besideMessage(texts.join('\n'))
        // A late answer gives a promise that ends after the process has been told, and that passes
        // on a failure. If the answer is there at once, the request goes out without a wait and a
        // failure is dropped.
        if (found instanceof Promise) return found.then((late) => (late.length ? parts.hideTexts() : undefined))
        if (found.length) void parts.hideTexts().catch(() => undefined)
        return undefined
      },
      onMessage,
      onEnd,
      release,
      ...(registerProcess && { registerProcess }),
    })
    // What the process works with now, which differs from settings after setModel. It changes only
    // once the process has accepted the model, so that isOutdated compares with what really runs.
    let running = { providerId, model }
    let { writableDirs } = settings
    return {
      connection,
      usesOwnLogin: route.usesOwnLogin,
      isOutOfReach: () => place?.isOutOfReach() ?? false,
      // True when a new process would be started differently or this one has lost its footing:
      // another environment for the model, a lost folder, an own login that may not be used any
      // more, or something taken back since the start.
      isOutdated: () =>
        !isDeepStrictEqual(modelEnvironment(deps, parts, running), told) ||
        folder.hasLost(isTrusted) ||
        (route.usesOwnLogin && !login.mayUse()) ||
        deps.takenBack?.() !== takenBack,
      // Asks whether the process can do more than is allowed now. Started with the writable
      // folders a and b and then told only a by setAccess, it still has b, so this is true. A
      // folder added later makes no difference.
      mayDoTooMuch: () =>
        (isTrusted && folder.isWithdrawn()) ||
        deps.takenBack?.() !== takenBack ||
        settings.writableDirs.some((dir) => !writableDirs.includes(dir)),
      async setModel(next, nextProviderId) {
        // The route is asked first. If it can't reach the model, the process is told nothing and
        // goes on with the one it has.
        const isReached = route.changeRoute({ providerId: nextProviderId, model: next })
        if (!isReached) return false
        await connection.query.setModel(legacyToSdkModelString(next))
        running = { providerId: nextProviderId, model: next }
        return true
      },
      async setAccess(folders) {
        // Set before the request, so that mayDoTooMuch counts a removed folder even if the process
        // can't be told.
        writableDirs = folders.writableDirs
        await connection.query.applyFlagSettings({ permissions: permissionSettings(parts, folders) })
      },
    }
  }

  return {
    kind: 'claude-code',
    worksForDevices: true,
    // Worked out at each read, so that a changed list of models shows without a new adapter.
    get capabilities() {
      return claudeCodeCapabilities(deps.reviewPermission !== undefined, deps.availableModels?.() ?? [])
    },

    async startSession(start) {
      const { noteReviewed } = deps
      const reviewPermission = deps.reviewPermission && reviewFor(start, deps.reviewPermission)
      const sessionLog = createMakerLogger(`claude-code/${start.sessionId}`)
      const { workingDir } = start
      const { folderTrust: trust } = deps
      const { remoteHostId } = start
      const host = remoteHostId ? await deps.openHost?.(remoteHostId, 'claude-code') : undefined
      // Without this, a conversation meant for a host would go on at the same path on this
      // computer, since an undefined host means just that below.
      if (remoteHostId && !host) throw new Error('Claude Code can not work on hosts here')
      const environment = host ? claudeEnvironment(host.environment) : await deps.environment()
      const trustedServers = new Set<string>()
      // Grants from an earlier start of this session are taken up again, and then told the mode of
      // this start before the folder can read them.
      const granted = grants.get(start.sessionId) ?? new SessionGrants()
      grants.set(start.sessionId, granted)
      granted.changeMode(start.permissionMode)
      const folder = new ClaudeFolder({
        workingDir,
        trust: remoteHostId ? trustOnHost(trust, remoteHostId) : trust,
        onHost: host && new ClaudeHostFolder(host, workingDir),
        environment,
        log: sessionLog,
        // A function, because both lists can change while the session lives. It reads session,
        // which is declared below, so the folder must not call it while it is being made.
        addedFolders: () => [...session.writableDirs, ...granted.folders],
      })
      const session: ClaudeSession = new ClaudeSession({
        start,
        folder,
        host,
        grants: granted,
        log: sessionLog,
        text: deps.text,
        openAddress: async (address) => (await deps.openAddress?.(address))?.success ?? false,
        noteTranscript: (sdkSessionId) => transcripts.note(sdkSessionId, start.sessionId),
        connect: (settings, events) => connect(start, folder, settings, events, { trustedServers, granted, host }),
        ...(reviewPermission && { reviewPermission }),
        ...(noteReviewed && { noteReviewed }),
        // Looked up at each question. The set is still empty here, and connect fills it before it
        // makes the connection.
        mcpToolApprovalPolicy: ({ serverName }) => (trustedServers.has(serverName) ? 'auto-approve' : 'prompt'),
      })
      if (host) await folder.look()
      await prepareSession(session, start.signal)
      // Only a session that got through its preparation joins the set that listAgentSkills and
      // dispose go through. It leaves by itself once it is closed.
      sessions.add(session)
      void session.whenClosed.then(() => sessions.delete(session))
      return session
    },

    /** None while no process runs: only their files tell then. */
    async listAgentSkills({ sessionId }) {
      const session = [...sessions].find(({ id }) => id === sessionId)
      // A session that isn't found or can't answer counts as one without commands.
      return listClaudeSkills((await session?.listCommands().catch(() => undefined)) ?? [])
    },

    /** The record lies with the folder in which the conversation began. It may have moved on since. */
    async forkConversation({ sdkSessionId, lastMessageId: upToMessageId }) {
      const { forkSession, deleteSession, getSessionMessages } = await import('@anthropic-ai/claude-agent-sdk')
      const { sessionId } = await forkSession(sdkSessionId, upToMessageId ? { upToMessageId } : {})
      const [all = [], copied = []] = await Promise.all([sdkSessionId, sessionId].map((id) => getSessionMessages(id)))
      // The copy begins as the conversation does, unless that was summarized since.
      const named = copied.flatMap(({ uuid, message }, index): [string, string][] => {
        // Messages are paired by their place and kept only if their contents are equal. With a, b
        // and c in the original and x and y as copies of the first two, the map leads from a to x
        // and from b to y. A summary that stands in the place of a matches nothing and is left
        // out.
        const original = all[index]
        return original && isDeepStrictEqual(original.message, message) ? [[original.uuid, uuid]] : []
      })
      await transcripts.note(sessionId)
      const discard = () => deleteSession(sessionId)
      return { sdkSessionId: sessionId, messageIds: new Map(named), discard }
    },

    packConversation: async (sdkSessionId, folder) => packTranscript(await configDir(), sdkSessionId, folder),

    async unpackConversation(packed) {
      // Noted before anything is unpacked, so that the transcript is known even if unpacking stops
      // halfway.
      await transcripts.note(packed.sdkSessionId)
      return unpackTranscript(await configDir(), packed)
    },

    async renameConversation(sdkSessionId, title) {
      const { renameSession } = await import('@anthropic-ai/claude-agent-sdk')
      await renameSession(sdkSessionId, title)
    },

    forgetSession(sessionId, sdkSessionId) {
      // The grants go at once. The transcript is left to forgotten, whose callback first finds out
      // which conversations are still used.
      grants.delete(sessionId)
      return forgotten.forget({ sessionId, sdkSessionId })
    },

    findContinuedRecord: async (sdkSessionId) => findContinuedTranscript(await configDir(), sdkSessionId),

    async dispose() {
      // All are asked to close at the same time. The set isn't emptied here, as each session
      // leaves it through whenClosed.
      await Promise.all([...sessions].map((session) => session.close({ reason: 'dispose' })))
    },
  }
}
