import { randomUUID } from 'node:crypto'
import { teamChannels } from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import {
  MOST_WORKERS,
  makeWorkerLabel,
  type OrcaTeamRecord,
  type OrcaWorkerRecord,
  type WorkerRequest,
} from '@marnu/maker-shared/teams'
import { createId } from '@paralleldrive/cuid2'
import type { InputCoordinator, LiveSession, SessionHost, TurnOutcome } from '../engine'
import { requireInteger, requireObject, requireString } from '../foundation/arguments'
import { errorText } from '../foundation/errorCode'
import { createLogger } from '../foundation/logger'
import type { CaptureOwner, OwnerWork } from '../foundation/ownerWork'
import type { Router } from '../foundation/router'
import type { SessionRecords } from '../sessions'
import { createDelivery, type Delivery, type DeliveryDeps } from './delivery'
import { createTeamLimits } from './limits'
import * as store from './store'
import { normalizeOrcaWorkerLabel, parseWorker } from './workerRequest'

/** More of a report is read in the session of the worker. */
const MAX_REPORT_CHARS = 20_000

export interface TeamsOptions extends DeliveryDeps {
  readonly userDataDir: string
  readonly router: Pick<Router, 'serve'>
  readonly captureOwner: CaptureOwner
  readonly coordinator: DeliveryDeps['coordinator'] & Pick<InputCoordinator, 'stop' | 'drop'>
  readonly sessionHost: DeliveryDeps['sessionHost'] & Pick<SessionHost, 'closeSession'>
  /** What the agent has said last in a session. */
  readonly readLastAnswer: (sessionId: string) => Promise<string | null>
  readonly records: DeliveryDeps['records'] &
    Pick<SessionRecords, 'createSession' | 'makeWorktree' | 'changeStatus' | 'whenStored'>
}

type StoppedBy = 'lead' | 'user'

export type Teams = ReturnType<typeof createTeams>

