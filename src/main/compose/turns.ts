/*
 * Ties everything that surrounds a user's turn to the hooks of the coordinator, the session host
 * and the records. Before a message is dispatched, its conversation, agent, worktree, change list
 * and savepoint are made ready one after another, and a throw keeps the later ones from starting.
 * While the turn runs, events and granted permissions flow into its changes; at its end both
 * savepoint and changes are completed. The agent switch is shared by the dispatch hooks and the
 * session choices, which also serve the model commands.
 */
import { OTHERS_MODEL } from '@marnu/maker-shared/authority'
import { shareIdOf } from '@marnu/maker-shared/channels/providerShares'
import type { RequestText } from '../providers'
import { createTurnChanges } from '../sessions/turnChanges'
import { createSavepoints, detectSensitivePath } from '../workspace/savepoints'
import { connectAgentSwitch } from './agentSwitch'
import type { Core } from './core'
import type { Data } from './data'
import { connectDesktopCommands } from './desktopCommands'
import { exportCommand } from './exportCommand'
import { connectGoals } from './goals'
import { serveHistory } from './history'
import { connectLearning } from './learning'
import { modelCommands } from './modelCommands'
import type { Models } from './models'
import { connectOutsideTurns } from './outsideTurns'
import { piPackageCommand } from './piPackages'
import { connectReferences } from './references'
import { renameCommand } from './renameCommand'
import { connectReviewRuns } from './reviewRuns'
import { describeChange, findWorkingDir } from './savepoints'
import { createSessionChoices, type SessionChoices } from './sessionChoices'
import type { Sessions } from './sessions'
import { connectSkills } from './skills'
import { connectWorktrees } from './worktrees'

/** Who acts around the dispatch of a message, in this order. */
export function connectTurns(
  core: Core,
  data: Data,
  models: Models,
  sessions: Sessions,
  requestText: RequestText,
): SessionChoices {
  const { providers } = models
  const { localDb } = data
  const { coordinator, records, sessionHost, adoptedConversations } = sessions
  const { userDataDir, accounts, router, quit, readySteps, log } = core
  const turnChanges = createTurnChanges({
    userDataDir,
    accounts,
    localDb,
    router,
    detectSensitivePath,
    isOfOther: data.otherOwners.hasSession,
    // `savepoints` is declared further down. That works because the name is read only when this
    // function is called; a call before that declaration has run would throw.
    readTurnFiles: ({ sessionId, anchorClientId }) => savepoints.readTurnFiles(sessionId, anchorClientId),
  })
  serveHistory(core, data, sessions, turnChanges)
  const worktrees = connectWorktrees(core, data, sessions)
  const savepoints = createSavepoints({
    userDataDir,
    router,
    findWorkingDir: findWorkingDir(records),
    askUtilityModel: describeChange(records, requestText),
    locale: core.texts.getResolvedMainLocale,
    // Only `tool_use` counts as an action here, so a turn of mere text reports none.
    watchActions: (onAction) =>
      sessionHost.onSession((session) => session.onEvent(({ type }) => type === 'tool_use' && onAction(session.id))),
  })
  const agentSwitch = connectAgentSwitch(core, data, models, sessions)
  const choices = createSessionChoices(sessions, agentSwitch)
  const addOutsideTurns = connectOutsideTurns(core, data, sessions)
  connectReferences(data, sessions)
  // A function rather than a value, so each call reads the providers and the catalog as they are
  // by then.
  records.modelsOnOffer.set(() => ({
    providers: providers.listProviders(),
    visibility: providers.catalog.getModelVisibilityMirrorSnapshot(
      providers.catalog.getActiveCatalog().providers,
      true,
    ),
  }))
  coordinator.hooks.beforeDispatchUserTurn.set(async (sessionId, input) => {
    await adoptedConversations.prepare(sessionId, input.clientId)
    // All that follows is about the agent that gets the input.
    await agentSwitch.beforeTurn(sessionId, input)
    await addOutsideTurns(sessionId, input)
    // The proxy refuses its callers by itself; an agent with a login of its own doesn't pass there.
    const { providerId, model, agentDeviceId } = (await records.inputRecords.readCreateOptions(sessionId)) ?? {}
    // Only an empty model is refused. A session without stored options gets `{}` above, so its
    // model is undefined and passes.
    if (model === '') throw new Error('no model is chosen')
    // The providers of an agent elsewhere are those of its computer.
    const outage = providerId && !agentDeviceId && providers.findOutage(providerId)
    // Thrown ahead of the next three steps, so a message refused for an outage leaves no worktree
    // prepared, no changes begun and no savepoint started.
    if (outage) throw new Error(outage)
    await worktrees.prepare(sessionId)
    await turnChanges.begin(sessionId, input)
    await savepoints.onTurnStart(sessionId, input)
  })
  coordinator.hooks.rightsOfModel.set(async (sessionId) => {
    const { providerId, agentDeviceId } = (await records.inputRecords.readCreateOptions(sessionId)) ?? {}
    // Null stands for no special rights, also for a session that names no provider.
    if (!providerId) return null
    // Also where another computer uses somebody else's: what the model says is done here.
    const isOthers = agentDeviceId ? shareIdOf(providerId) !== undefined : providers.isReadByOthers(providerId)
    return isOthers ? OTHERS_MODEL : null
  })
  // The counterpart of the dispatch hook: what `begin` and `onTurnStart` opened for this message
  // is dropped again, as no turn will end to close it.
  coordinator.hooks.onUndispatchedUserTurn.set((sessionId, { clientId }, reason) => {
    agentSwitch.noteUndispatched(sessionId, reason)
    turnChanges.clear(sessionId)
    savepoints.onTurnAbort(sessionId, clientId)
  })
  sessionHost.onSession((session) => session.onEvent((event) => turnChanges.noteEvent(session.id, event)))
  records.questions.onSettled(({ sessionId, request }) => {
    // A permission without a tool use of its own is noted under the id of its request.
    if (request.kind === 'permission') turnChanges.noteAllowed(sessionId, request.toolUseId ?? request.requestId)
  })
  records.onTurnEnded(({ id }) => {
    // The first, since the changes of the turn are read from it.
    void savepoints.onTurnEnd(id)
    // Neither call is awaited, so only their start is ordered: the savepoint's work is under way
    // before the changes ask for its files.
    void turnChanges.finish(id)
  })
  records.onStatusChanged(({ id, status, workingDir }) => {
    if (status !== 'deleted') return
    const forget = async () => {
      await turnChanges.removeSession(id)
      // Another owner can have a session with the same id. Then the savepoints stay for him, while
      // the turn changes above go in either case. A failure there skips this line and is only
      // logged.
      if (!(await data.otherOwners.hasSession(id))) await savepoints.forgetSession(id, workingDir)
    }
    forget().catch((error) => log.warn('savepoints of a deleted session stay', { sessionId: id, error }))
  })
  const review = connectReviewRuns(core, data, sessions, turnChanges)
  coordinator.hooks.findCommand.set(
    connectDesktopCommands(core, data, sessions, [
      review,
      connectGoals(core, data, sessions, requestText),
      piPackageCommand(core, data, sessions),
      exportCommand(core, data, sessions),
      renameCommand(core, data, sessions),
      ...modelCommands(core, data, choices),
      connectLearning(core, data, sessions, connectSkills(core, data, sessions)),
    ]),
  )
  readySteps.add('interrupted reverts', turnChanges.recover)
  quit.onQuit('turn changes', turnChanges.dispose)
  return choices
}
