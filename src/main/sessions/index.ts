import { createHook } from '@marnu/maker-shared/hook'
import type { InteractionRequest } from '@marnu/maker-shared/interactions'
import type { SessionRow } from '@marnu/maker-shared/sessionRecords'
import type { InputCoordinator, LiveSession, SessionHost, TurnOutcome } from '../engine'
import { Listeners } from '../foundation/listeners'
import { createLogger } from '../foundation/logger'
import { createOwnerCapture } from '../foundation/ownerWork'
import { createStops } from '../foundation/stops'
import { SessionActivities } from './activity/sessionActivities'
import { OpenRequests } from './interactions/openRequests'
import { createMetaStore } from './metaStore'
import { type ModelsOnOffer, newSessionDefaults } from './newSessionDefaults'
import { StoredInputs } from './persister/inputRecords'
import { listTurnsOnHosts, reportInterruptedTurns } from './persister/interruptedTurns'
import { TurnPersister } from './persister/turnPersister'
import { WriteChain } from './persister/writeChain'
import { EventDelivery } from './pipeline/eventDelivery'
import { SessionEventPipeline } from './pipeline/sessionEventPipeline'
import { registerSessionRequests } from './requests'
import { createStoredSession } from './requests/createSession'
import { createEmptying, type ForgetRecords, finishDeletions } from './requests/emptyDeleted'
import { createAttachmentRemoval } from './requests/ownAttachments'
import { createSettingsChange } from './requests/sessionSettings'
import { changeSessionStatus, type LiveSide } from './requests/sessionStatus'
import { replaceAutoTitle } from './requests/sessionTitle'
import { WritableDirectoryGrants } from './requests/writableDirectoryGrants'
import { findTurnAnswer } from './rows/said'
import type { SessionRecords, SessionRecordsOptions } from './types'

export { tellOutsideNews } from './agentSwitch/outsideNews'
export { StreamedTexts } from './persister/streamedTexts'
export { IS_LISTED } from './rows/isListed'
export type * from './types'

