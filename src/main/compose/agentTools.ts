import { mayJoin, UNKNOWN_TURN } from '@marnu/maker-shared/authority'
import { toolServerChannels } from '@marnu/maker-shared/channels'
import { createId } from '@paralleldrive/cuid2'
import { createLogger } from '../foundation/logger'
import { runGit } from '../workspace/git'
import type { Core } from './core'
import type { Data } from './data'
import { createOnDemand, loadOnce, whenThere } from './onDemand'
import type { Sessions } from './sessions'

/** Which of the app's own tools the agents get in a project. */
export function connectToolGroups(core: Core, { tools, refreshAgents }: Sessions): void {
  const { router, accounts } = core
  const { toolGroups } = toolServerChannels
  const groups = createOnDemand(core)('tool groups', { toolGroups }, async () => {
    const { createToolGroups } = await import('../tools')
    return createToolGroups({
      router,
      settingsDir: accounts.ownSettingsDir,
      onChanged: refreshAgents,
      log: createLogger('tools'),
    })
  })
  tools.switchedOffIn.set(async (folder) => (await groups()).switchedOffIn(folder))
}

/** The servers of tools that the user has added. They load with the first look at them. */
export function connectToolServers(core: Core, { captureOwner }: Data, { tools, refreshAgents }: Sessions): void {
  const { router, accounts, network, texts } = core
  const { toolServers } = toolServerChannels
  const customServers = createOnDemand(core)('tool servers', { toolServers }, async () => {
    const { createCustomServers } = await import('../tools/custom')
    return createCustomServers({
      router,
      captureOwner,
      secrets: accounts.secrets,
      fetch: network.fetch,
      text: texts.t,
      onChanged: refreshAgents,
    })
  })
  tools.addSource(async () => {
    const isAnyThere = () => captureOwner().db.queryOne('SELECT 1 FROM custom_mcp_servers LIMIT 1')
    return (await whenThere(isAnyThere, customServers, (all) => all.listServers())) ?? []
  })
}

/** Tools for office documents. */
export function connectDocumentTools({ shell }: Core, { tools, consent }: Sessions): void {
  const documentTools = loadOnce(async () => {
    const { createDocumentTools } = await import('../tools/documents')
    return createDocumentTools({ shell, workersDir: shell.paths.workers, consent })
  })
  tools.addSource(async () => [await documentTools()])
}

/** What a compiler knows of the code, for projects in TypeScript. */
export function connectLanguageTools({ quit, settings }: Core, { tools }: Sessions): void {
  const languageTools = loadOnce(async () => {
    const { createLanguageTools } = await import('../tools/languageServer')
    const made = createLanguageTools(runGit.call)
    quit.onQuit('language servers', made.dispose)
    return made
  })
  tools.addSource(async (caller) =>
    settings.readLspModeSettings().mode === 'off' ? [] : (await languageTools()).serversFor(caller),
  )
}

/** The tools by which agents find and reach other sessions. */
export function connectHelperTools(sessions: Sessions): void {
  const { tools, sessionHost, coordinator, records, rightsOf, consent } = sessions
  const helperTools = loadOnce(async () => {
    const [{ createHelperTools, sessionInput }, { searchConversations }, { renameSession }, { readSaidPart }] =
      await Promise.all([
        import('../tools/helper'),
        import('../sessions/requests/searchConversations'),
        import('../sessions/requests/sessionTitle'),
        import('../sessions/rows/said'),
      ])
    const helper = createHelperTools({
      ...consent,
      isWorking: (sessionId) => sessionHost.getSession(sessionId)?.isTurnRunning() ?? false,
      async search(owner, query, limit) {
        const { results } = await searchConversations(owner, { query, limit, includeArchived: true })
        return results.map(({ session, contentHits }) => ({
          sessionId: session.id,
          title: session.title,
          passages: contentHits.map(({ role, snippet }) => ({ role, text: snippet })),
        }))
      },
      readSaid: (owner, sessionId, part) => readSaidPart(owner.db, sessionId, part),
      rename: renameSession,
      async steer(caller, targetSessionId, message) {
        const session = sessionHost.getSession(targetSessionId)
        if (!session?.isTurnRunning()) return refuse('SESSION_NOT_RUNNING', 'That session is not working now.')
        if (!session.canSteer()) return refuse('STEER_UNSUPPORTED', 'Its agent takes no messages while it works.')
        const [createOpts, sender] = await Promise.all(
          [targetSessionId, caller.sessionId].map((id) => records.inputRecords.readCreateOptions(id)),
        )
        if (!createOpts) return refuse('NOT_FOUND', 'There is no such session.')
        const clientId = createId()
        const rights = rightsOf(caller.sessionId) ?? UNKNOWN_TURN
        const waits = !mayJoin(session.rights, rights)
        coordinator.enqueue(
          targetSessionId,
          sessionInput({ clientId, message, createOpts, caller, title: sender?.title, rights }),
        )
        const isOnItsWay = waits || coordinator.joinTurn(targetSessionId, clientId)
        if (isOnItsWay) return { ok: true, queuedMessageId: clientId, waits }
        coordinator.takeBack(targetSessionId, clientId)
        return refuse('SESSION_NOT_RUNNING', 'Its turn has just ended.')
      },
      async stopTurn(targetSessionId) {
        const session = sessionHost.getSession(targetSessionId)
        if (!session) return refuse('SESSION_NOT_RUNNING', 'That session is not working now.')
        return { ok: true, ...(await session.requestGracefulStop()) }
      },
    })
    for (const add of tools.helperTools) await add(helper.registry)
    return helper
  })
  tools.addSource(async () => [await helperTools()])
}

const refuse = (errorCode: string, message: string) => ({ ok: false, errorCode, message }) as const
