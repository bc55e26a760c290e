/*
 * Builds the object through which Codex conversations are started, forked, packed, unpacked,
 * archived and forgotten, mostly by handing shared dependencies to helpers. Those are the given
 * options, the model catalogs and a call guard that is made on first use, so the sessions of one
 * adapter share them. A session is kept in a set from the end of its preparation until it closes.
 * Forgetting a conversation waits on that set, and disposal closes what is in it before the hosts
 * and the guard go.
 */
import type { AgentCapabilities } from '@marnu/maker-shared/agentCapabilities'
import type { AgentAdapter } from '../../engine/types'
import { createLogger, createMakerLogger } from '../../foundation/logger'
import type { FolderTrust } from '../shared/folderTrust'
import { prepareSession } from '../shared/prepareSession'
import type { AgentDeps, NoteReviewed, ReviewPermission } from '../types'
import { archiveThread } from './archive'
import { forkThread } from './forkThread'
import { createModelCatalogs } from './modelCatalog'
import type { OpenThreadDeps } from './openThread'
import { packThread, unpackThread } from './packedThread'
import { createCodexRecords } from './records/removeRecords'
import type { CallGuard } from './sandbox/callGuard'
import { CodexSession } from './session'
import { listCodexSkills } from './skills'
import { PERMISSION_MODES } from './turnSettings'

/**
 * The two omitted dependencies are made by createCodexAdapter itself, so a caller cannot pass
 * them.
 */
export interface CodexAdapterOptions
  extends Omit<OpenThreadDeps, 'modelCatalogs' | 'callGuard'>,
    Pick<AgentDeps, 'usedConversations' | 'rewriteDatabases'> {
  readonly folderTrust: FolderTrust
  readonly reviewPermission: ReviewPermission
  readonly noteReviewed: NoteReviewed
  readonly openAddress?: AgentDeps['openAddress']
  /** How long Codex waits for the user's word on a call, if not as long as for the app's tools. */
  readonly questionLimitSeconds?: number
  /** The models with their context windows, for the capability record. */
  readonly availableModels: () => AgentCapabilities['availableModels']
}

export interface ArchiveRequest {
  /** Codex' own id of the conversation. */
  readonly sdkSessionId: string
  readonly isArchived: boolean
}

export interface CodexAdapter extends AgentAdapter {
  /** The user finds it in the same place in a terminal. False when Codex doesn't know it. */
  archiveConversation(request: ArchiveRequest): Promise<boolean>
}

const supported = { supported: true } as const

/** The adapter that runs Codex. One process serves many conversations. */
export function createCodexAdapter(options: CodexAdapterOptions): CodexAdapter {
  const log = createLogger('codex')
  let guard: Promise<CallGuard> | undefined
  const deps = {
    ...options,
    modelCatalogs: createModelCatalogs(options.hosts, log),
    callGuard() {
      // The promise is kept, not its result, so sessions that ask at the same moment get the same
      // guard. The module is loaded only when somebody asks.
      guard ??= import('./sandbox/callGuard').then(({ createCallGuard }) =>
        createCallGuard(log, options.questionLimitSeconds),
      )
      return guard
    },
  }
  const records = createCodexRecords({ ...options, log })
  const sessions = new Set<CodexSession>()
  return {
    kind: 'codex',
    worksForDevices: true,
    // A getter, so each reading asks availableModels again and sees models that have come since
    // the adapter was made.
    get capabilities() {
      return {
        permissionModes: PERMISSION_MODES.map((id) => ({ id })),
        availableModels: deps.availableModels(),
        setPermissionModeMidSession: supported,
        planMode: supported,
        manualCompact: supported,
        writableDirs: supported,
        sameTurnSteer: supported,
      }
    },

    async startSession(given) {
      const { deviceHosted } = given
      if (deviceHosted && !deviceHosted.execAddress) throw new Error('Codex needs to know where its commands run')
      // Hosts made for one device belong to this session alone, while the others share deps.hosts.
      const hosts = deviceHosted?.execAddress ? deps.hosts.elsewhere(deviceHosted.execAddress) : deps.hosts
      // What it does elsewhere is judged there.
      const start = deviceHosted ? { ...given, permissionMode: 'bypassPermissions' } : given
      const session = new CodexSession({ ...deps, hosts, start, log: createMakerLogger(`codex/${start.sessionId}`) })
      // The adapter's own dispose ends only deps.hosts, so hosts made for a device have to end
      // with their session. This is set up before the preparation, which may take a while or fail.
      if (deviceHosted) void session.whenClosed.then(() => hosts.dispose())
      await prepareSession(session, start.signal)
      sessions.add(session)
      // Comes after the add on purpose: if the session has closed during its preparation, the
      // callback still runs later and takes it out again.
      void session.whenClosed.then(() => sessions.delete(session))
      return session
    },

    forkConversation: (request) => forkThread(deps, request),

    // Both homes are given, since a thread lies in the app's home or in the user's, depending on
    // the login it ran with.
    packConversation: async (sdkSessionId, folder) =>
      packThread([deps.hosts.appHome, await deps.hosts.userHome()], sdkSessionId, folder),

    unpackConversation: (packed) => unpackThread(deps.hosts.appHome, packed),

    archiveConversation: (request) => archiveThread(deps.hosts, request),

    // Waits for the session to close but doesn't close it. Without an open session of that id it
    // goes on at once.
    async forgetSession(sessionId, sdkSessionId) {
      // As long as it is open, its process writes to it.
      await Promise.all([...sessions].filter(({ id }) => id === sessionId).map(({ whenClosed }) => whenClosed))
      if (sdkSessionId) await records.forget(sdkSessionId)
    },

    listAgentSkills: (query) => listCodexSkills(deps.hosts, query),

    async dispose() {
      records.dispose()
      await Promise.all([...sessions].map((session) => session.close({ reason: 'dispose' })))
      await deps.hosts.dispose()
      // If no session has asked for a guard, there is nothing to await and the module isn't loaded
      // just to be disposed.
      await (await guard)?.dispose()
    },
  }
}
