/*
 * Lets one session lead a team of others: it starts and ends teams, sends work out, brings reports
 * back and serves the windows by the router. `list` joins the stored workers with what the engine
 * says at the moment, and `require` finds a worker there before a method acts on it. Words for a
 * worker here go through `deliver`, for one on another computer through `workersElsewhere`;
 * `leadsElsewhere` serves leads that are on another computer. Changes are stored first and then
 * announced by `tell`.
 */
import { teamChannels } from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { MOST_IDLE_MINUTES, MOST_WORKERS, type OrcaTeamRecord, type OrcaWorkerRecord } from '@marnu/maker-shared/teams'
import { createId } from '@paralleldrive/cuid2'
import type { InputCoordinator, SessionHost } from '../engine'
import { requireInteger, requireObject, requireString } from '../foundation/arguments'
import { errorText } from '../foundation/errorCode'
import { createLogger } from '../foundation/logger'
import type { CaptureOwner, OwnerWork } from '../foundation/ownerWork'
import type { Router } from '../foundation/router'
import type { SessionRecords } from '../sessions'
import { createDelivery, type Delivery, type DeliveryDeps, type DeliveryOptions } from './delivery'
import { readLeadElsewhere } from './elsewhereStore'
import { createIdleRelease } from './idleRelease'
import { createLeadsElsewhere, type LeadsElsewhereDeps } from './leadsElsewhere'
import { createTeamLimits } from './limits'
import { createReports } from './reports'
import * as store from './teamStore'
import { createWorkerMaker, type WorkerMakerDeps } from './workerMaker'
import { parseWorker } from './workerRequest'
import { createWorkersElsewhere, type WorkersElsewhereDeps } from './workersElsewhere'

export interface TeamsOptions extends DeliveryDeps {
  readonly userDataDir: string
  readonly router: Pick<Router, 'serve'>
  readonly captureOwner: CaptureOwner
  readonly coordinator: DeliveryDeps['coordinator'] & Pick<InputCoordinator, 'stop' | 'drop' | 'whenStored'>
  readonly sessionHost: DeliveryDeps['sessionHost'] & Pick<SessionHost, 'closeSession' | 'refreshWhenResting'>
  /** What the agent has said last in a session. */
  readonly readLastAnswer: (sessionId: string) => Promise<string | null>
  readonly computers: WorkersElsewhereDeps['computers']
  readonly chooseModel: LeadsElsewhereDeps['chooseModel']
  readonly records: DeliveryDeps['records'] & WorkerMakerDeps['records'] & Pick<SessionRecords, 'whenStored'>
}

type StoppedBy = 'lead' | 'user'

export type Teams = ReturnType<typeof createTeams>

