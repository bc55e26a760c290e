/*
 * Builds the agents, the stored records, the session host and the input coordinator, and ties them
 * together. The order counts: the host needs the adapters of the agents and the storage of the
 * records, the coordinator needs the host, and only then can the records be attached to both.
 * Hooks then carry changes of status and deletions from the records to the adapters, and quitting
 * takes everything down step by step. What is returned is the common ground on which other
 * subsystems connect to sessions.
 */
import { fromStoredAgentKind } from '@marnu/maker-shared/agentKinds'
import { narrowest, type TurnRights } from '@marnu/maker-shared/authority'
import { createHook } from '@marnu/maker-shared/hook'
import { createAgents } from '../agents'
import { createSessionHost } from '../engine'
import type { LiveSession } from '../engine/contracts'
import { createInputCoordinator } from '../engine/input'
import { createSendTransaction, registerSendRequests } from '../engine/send'
import { isAbnormalEnd } from '../foundation/diagnostics/runMarkers'
import { showsSession } from '../foundation/window/sessionWindows'
import { createSessionRecords } from '../sessions'
import { readSaid } from '../sessions/rows/said'
import type { FindPluginSkills } from '../skills/types'
import { reviewReadAccess } from '../workspace/reviewRuns/readAccess'
import { ownAdoptedConversations } from './adoption'
import type { Core } from './core'
import type { Data } from './data'
import type { Models } from './models'
import { createToolAccess } from './tools'

/** How far agents on hosts may go on this computer. */
const FROM_HOSTS: TurnRights = { trust: 'others', reach: 'ask' }

export type Sessions = ReturnType<typeof createSessions>