/** Everything about sessions that is stored and told to the windows. */
export function createSessionRecords(options: SessionRecordsOptions): SessionRecords {
  const logger = options.logger ?? createLogger('sessions')
  // Whatever runs when this process starts was begun by an earlier one, and what ran for an owner ends as he leaves.
  let startedBefore = Date.now()
  let isOwnerLeaving = false
  const captureOwner = createOwnerCapture(options)
  const chain = new WriteChain(captureOwner, logger, options.onStorageBlocked)
  const persister = new TurnPersister(chain, options.storePicture)
  const inputRecords = new StoredInputs(captureOwner, chain, persister, logger)
  const delivery = new EventDelivery()
  const interactions = new OpenRequests(persister, (sessionId) => delivery.flush(sessionId), logger)
  const activity = new SessionActivities({
    captureOwner,
    chain,
    interactions,
    hasTasks: (sessionId) => Boolean(persister.find(sessionId)?.runningTasks.size),
    isLookedAt: options.isLookedAt ?? (() => false),
    logger,
  })
  const statusListeners = new Listeners<[SessionRow]>('status of a session', logger)
  const newSessionListeners = new Listeners<[SessionRow]>('new session', logger)
  const noteCreated = (session: SessionRow) => newSessionListeners.call(session)
  const turnListeners = new Listeners<[LiveSession, TurnOutcome]>('end of turn', logger)
  const pipeline = new SessionEventPipeline({
    persister,
    inputs: inputRecords,
    interactions,
    delivery,
    logger,
    onTurnEnded(session, outcome) {
      activity.noteTurnEnd(session, outcome)
      turnListeners.call(session, outcome)
    },
  })
  const grants = new WritableDirectoryGrants()
  const modelsOnOffer = createHook<() => ModelsOnOffer>(() => ({ providers: [], visibility: {} }))
  const subscriptions = createStops()
  const forgetRecords = createHook<ForgetRecords>(async () => undefined)
  const statusChange = {
    logger,
    empty: createEmptying((...args) => forgetRecords.call(...args), logger),
    dialogueRoot: options.dialogueRoot,
    removeAttachmentsOf: createAttachmentRemoval(options.removeAttachments ?? (async () => undefined)),
    ...(options.isFolderOfOther && { isFolderOfOther: options.isFolderOfOther }),
    onStatusChanged(session: SessionRow) {
      if (session.status === 'deleted') activity.noteDeleted(session.id)
      statusListeners.call(session)
    },
  }
  let live: LiveSide | undefined
  const changeSettings = createSettingsChange(captureOwner, () => live)

  function follow(session: LiveSession, { coordinator }: LiveSide): void {
    const { id } = session
    const owner = captureOwner()
    session.onEvent((event) => {
      // The user has not stopped these turns: they are cut off, as with the end of the app.
      if (isOwnerLeaving) return
      pipeline.handleSessionEvent(session, owner, coordinator, event)
      activity.noteEvent(id, event)
    })
    session.setInteractionListener((request) => interactions.ask(id, owner, offeredTo(session, request)))
    session.onStatusChange((status) => {
      if (status === 'aborting') interactions.cleanupForSession(id, 'session_aborted')
      if (status !== 'closed' && status !== 'error') return
      interactions.cleanupForSession(id, 'session_closed')
      persister.forget(id)
      activity.noteClosed(id)
      coordinator.onSessionClosed(id)
    })
  }

  /** Answers those that it has ended, as far as they could be. */
  async function endSessions(host: SessionHost, ended: readonly LiveSession[] = []): Promise<readonly LiveSession[]> {
    await host.endStarts()
    const sessions = host.listActiveSessions().filter((session) => !ended.includes(session))
    await Promise.all(
      sessions.map((session) =>
        session.detach({ reason: 'account-boundary' }).catch((error) => {
          logger.warn('a session of the last data owner did not end', { sessionId: session.id, error })
        }),
      ),
    )
    return sessions
  }

  /** First the queues, so that the end of a turn starts no other one. */
  async function endOwnerWork({ host, coordinator }: LiveSide): Promise<void> {
    isOwnerLeaving = true
    activity.close()
    // They end at once. A full disk keeps what they store waiting, and no agent at work.
    const queuesStored = coordinator.endOwnerWork()
    // The start of another one may just have been decided on.
    await endSessions(host, await endSessions(host))
    inputRecords.forgetDispatching()
    startedBefore = Date.now()
    await persister.storeAll(captureOwner())
    if (!chain.isBlocked()) await queuesStored
  }

  const changeStatus: SessionRecords['changeStatus'] = (sessionId, status) =>
    changeSessionStatus(captureOwner(), live, sessionId, status, statusChange)

  return {
    inputRecords,
    modelsOnOffer,
    forgetRecords,
    makeWorktree: createHook<SessionRecords['makeWorktree']['call']>(async ({ folder }) => ({
      workingDir: folder,
      branch: null,
    })),
    metaStore: createMetaStore(captureOwner),
    activity,
    projectOutput: pipeline.projectOutput,
    questions: {
      ask: (sessionId, request) =>
        interactions.ask(sessionId, captureOwner(), offeredTo(live?.host.getSession(sessionId), request)),
      dismiss: (sessionId, requestId, reason) => interactions.dismiss(sessionId, requestId, reason),
      list: (sessionId) => interactions.list(sessionId).map(({ request }) => request),
      answer: (...answer) => interactions.resolve(...answer),
      onAsked: (listener) => interactions.onAsked(listener),
      onSettled: (listener) => interactions.onSettled(listener),
    },
    endQuiet: (sessionId) => persister.find(sessionId)?.quietOutput.end(),
    noteReviewed(sessionId, { requestId, toolUseId = requestId, toolName, input }, permissionDecision) {
      persister.transcriptOf(sessionId, captureOwner()).ensureToolRow(toolUseId, toolName, input)
      persister.patchToolMeta(sessionId, toolUseId, { permissionDecision })
    },
    attach(host: SessionHost, coordinator: InputCoordinator) {
      const attached = { host, coordinator }
      live = attached
      subscriptions.add(
        options.accounts.onOwnerOpened(() => {
          isOwnerLeaving = false
          activity.open()
          return () => endOwnerWork(attached)
        }),
        host.onSession((session) => follow(session, attached)),
        inputRecords.follow(coordinator),
        activity.follow(coordinator),
        coordinator.onProjection((projection) => delivery.deliverQueue(captureOwner(), projection)),
      )
    },
    async createSession(request, source, { isHidden = false } = {}) {
      const { dialogueRoot } = options
      const owner = captureOwner()
      const defaults = request.model ? null : await newSessionDefaults(owner.db, request, modelsOnOffer.call())
      const deps = { grants, dialogueRoot, onCreated: noteCreated }
      const made = await createStoredSession(deps, owner, null, { ...request, ...defaults }, { source, isHidden })
      return made.sessionId
    },
    changeSettings,
    changeStatus,
    finishDeletions: () => finishDeletions(captureOwner(), (id) => changeStatus(id, 'deleted')),
    registerRequests() {
      subscriptions.add(
        registerSessionRequests({
          ...statusChange,
          router: options.router,
          captureOwner,
          persister,
          interactions,
          activity,
          delivery,
          grants,
          onCreated: noteCreated,
          live: () => live,
          changeSettings,
        }),
      )
    },
    reportInterrupted: (sessionOnHost) => reportInterruptedTurns(captureOwner(), startedBefore, sessionOnHost),
    listTurnsOnHosts: () => listTurnsOnHosts(captureOwner(), startedBefore),
    isStorageBlocked: () => chain.isBlocked(),
    // Writes run one after the other.
    whenStored: () => chain.enqueueDurableWrite('all that was said', async () => {}),
    freezeTurnMarkers: () => persister.freezeTurnMarkers(),
    notePickedWritableDirectory: (pick) => grants.note(pick),
    replaceAutoTitle: (...args) => replaceAutoTitle(captureOwner(), ...args),
    onTurnEnded: (listener) => turnListeners.add(listener),
    // In turn with the writes: behind the answer, and before the next message.
    readTurnAnswer: (sessionId) =>
      chain.enqueueDurableWrite(`answer:${sessionId}`, ({ db }) => findTurnAnswer(db, sessionId)),
    onCreated: (listener) => newSessionListeners.add(listener),
    onStatusChanged: (listener) => statusListeners.add(listener),
    async dispose() {
      subscriptions.dispose()
      interactions.dispose()
      await persister.close()
      delivery.dispose()
    },
  }
}

/** In a turn of others the user allows what is asked, and nothing for good. */
function offeredTo(session: LiveSession | undefined, request: InteractionRequest): InteractionRequest {
  const isForOthers = session?.rights.trust === 'others'
  return isForOthers && request.kind === 'permission' ? { ...request, suggestions: [] } : request
}