/** Sessions that give work to others. A worker is a session like any other; it only knows whom to report to. */
export function createTeams(options: TeamsOptions) {
  const { router, captureOwner, coordinator, sessionHost, records } = options
  const log = createLogger('teams')
  const limits = createTeamLimits(options.userDataDir)
  // `reports` is made further down. That works because this runs only after a delivery, when all
  // the parts exist. A failure is only logged, as nobody awaits this call.
  const { deliver, rightsOf } = createDelivery(options, (sessionId, error) => {
    reports
      .noteUndelivered(sessionId, error)
      .catch((failure) =>
        log.warn('a lead has not heard that its worker can not begin', { sessionId, error: errorText(failure) }),
      )
  })

  // `leadsElsewhere` is made after the other parts, so nothing may call this while they are still
  // being put together: it would throw. Windows hear by the push, leads on other computers by
  // `noteChange`.
  const tell = (owner: OwnerWork, leadSessionId: string) => {
    owner.push(teamChannels.localDb.orcaWorkflows.onOrcaWorkerChanged, { leadSessionId })
    leadsElsewhere.noteChange()
  }
  // True while something is under way or will go on by itself. Two inputs in a paused queue, with
  // no active one and no running turn, give false: nothing moves until the queue is let go on. A
  // queue in recovery counts no more than a paused one.
  const isWorking = (sessionId: string) => {
    const { activeClientId, pendingQueue, queuePaused, recovery } = coordinator.getProjection(sessionId)
    const goesOn = pendingQueue.length > 0 && !queuePaused && !recovery
    return Boolean(activeClientId) || goesOn || (sessionHost.getSession(sessionId)?.isTurnRunning() ?? false)
  }

  /** One that the user has stopped hears of it when he lets it go on. */
  async function deliverToLead(from: string, lead: string, message: string, about: DeliveryOptions = {}) {
    // `wasStopped` reads the database, so what is still being written has to be there first; else
    // a stop of just now could be missed.
    await records.whenStored()
    const isPaused = await store.wasStopped(captureOwner().db, lead)
    return deliver(from, lead, message, { ...about, isPaused })
  }

  /** To wherever its lead is. */
  const sayToLead = async (from: string, lead: string, message: string, clientId = createId()): Promise<Delivery> =>
    (await leadsElsewhere.keepReport(lead, clientId, message)) ?? deliverToLead(from, lead, message, { clientId })

  // Gets `sayToLead`, since the lead of a worker here may be on another computer: `keepReport`
  // then takes the text, and only when it gives no answer is the report delivered here.
  // `workersElsewhere` below has leads that are here, so it gets `deliverToLead` directly.
  const reports = createReports({
    captureOwner,
    coordinator,
    records,
    readLastAnswer: options.readLastAnswer,
    deliverToLead: sayToLead,
    tell,
    isWorking,
    log,
  })
  const workersElsewhere = createWorkersElsewhere({
    ...{ captureOwner, records, coordinator, deliverToLead, tell, log },
    computers: options.computers,
  })

  const idleRelease = createIdleRelease({
    sessionHost,
    isWorking,
    // Read whenever a timer is set, so a new limit counts from then on, while timers already
    // running keep the old one. With 5 a worker is released after 300,000 ms; with 0 no timer is
    // set.
    minutes: () => limits.read().workerIdleReleaseMinutes,
    log,
  })

  // The engine has the last word on a worker that is here: a stored 'done' becomes 'running' while
  // it works. This is worked out anew with each call and not written back. For a worker elsewhere
  // the stored status stands.
  async function list(leadSessionId: string): Promise<readonly OrcaWorkerRecord[]> {
    const workers = await store.listWorkers(captureOwner().db, leadSessionId)
    return workers.map((worker) => {
      const { computer } = worker
      if (computer) {
        return { ...worker, computer: { ...computer, isReachable: workersElsewhere.isReachable(computer.deviceId) } }
      }
      if (isWorking(worker.sessionId)) return { ...worker, status: 'running' }
      // The app ended while it worked.
      return worker.status === 'running' ? { ...worker, status: 'idle' } : worker
    })
  }

  /** By its id, its session or its label. */
  async function require(leadSessionId: string, reference: string): Promise<OrcaWorkerRecord> {
    // Exact and case-sensitive after trimming: ' tester ' finds 'tester', 'Tester' does not.
    // Should a reference fit several workers, the first in the list is taken.
    const found = (await list(leadSessionId)).find(({ id, sessionId, label }) =>
      [id, sessionId, label].includes(reference.trim()),
    )
    return found ?? throwIpcError('WORKER_NOT_FOUND', `worker ${reference} not found`)
  }

  async function start(leadSessionId: string): Promise<OrcaTeamRecord> {
    const owner = captureOwner()
    // Both checks come before the first write, so a refused start leaves nothing behind.
    if (await store.readTeamOfWorker(owner.db, leadSessionId)) {
      throwIpcError('PRECONDITION_FAILED', '[WORKER_CANNOT_NEST] a worker task cannot start collaboration')
    }
    if (!(await records.inputRecords.readCreateOptions(leadSessionId))) {
      throwIpcError('NOT_FOUND', 'there is no such session')
    }
    await store.insertTeam(owner.db, leadSessionId, Date.now())
    await store.setOrcaRole(owner.db, leadSessionId, 'lead')
    tell(owner, leadSessionId)
    // Its agent learns with its next start what it can do now.
    await sessionHost.refreshWhenResting(leadSessionId)
    return requireTeam(owner, leadSessionId)
  }

  const requireTeam = async (owner: OwnerWork, leadSessionId: string) =>
    (await store.readActiveTeam(owner.db, leadSessionId)) ?? throwIpcError('NOT_FOUND', 'no active team for this lead')

  const { createWorker, createOnce } = createWorkerMaker({
    captureOwner,
    records,
    hardLimit: () => limits.read().workerHardLimit,
    list,
    requireTeam,
    send,
    tell,
    rightsOf,
    openElsewhere: workersElsewhere.open,
  })

  async function send(leadSessionId: string, reference: string, message: string, about: DeliveryOptions = {}) {
    // Taken once, before the first await, so that the status, its undoing and the news all go to
    // the same owner.
    const owner = captureOwner()
    const worker = await require(leadSessionId, reference)
    const { sessionId, computer } = worker
    // First: from now on it owes its lead a report.
    await store.setWorkerStatus(owner.db, sessionId, 'running', Date.now())
    try {
      if (!computer) return { worker, delivery: await deliver(leadSessionId, sessionId, message, about) }
      // `deliver` fills these in by itself for a worker here. For one elsewhere the rights have to
      // be read on this side, where the lead's session is.
      const { clientId = createId(), rights = await rightsOf(leadSessionId) } = about
      return {
        worker,
        delivery: await workersElsewhere.say(worker, computer.deviceId, { clientId, text: message, rights }),
      }
    } catch (error) {
      // Without this, a worker that was 'done' would go on owing a report for a message that
      // failed. The status put back is the one `list` gave before it was set to 'running'.
      await store.setWorkerStatus(owner.db, sessionId, worker.status, Date.now())
      throw error
    } finally {
      tell(owner, leadSessionId)
    }
  }

  /** What a worker says to its lead before it is done. */
  async function report(workerSessionId: string, message: string): Promise<Delivery> {
    // The worker's status is left alone: a word in between is no end, so it still owes its final
    // report.
    const team = await store.readTeamOfWorker(captureOwner().db, workerSessionId)
    if (!team) return throwIpcError('WORKER_NOT_FOUND', 'this session works for no other one')
    return sayToLead(workerSessionId, team.leadSessionId, message)
  }

  async function idleWorker(leadSessionId: string, reference: string, by: StoppedBy): Promise<OrcaWorkerRecord> {
    const owner = captureOwner()
    const worker = await require(leadSessionId, reference)
    const { sessionId, status, computer } = worker
    if (worker.idleSince) throwIpcError('ALREADY_IDLE', `${worker.label} is idle already`)
    if (computer) await workersElsewhere.sleep(computer.deviceId, sessionId)
    else {
      if (status === 'running') {
        // Before the stop, because the stop ends the turn, and `reports` has to know by then who
        // asked for it.
        if (by === 'lead') reports.noteStopByLead(sessionId)
        await coordinator.stop(sessionId)
      }
      await sessionHost.closeSession(sessionId)
    }
    // Marked only after the steps above; if one of them throws, the worker does not count as idle
    // and the call can be tried again.
    await store.setWorkerIdle(owner.db, worker.id, Date.now())
    tell(owner, leadSessionId)
    // The record from before the change, still without `idleSince`. Who needs the new state has to
    // list again.
    return worker
  }

  async function archiveWorker(leadSessionId: string, reference: string, by: StoppedBy): Promise<OrcaWorkerRecord> {
    const owner = captureOwner()
    const worker = await require(leadSessionId, reference)
    if (by === 'lead' && worker.status === 'running' && !worker.computer) reports.noteStopByLead(worker.sessionId)
    await records.changeStatus(worker.sessionId, 'archived')
    tell(owner, leadSessionId)
    return worker
  }

  /** What a worker has read and run need not be kept at full length once it is put away. */
  async function compactResults(owner: OwnerWork, sessionId: string): Promise<void> {
    try {
      if (!(await store.hasWorked(owner.db, sessionId))) return
      // A result stored after the compaction would stay at full length.
      await records.whenStored()
      await owner.db.tx('toolResults.compactSession', { sessionId, now: Date.now() })
    } catch (error) {
      log.warn('the results of an archived worker stay as large as they are', { sessionId, error: errorText(error) })
    }
  }

  async function end(leadSessionId: string): Promise<void> {
    const owner = captureOwner()
    // Looked up before the team is ended, since no active one is found afterwards. A second call
    // therefore fails with NOT_FOUND.
    const team = await requireTeam(owner, leadSessionId)
    // First, so that no worker's end is reported any more, and none joins.
    await store.endTeam(owner.db, team.id, Date.now())
    await store.setOrcaRole(owner.db, leadSessionId, null)
    // Each failure is caught by itself, as `Promise.all` would otherwise reject at the first one
    // and the news below would not go out.
    const archive = (sessionId: string) =>
      records
        .changeStatus(sessionId, 'archived')
        .catch((error) => log.warn('a worker is not archived', { sessionId, error: errorText(error) }))
    // All at once: until it is its turn, an agent works on for nobody.
    await Promise.all((await store.listWorkerSessions(owner.db, team.id)).map(archive))
    tell(owner, leadSessionId)
  }

  // Made this late because it takes `createWorker`, a const from above. In this part the workers
  // are here and the lead is on another computer.
  const leadsElsewhere = createLeadsElsewhere({
    ...{ captureOwner, records, chooseModel: options.chooseModel, list, createWorker, send, end },
    sleep: (lead, worker) => idleWorker(lead, worker, 'lead'),
  })

  const idOf = (value: unknown) => requireString(value, 'sessionId')
  const stopServing = router.serve(teamChannels, {
    localDb: {
      orcaWorkflows: {
        getByLead: (_, id) => store.readActiveTeam(captureOwner().db, idOf(id)),
        // For a lead elsewhere the stored id is that of the hidden session, such as 'lead-w1' for
        // worker w1. The window gets the id that the lead has on its own computer.
        async getByWorkerSession(_, id) {
          const { db } = captureOwner()
          const team = await store.readTeamOfWorker(db, idOf(id))
          const lead = team && (await readLeadElsewhere(db, team.leadSessionId))
          return lead ? { ...team, leadSessionId: lead.sessionId } : team
        },
        listWorkersByLead: (_, id) => list(idOf(id)),
      },
    },
    teams: {
      start: (_, id) => start(idOf(id)),
      end: (_, id) => end(idOf(id)),
      createWorker: (_, id, worker) => createOnce(idOf(id), parseWorker(worker)),
      // What comes by this channel counts as the user's doing, so no stop by the lead is noted.
      // `workerId` goes through `require`, so a session id or a label fits too.
      async idleWorker(_, id, workerId) {
        await idleWorker(idOf(id), requireString(workerId, 'workerId'), 'user')
      },
      async archiveWorker(_, id, workerId) {
        await archiveWorker(idOf(id), requireString(workerId, 'workerId'), 'user')
      },
      forLeadElsewhere: leadsElsewhere.handlers,
      readLimits: () => limits.read(),
      setLimits(_, value) {
        const given = requireObject(value, 'limits')
        const limit = (name: 'workerSoftLimit' | 'workerHardLimit') =>
          requireInteger(given[name], name, { min: 1, max: MOST_WORKERS })
        const minutes = { min: 0, max: MOST_IDLE_MINUTES }
        // All three values are checked while the argument is built, so one bad value throws before
        // anything is written.
        return limits.writePatchAtomic({
          workerSoftLimit: limit('workerSoftLimit'),
          workerHardLimit: limit('workerHardLimit'),
          workerIdleReleaseMinutes: requireInteger(given.workerIdleReleaseMinutes, 'workerIdleReleaseMinutes', minutes),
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
    // The report comes first: the idle time starts once it is dealt with, and each further turn
    // end starts it anew. Sessions that work for nobody get no timer.
    async noteTurnEnd(...[sessionId, ...end]: Parameters<typeof reports.noteTurnEnd>): Promise<void> {
      await reports.noteTurnEnd(sessionId, ...end)
      if (await store.readTeamOfWorker(captureOwner().db, sessionId)) idleRelease.noteTurnEnd(sessionId)
    },
    makeUpForReports: reports.makeUp,
    followWorkersElsewhere: workersElsewhere.begin,
    listComputers: workersElsewhere.listComputers,
    /** No computer (null), or this one, may have workers here any more. */
    shutOut: leadsElsewhere.shutOut,
    limits: () => limits.read(),
    isLead: async (sessionId: string) => Boolean(await store.readActiveTeam(captureOwner().db, sessionId)),
    isWorker: async (sessionId: string) => Boolean(await store.readTeamOfWorker(captureOwner().db, sessionId)),
    /** A session was archived, deleted or brought back. */
    async noteStatus(sessionId: string, status: string): Promise<void> {
      // The session may be a worker, a lead or neither. `end` runs only for one with an active
      // team, since it throws without.
      const owner = captureOwner()
      if (status === 'archived') await compactResults(owner, sessionId)
      // A worker elsewhere counts as ended once its session here is not active, and its computer
      // has to hear of that.
      if (status !== 'active') await workersElsewhere.begin()
      const team = await store.readTeamOfWorker(owner.db, sessionId)
      if (team) {
        // With a hard limit of 4, a list of 5 takes the returning worker off the team, and a list
        // of 4 lets it stay.
        const isTooMany = (await list(team.leadSessionId)).length > limits.read().workerHardLimit
        // Its place was taken meanwhile: it is a session like any other.
        if (status === 'active' && isTooMany) await store.removeWorker(owner.db, sessionId)
        tell(owner, team.leadSessionId)
      }
      // Nobody is left to whom its workers could report.
      if (status !== 'active' && (await store.readActiveTeam(owner.db, sessionId))) await end(sessionId)
    },
    /** Of which worker the user should take notice now. */
    async switchFocus(leadSessionId: string, reference: string): Promise<OrcaWorkerRecord> {
      const owner = captureOwner()
      const worker = await require(leadSessionId, reference)
      await store.setWorkerFocus(owner.db, worker.teamId, worker.id, Date.now())
      tell(owner, leadSessionId)
      return worker
    },
    /** What a worker may know of its lead. */
    async readLead(workerSessionId: string) {
      const team = await store.readTeamOfWorker(captureOwner().db, workerSessionId)
      if (!team) return throwIpcError('WORKER_NOT_FOUND', 'this session works for no other one')
      const { leadSessionId } = team
      if (await readLeadElsewhere(captureOwner().db, leadSessionId)) {
        throwIpcError('UNSUPPORTED_CAPABILITY', 'your lead works on another computer: ask it by send_to_lead')
      }
      await records.whenStored()
      const status = isWorking(leadSessionId) ? 'running' : 'idle'
      return { lead_session_id: leadSessionId, status, result: await options.readLastAnswer(leadSessionId) }
    },
    /** What waits for a worker, with the ids by which it is taken back. */
    async queueOf(leadSessionId: string, reference: string) {
      const worker = await require(leadSessionId, reference)
      const { sessionId, computer } = worker
      if (computer) return { worker, ...(await workersElsewhere.queueOf(computer.deviceId, worker)) }
      // Without this a queue from before a restart could look empty.
      await coordinator.ensureQueueRestored(sessionId)
      const { pendingQueue, queuePaused } = coordinator.getProjection(sessionId)
      // `isOfLead` marks those that `takeBack` accepts; input with any other sender, or with none,
      // gives false.
      const waiting = pendingQueue.map(({ clientId, text, origin }) => ({
        ...{ clientId, text, isOfLead: origin?.senderSessionId === leadSessionId },
      }))
      return { worker, waiting, queuePaused }
    },
    /** Only what the lead itself has said; false when it is on its way already. */
    async takeBack(leadSessionId: string, reference: string, clientId: string): Promise<boolean> {
      const { sessionId, computer } = await require(leadSessionId, reference)
      if (computer) return workersElsewhere.takeBack(computer.deviceId, sessionId, clientId)
      const waiting = coordinator.getProjection(sessionId).pendingQueue.find((input) => input.clientId === clientId)
      return waiting?.origin?.senderSessionId === leadSessionId && coordinator.drop(sessionId, clientId)
    },
    dispose() {
      // First, so that no new call from a window reaches parts that are being taken down.
      stopServing()
      idleRelease.dispose()
      leadsElsewhere.dispose()
      workersElsewhere.dispose()
    },
  }
}