/** Sessions that give work to others. A worker is a session like any other; it only knows whom to report to. */
export function createTeams(options: TeamsOptions) {
  const { router, captureOwner, coordinator, sessionHost, records, readLastAnswer } = options
  const log = createLogger('teams')
  const limits = createTeamLimits(options.userDataDir)
  let lastReservation: Promise<unknown> = Promise.resolve()
  /** Labels of workers that are being made, by lead. They count, too. */
  const inCreation = new Map<string, Set<string>>()
  /** Workers that their lead itself stops: it need not hear of that. */
  const stoppedByLead = new Set<string>()
  const { deliver, ...delivery } = createDelivery(options, (sessionId, error) => {
    noteUndelivered(sessionId, error).catch((failure) =>
      log.warn('a lead has not heard that its worker can not begin', { sessionId, error: errorText(failure) }),
    )
  })

  const tell = (owner: OwnerWork, leadSessionId: string) =>
    owner.push(teamChannels.localDb.orcaWorkflows.onOrcaWorkerChanged, { leadSessionId })
  const isWorking = (sessionId: string) => {
    const { activeClientId, pendingQueue, queuePaused, recovery } = coordinator.getProjection(sessionId)
    const goesOn = pendingQueue.length > 0 && !queuePaused && !recovery
    return Boolean(activeClientId) || goesOn || (sessionHost.getSession(sessionId)?.isTurnRunning() ?? false)
  }

  async function list(leadSessionId: string): Promise<readonly OrcaWorkerRecord[]> {
    const workers = await store.listWorkers(captureOwner().db, leadSessionId)
    return workers.map((worker) => {
      if (isWorking(worker.sessionId)) return { ...worker, status: 'running' }
      // The app ended while it worked.
      return worker.status === 'running' ? { ...worker, status: 'idle' } : worker
    })
  }

  /** By its id, its session or its label. */
  async function require(leadSessionId: string, reference: string): Promise<OrcaWorkerRecord> {
    const found = (await list(leadSessionId)).find(({ id, sessionId, label }) =>
      [id, sessionId, label].includes(reference.trim()),
    )
    return found ?? throwIpcError('WORKER_NOT_FOUND', `worker ${reference} not found`)
  }

  async function start(leadSessionId: string): Promise<OrcaTeamRecord> {
    const owner = captureOwner()
    if (await store.readTeamOfWorker(owner.db, leadSessionId)) {
      throwIpcError('PRECONDITION_FAILED', '[WORKER_CANNOT_NEST] a worker task cannot start collaboration')
    }
    if (!(await records.inputRecords.readCreateOptions(leadSessionId))) {
      throwIpcError('NOT_FOUND', 'there is no such session')
    }
    await store.insertTeam(owner.db, leadSessionId, Date.now())
    await store.setOrcaRole(owner.db, leadSessionId, 'lead')
    tell(owner, leadSessionId)
    return requireTeam(owner, leadSessionId)
  }

  const requireTeam = async (owner: OwnerWork, leadSessionId: string) =>
    (await store.readActiveTeam(owner.db, leadSessionId)) ?? throwIpcError('NOT_FOUND', 'no active team for this lead')

  async function createWorker(leadSessionId: string, request: WorkerRequest): Promise<OrcaWorkerRecord> {
    const owner = captureOwner()
    const team = await requireTeam(owner, leadSessionId)
    const making = inCreation.get(leadSessionId) ?? new Set()
    inCreation.set(leadSessionId, making)
    const reservation = lastReservation.then(() => reserve(leadSessionId, making, request))
    lastReservation = reservation.catch(() => undefined)
    const label = await reservation
    try {
      return await makeWorker(owner, team, label, request)
    } finally {
      making.delete(label)
      tell(owner, leadSessionId)
    }
  }

  /** Two that are made at once get neither the last place nor the same name. */
  async function reserve(
    leadSessionId: string,
    making: Set<string>,
    { label: wanted, role, task }: WorkerRequest,
  ): Promise<string> {
    const taken = new Set([...(await list(leadSessionId)).map(({ label }) => label), ...making])
    const { workerHardLimit } = limits.read()
    if (taken.size >= workerHardLimit) {
      throwIpcError('WORKER_LIMIT_HARD_EXCEEDED', `a team has at most ${workerHardLimit} workers; archive one first`)
    }
    const label = wanted ? normalizeOrcaWorkerLabel(wanted) : makeWorkerLabel(role ?? task ?? '', [...taken])
    if (taken.has(label)) throwIpcError('DUPLICATE_LABEL', `there is a worker named ${label} already`)
    making.add(label)
    return label
  }

  async function makeWorker(
    owner: OwnerWork,
    { id: teamId, leadSessionId }: OrcaTeamRecord,
    label: string,
    request: WorkerRequest,
  ) {
    const lead = await records.inputRecords.readCreateOptions(leadSessionId)
    if (!lead) return throwIpcError('NOT_FOUND', 'there is no such session')
    const { agentKind = lead.agentKind, role = 'developer', task } = request
    const isLeadsAgent = agentKind === lead.agentKind
    const model = request.model ?? (isLeadsAgent ? lead.model : '')
    const isLeadsModel = isLeadsAgent && model === lead.model
    const sessionId = randomUUID()
    const { workingDir, branch } = request.ownWorktree
      ? await records.makeWorktree.call({ sessionId, folder: lead.workingDir, name: label })
      : { workingDir: lead.workingDir, branch: null }
    await records.createSession(
      {
        id: sessionId,
        agentKind,
        model,
        providerId: request.providerId ?? (isLeadsAgent ? lead.providerId : null) ?? null,
        effort: request.effort ?? (isLeadsModel ? lead.effort : null),
        fastMode: request.fastMode ?? (isLeadsModel && (lead.fastMode ?? false)),
        // It may do what the user allows its lead, no more.
        permissionMode: lead.permissionMode,
        workingDir,
        workspaceKind: await store.readWorkspaceKind(owner.db, leadSessionId),
        title: label,
      },
      'desktop',
    )
    try {
      const worker = { id: createId(), teamId, sessionId, label, role, worktreeBranch: branch }
      await store.insertWorker(owner.db, worker, Date.now())
      // The team may have ended meanwhile.
      if ((await requireTeam(owner, leadSessionId)).id !== teamId) throwIpcError('NOT_FOUND', 'this team has ended')
      await store.setOrcaRole(owner.db, sessionId, 'worker')
      if (task?.trim()) await send(leadSessionId, sessionId, task.trim())
    } catch (error) {
      await records.changeStatus(sessionId, 'archived').catch(() => undefined)
      throw error
    }
    return require(leadSessionId, sessionId)
  }

  async function send(leadSessionId: string, reference: string, message: string) {
    const owner = captureOwner()
    const worker = await require(leadSessionId, reference)
    const delivery = await deliver(leadSessionId, worker.sessionId, message)
    await store.setWorkerStatus(owner.db, worker.sessionId, 'running', Date.now())
    tell(owner, leadSessionId)
    return { worker, delivery }
  }

  /** What a worker says to its lead before it is done. */
  async function report(workerSessionId: string, message: string): Promise<Delivery> {
    const team = await store.readTeamOfWorker(captureOwner().db, workerSessionId)
    if (!team) return throwIpcError('WORKER_NOT_FOUND', 'this session works for no other one')
    return deliver(workerSessionId, team.leadSessionId, message)
  }

  /** The lead hears how it went when it has given the task; what the user asks a worker is between the two. */
  async function noteTurnEnd({ id }: Pick<LiveSession, 'id'>, { kind, message, willResume }: TurnOutcome) {
    const owner = captureOwner()
    const team = await store.readTeamOfWorker(owner.db, id)
    if (!team || willResume) return
    const { leadSessionId } = team
    const status = ({ done: 'done', error: 'error', cancelled: 'idle' } as const)[kind]
    await store.setWorkerStatus(owner.db, id, status, Date.now())
    tell(owner, leadSessionId)
    await records.whenStored()
    const isOwnStop = stoppedByLead.delete(id) && kind === 'cancelled'
    if (isOwnStop || !(await store.isAwaited(owner.db, id, leadSessionId)) || !owner.isCurrent()) return
    // It may have been archived meanwhile.
    const { label, worktreeBranch: branch } = await store.readLabel(owner.db, id)
    if (kind === 'done') {
      const answer = (await readLastAnswer(id)) ?? ''
      const place = branch ? ` on the branch ${branch}` : ''
      const rest = answer.length > MAX_REPORT_CHARS ? '\n\n[The beginning is left out: read_session tells it.]' : ''
      await deliver(id, leadSessionId, `${label} has finished${place}:\n\n${answer.slice(-MAX_REPORT_CHARS)}${rest}`)
    } else {
      const reason =
        kind === 'cancelled' ? 'was stopped by the user' : `could not go on: ${message ?? 'its agent failed'}`
      await deliver(id, leadSessionId, `${label} ${reason}`)
    }
  }

  async function noteUndelivered(workerSessionId: string, error: string): Promise<void> {
    const owner = captureOwner()
    const team = await store.readTeamOfWorker(owner.db, workerSessionId)
    if (!team) return
    await store.setWorkerStatus(owner.db, workerSessionId, 'error', Date.now())
    tell(owner, team.leadSessionId)
    const { label } = await store.readLabel(owner.db, workerSessionId)
    await deliver(workerSessionId, team.leadSessionId, `${label} could not begin: ${error}`)
  }

  async function idleWorker(leadSessionId: string, reference: string, by: StoppedBy): Promise<OrcaWorkerRecord> {
    const owner = captureOwner()
    const worker = await require(leadSessionId, reference)
    if (worker.idleSince) throwIpcError('ALREADY_IDLE', `${worker.label} is idle already`)
    if (worker.status === 'running') {
      if (by === 'lead') stoppedByLead.add(worker.sessionId)
      await coordinator.stop(worker.sessionId)
    }
    await sessionHost.closeSession(worker.sessionId)
    await store.setWorkerIdle(owner.db, worker.id, Date.now())
    tell(owner, leadSessionId)
    return worker
  }

  async function archiveWorker(leadSessionId: string, reference: string, by: StoppedBy): Promise<OrcaWorkerRecord> {
    const owner = captureOwner()
    const worker = await require(leadSessionId, reference)
    if (by === 'lead' && worker.status === 'running') stoppedByLead.add(worker.sessionId)
    await records.changeStatus(worker.sessionId, 'archived')
    tell(owner, leadSessionId)
    return worker
  }

  async function end(leadSessionId: string): Promise<void> {
    const owner = captureOwner()
    const team = await requireTeam(owner, leadSessionId)
    // First, so that no worker's end is reported any more, and none joins.
    await store.endTeam(owner.db, team.id, Date.now())
    await store.setOrcaRole(owner.db, leadSessionId, null)
    for (const sessionId of await store.listWorkerSessions(owner.db, team.id)) {
      await records
        .changeStatus(sessionId, 'archived')
        .catch((error) => log.warn('a worker is not archived', { sessionId, error: errorText(error) }))
    }
    tell(owner, leadSessionId)
  }

  const idOf = (value: unknown) => requireString(value, 'sessionId')
  const stopServing = router.serve(teamChannels, {
    localDb: {
      orcaWorkflows: {
        getByLead: (_, id) => store.readActiveTeam(captureOwner().db, idOf(id)),
        getByWorkerSession: (_, id) => store.readTeamOfWorker(captureOwner().db, idOf(id)),
        listWorkersByLead: (_, id) => list(idOf(id)),
      },
    },
    teams: {
      start: (_, id) => start(idOf(id)),
      end: (_, id) => end(idOf(id)),
      createWorker: (_, id, worker) => createWorker(idOf(id), parseWorker(worker)),
      async idleWorker(_, id, workerId) {
        await idleWorker(idOf(id), requireString(workerId, 'workerId'), 'user')
      },
      async archiveWorker(_, id, workerId) {
        await archiveWorker(idOf(id), requireString(workerId, 'workerId'), 'user')
      },
      readLimits: () => limits.read(),
      setLimits(_, value) {
        const given = requireObject(value, 'limits')
        const limit = (name: 'workerSoftLimit' | 'workerHardLimit') =>
          requireInteger(given[name], name, { min: 1, max: MOST_WORKERS })
        return limits.writePatchAtomic({
          workerSoftLimit: limit('workerSoftLimit'),
          workerHardLimit: limit('workerHardLimit'),
        })
      },
    },
  })

  return {
    list,
    start,
    createWorker,
    send,
    report,
    idleWorker,
    archiveWorker,
    end,
    noteTurnEnd,
    limits: () => limits.read(),
    isLead: async (sessionId: string) => Boolean(await store.readActiveTeam(captureOwner().db, sessionId)),
    isWorker: async (sessionId: string) => Boolean(await store.readTeamOfWorker(captureOwner().db, sessionId)),
    /** A session was archived, deleted or brought back. */
    async noteStatus(sessionId: string, status: string): Promise<void> {
      const owner = captureOwner()
      const team = await store.readTeamOfWorker(owner.db, sessionId)
      if (team) {
        const isTooMany = (await list(team.leadSessionId)).length > limits.read().workerHardLimit
        // Its place was taken meanwhile: it is a session like any other.
        if (status === 'active' && isTooMany) await store.removeWorker(owner.db, sessionId)
        tell(owner, team.leadSessionId)
      }
      // Nobody is left to whom its workers could report.
      if (status !== 'active' && (await store.readActiveTeam(owner.db, sessionId))) await end(sessionId)
    },
    /** What waits for a worker, with the ids by which it is taken back. */
    async queueOf(leadSessionId: string, reference: string) {
      const worker = await require(leadSessionId, reference)
      await coordinator.ensureQueueRestored(worker.sessionId)
      const { pendingQueue, queuePaused } = coordinator.getProjection(worker.sessionId)
      return { worker, pendingQueue, queuePaused }
    },
    /** Only what the lead itself has said; false when it is on its way already. */
    async takeBack(leadSessionId: string, reference: string, clientId: string): Promise<boolean> {
      const { sessionId } = await require(leadSessionId, reference)
      const waiting = coordinator.getProjection(sessionId).pendingQueue.find((input) => input.clientId === clientId)
      return waiting?.origin?.senderSessionId === leadSessionId && coordinator.drop(sessionId, clientId)
    },
    dispose() {
      stopServing()
      delivery.dispose()
    },
  }
}