/** Agents, their sessions, and what is stored of them. */
export function createSessions(core: Core, data: Data, { providers, modelProxy }: Models) {
  const { shell, userDataDir, accounts, network, router, settings, texts, quit, readySteps, hostRequests } = core
  const tools = createToolAccess(core)
  const agents = createAgents({
    connectTools: tools.connect,
    openAddress: hostRequests.openExternal,
    userDataDir,
    ownerDir: accounts.ownerScopedUserDataPath,
    appDir: shell.paths.app,
    workersDir: shell.paths.workers,
    network,
    router,
    settings,
    text: texts.t,
    modelProxy,
    catalog: providers.catalog,
    providers,
    // Asks for the owner's database at the call, since agents are created once and owners can
    // change.
    readSaid: (sessionId) => readSaid(data.captureOwner().db, sessionId),
    reviewReadAccess,
  })
  const records = createSessionRecords({
    localDb: data.localDb,
    accounts,
    router,
    dialogueRoot: () => data.dialogueRoot,
    storePicture: data.media.files.keep,
    removeAttachments: data.workspaceFiles.removeAttachments,
    isFolderOfOther: async (folder) =>
      (await data.otherOwners.listSessions()).some(({ workingDir }) => workingDir === folder),
    // Without a focused window no session counts as looked at, even if one is on the screen.
    isLookedAt(sessionId) {
      const window = shell.windows.focused()
      return window !== undefined && showsSession(window, sessionId)
    },
    onStorageBlocked: () => core.showNotice(texts.t('databaseWrite.blocked')),
  })
  hostRequests.writableDirectoryPicked.set(records.notePickedWritableDirectory)
  const sessionHost = createSessionHost({ adapters: agents.adapters, storage: records.metaStore })
  const coordinator = createInputCoordinator({
    host: sessionHost,
    records: records.inputRecords,
    // Read when asked, so that the answer follows the setting and not its value at the start.
    isResumptionOn: () => settings.turnResumption.read().enabled,
  })
  const adoptedConversations = ownAdoptedConversations(core, data, sessionHost)
  // Host and coordinator are built from parts of the records, so the way back can only be joined
  // once all three exist.
  records.attach(sessionHost, coordinator)
  records.registerRequests()
  registerSendRequests({
    router,
    coordinator,
    transaction: createSendTransaction({ coordinator, records: records.inputRecords }),
    host: sessionHost,
  })

  // Carries a new status over to the agent's own conversation. 'archived' puts it away; another
  // status that gets past the checks sends isArchived as false, which brings it back.
  records.onStatusChanged(({ id, agentKind, sdkSessionId, status }) => {
    const kind = fromStoredAgentKind(agentKind)
    const adapter = agents.adapters.find((one) => one.kind === kind)
    // Nothing follows for an agent that can't archive, or for a session without a conversation of
    // its own. Deletion has its own way through forgetRecords.
    if (!adapter?.archiveConversation || sdkSessionId === null || status === 'deleted') return
    const archive = async () => {
      if (await adoptedConversations.isShared(id)) return
      await adapter.archiveConversation?.({ sdkSessionId, isArchived: status === 'archived' })
    }
    // Nobody waits for the agent here. If it fails, the new status in the app stands and only the
    // log tells of it.
    archive().catch((error) => core.log.info('the agent keeps its conversation where it was', { sessionId: id, error }))
  })

  // Called with all conversations known for a session, which can belong to several kinds of
  // agents. The adapters work side by side, and the first failure is thrown only after all have
  // ended.
  records.forgetRecords.set(async (id, known) => {
    const ends = agents.adapters.map(async ({ kind, forgetSession }) => {
      // Keeps the conversations of this adapter's kind. Of two known ones, 'c1' of this kind and
      // 'c2' of another, own becomes ['c1'].
      const own = known.flatMap(({ agentKind, sdkSessionId }) => (agentKind === kind ? sdkSessionId : []))
      // An adapter with no conversation here is still asked once, with null, so that it can drop
      // what it holds under the session's id alone. Its conversations go one after the other.
      for (const conversation of own.length ? own : [null]) await forgetSession?.(id, conversation)
    })
    // One that fails keeps no other from it.
    for (const end of await Promise.allSettled(ends)) if (end.status === 'rejected') throw end.reason
  })
  // It can take minutes, and nothing else waits for it.
  accounts.onOwnerOpened(() =>
    readySteps.add('deleted sessions', () => {
      records.finishDeletions().catch((error) => core.log.warn('deletions are finished at the next start', { error }))
    }),
  )

  // Gives back a check and not an answer, so the active sessions are listed anew whenever quitting
  // asks.
  const anySession = (test: (session: LiveSession) => boolean) => () => sessionHost.listActiveSessions().some(test)
  quit.addActivity(
    'turns',
    anySession((session) => session.isTurnRunning()),
  )
  quit.addActivity(
    'background tasks',
    anySession((session) => session.hasBackgroundTask()),
  )
  quit.onQuit('sessions', async () => {
    // Has to come before anything below ends a turn, so that the markers keep what was true while
    // turns still ran.
    records.freezeTurnMarkers()
    // First, so that the end of a turn starts no other one.
    await coordinator.dispose()
    // Sessions close while the records, the model proxy and the agents are still there for them.
    // Those go afterwards, each once the one before it is done.
    await sessionHost.shutdown({ reason: 'app-quit' })
    await records.dispose()
    await modelProxy.dispose()
    agents.dispose()
  })
  let leftOver: Promise<void> | undefined
  const endLeftOverAgents = () => {
    // The ready step and the hook before a session's start share one promise. Whoever comes first
    // begins the work, and the other waits for the same run instead of starting a second.
    leftOver ??= agents.reapOrphans()
    return leftOver
  }
  readySteps.add('left-over agents', endLeftOverAgents)
  sessionHost.addLifecycleHooks({
    // One that outlives a killed app still works, and writes to the conversation that is about to go on.
    async onBeforeStart() {
      await core.diagnostics.ready
      // Only after an abnormal end does a starting session wait for the clean-up. Otherwise the
      // ready step does it alone and the start isn't held up.
      const wasKilled = core.diagnostics.getPreviousRunReports().some(({ kind }) => isAbnormalEnd(kind))
      if (wasKilled) await endLeftOverAgents()
    },
  })
  /** What agents learn when their process starts is another one now. */
  const refreshAgents = () => {
    // Returns before any session is refreshed. Each takes its turn when it rests, so running work
    // isn't cut off.
    for (const { id } of sessionHost.listActiveSessions()) void sessionHost.refreshWhenResting(id)
  }
  /** How far the turn goes that runs in a session. */
  const rightsOf = (sessionId: string) => {
    const live = sessionHost.getSession(sessionId)
    // No live session means no rights at all, and callers have to deal with undefined.
    if (!live) return undefined
    // Whoever owns a host can speak for the agents there.
    const rights = live.remoteHostId ? narrowest(live.rights, FROM_HOSTS) : live.rights
    // The instance and the turn number go along, so that rights read in one turn can be told from
    // those of a later one.
    return { ...rights, instanceId: live.instanceId, turn: live.getTurnGeneration() }
  }
  /** By which tools ask the user, as far as the turn's rights want it. */
  const consent = { captureOwner: data.captureOwner, questions: records.questions, rightsOf }
  // Until something is set here the answer is an empty list, so agents can ask before plug-ins are
  // connected.
  const pluginSkills = createHook<FindPluginSkills>(async () => [])
  /** Plug-ins teach other skills now. */
  const pluginSkillsChanged = createHook(() => {})
  return {
    ...{ agents, records, sessionHost, coordinator, adoptedConversations, tools, refreshAgents, rightsOf, consent },
    ...{ pluginSkills, pluginSkillsChanged },
  }
}
