/*
 * Runs workers on this computer for leads that sit on other linked computers. A hidden local
 * session stands in as the lead of each, with an id that leadIdOf derives from the worker's
 * session id, so the team functions handed in as deps work on it as on a local team. Opening,
 * messages, sleep and release go through a queue keyed by the worker's session id. News flows back
 * by long poll: follow parks a waker in a shared set, and noteChange wakes those that wait to read
 * the store again. Reports stay stored until the lead's computer confirms them.
 */
import { AGENT_KINDS, type AgentKind } from '@marnu/maker-shared/agentKinds'
import { authorityOf, modeOfReach, type TurnRights } from '@marnu/maker-shared/authority'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { recordsIn, textOf } from '@marnu/maker-shared/records'
import type {
  KnownOfWorker,
  NewsOfWorker,
  OrcaWorkerRecord,
  WorkerBegun,
  WorkerElsewhere,
  WorkerRequest,
} from '@marnu/maker-shared/teams'
import { createKeyedQueue } from '@marnu/maker-shared/workQueue'
import { requireBoolean, requireEnum, requireObject, requireString } from '../foundation/arguments'
import type { CaptureOwner } from '../foundation/ownerWork'
import { type Caller, requireLinkedDevice } from '../foundation/router'
import { timeLimit } from '../foundation/timeLimit'
import { untilAborted } from '../foundation/untilAborted'
import type { SessionRecords } from '../sessions'
import type { Delivery, DeliveryOptions } from './delivery'
import * as elsewhere from './elsewhereStore'
import * as store from './teamStore'
import { normalizeOrcaWorkerLabel } from './workerRequest'

/**
 * open spreads the chosen record into createSession, so a field added here lands in the new
 * session as well.
 */
export interface ModelChoice {
  readonly model: string
  readonly providerId: string | null
  readonly effort: string | null
  readonly fastMode: boolean
}

export interface LeadsElsewhereDeps {
  readonly captureOwner: CaptureOwner
  readonly records: Pick<SessionRecords, 'createSession' | 'changeStatus'>
  /** The wanted model if there is a provider for it, else what the user works with here. */
  readonly chooseModel: (agentKind: AgentKind, wanted: ModelChoice) => Promise<ModelChoice | null>
  /**
   * Here and below, `lead` is the id of the hidden session on this computer, not that of the
   * session on the other one.
   */
  readonly list: (leadSessionId: string) => Promise<readonly OrcaWorkerRecord[]>
  readonly createWorker: (lead: string, request: WorkerRequest, rights: TurnRights) => Promise<OrcaWorkerRecord>
  readonly send: (
    lead: string,
    worker: string,
    message: string,
    about: DeliveryOptions,
  ) => Promise<{ readonly delivery: Delivery }>
  readonly sleep: (lead: string, worker: string) => Promise<unknown>
  readonly end: (lead: string) => Promise<void>
}

/** So long a lead's computer waits for news; then it asks again. */
const FOLLOW_MS = 40_000
const MAX_TEXT_CHARS = 100_000

/** Workers here whose leads are on other computers. Each has a team of its own, led by a session that nobody sees. */
export function createLeadsElsewhere(deps: LeadsElsewhereDeps) {
  const { captureOwner, records, list, createWorker, send, end } = deps
  // Keyed by the worker's session id, so that a repeated open or a release doesn't run between the
  // checks and writes of another command for the same worker.
  const inOrder = createKeyedQueue()
  const waiting = new Set<() => void>()
  // Aborted by dispose. A follow that waits then reads once more and returns, instead of waiting
  // on.
  const over = new AbortController()

  // Can be repeated after an attempt that broke off halfway: the session is created only if it is
  // missing, and insertTeam adds no second active team. createWorker comes last, because a listed
  // worker is the sign for the next call that nothing is left to do.
  async function open(deviceId: string, worker: WorkerElsewhere): Promise<WorkerBegun> {
    const { db } = captureOwner()
    const { sessionId, label, role, ownWorktree = false, folder, agentKind, planMode, rights } = worker
    const lead = elsewhere.leadIdOf(sessionId)
    // The answer may have been lost.
    const [made] = await list(lead)
    if (made) {
      await requireOwn(deviceId, sessionId)
      return made
    }
    // The folder must be among the recent ones here. Without a folder there is nothing to check:
    // the session becomes a dialogue with an empty workingDir.
    if (folder && !(await store.isProjectOfUser(db, folder))) {
      throwIpcError('PERMISSION_DENIED', 'the user has not worked in this folder on that computer')
    }
    const { model, providerId, effort, fastMode, isModelWanted } = worker
    // The choice may fall back to another model. If A is asked for and B comes back, B is used,
    // unless isModelWanted is set: then the opening fails before anything is created.
    const choice = await deps.chooseModel(agentKind, { model, providerId, effort, fastMode })
    if (!choice || (isModelWanted && choice.model !== model)) {
      throwIpcError('PRECONDITION_FAILED', `no provider on that computer offers ${isModelWanted ? model : 'a model'}`)
    }
    // A session left by an earlier attempt is kept as it is, with the model and mode that it got
    // then.
    if (!(await elsewhere.hasSession(db, lead))) {
      const mode = { permissionMode: modeOfReach(rights.reach), planMode }
      const place = { workingDir: folder ?? '', workspaceKind: folder ? 'project' : 'dialogue' } as const
      const title = worker.leadTitle
      await records.createSession({ id: lead, agentKind, title, ...choice, ...mode, ...place }, 'desktop', {
        isHidden: true,
      })
    }
    // Ownership is looked up in this record. It stands before the worker does, so if createWorker
    // fails, the device can still release what was made so far.
    await elsewhere.placeLead(db, deviceId, worker)
    await store.insertTeam(db, lead, Date.now())
    await store.setOrcaRole(db, lead, 'lead')
    return createWorker(lead, { sessionId, label, ownWorktree, ...(role && { role }) }, rights)
  }

  /** Nobody but the computer of its lead commands a worker. */
  async function requireOwn(deviceId: string, sessionId: string) {
    const lead = elsewhere.leadIdOf(sessionId)
    const known = await elsewhere.readLeadElsewhere(captureOwner().db, lead)
    // Without a record the device id is undefined and matches none. An unknown worker and one of
    // another device get the same error.
    if (known?.deviceId !== deviceId) return throwIpcError('WORKER_NOT_FOUND', 'there is no such worker')
    return { lead, senderSessionId: known.sessionId }
  }

  // Undefined means nothing new. If the caller knows 'running' and the worker still runs with no
  // report kept, nothing is told; if it is 'done' by now, that is news.
  async function readNews(deviceId: string, { sessionId, status, heard }: KnownOfWorker) {
    const { db } = captureOwner()
    const lead = elsewhere.leadIdOf(sessionId)
    // No error as in requireOwn: it would fail the whole poll, and with it the news of the other
    // workers. The null counts as news whatever the caller knew, so the poll returns at once.
    if ((await elsewhere.readLeadElsewhere(db, lead))?.deviceId !== deviceId)
      return { sessionId, status: null, reports: [] }
    // Confirmed reports go before the rest is read. What isn't confirmed is sent again, so a lost
    // answer loses no report.
    if (heard.length) await elsewhere.forgetReports(db, lead, heard)
    const [worker] = await list(lead)
    const reports = await elsewhere.readReports(db, lead)
    const now = worker?.status ?? null
    return reports.length || now !== status ? { sessionId, status: now, reports } : undefined
  }

  async function follow(deviceId: string, workers: readonly KnownOfWorker[]): Promise<readonly NewsOfWorker[]> {
    // Made once, outside the loop: the limit holds for the whole call, however often a change
    // wakes it.
    const late = AbortSignal.any([over.signal, timeLimit(FOLLOW_MS)])
    for (;;) {
      let wake = () => {}
      const changed = new Promise<void>((resolve) => {
        wake = resolve
      })
      // Must come before the reading. A change during readNews then has already resolved the
      // promise, and the wait below ends at once; registered later, that change would go unnoticed
      // until the next one or the time limit.
      waiting.add(wake)
      try {
        const news = (await Promise.all(workers.map((worker) => readNews(deviceId, worker)))).filter((one) => !!one)
        // Checked after reading, so a call that runs out of time still takes along what came last.
        // Otherwise it returns an empty list.
        if (news.length || late.aborted) return news
        await untilAborted(changed, late).catch(() => undefined)
      } finally {
        waiting.delete(wake)
      }
    }
  }

  /** A team has changed that may be followed from elsewhere. */
  function noteChange(): void {
    // The wakers don't say which team has changed: each waiting follow reads its own workers
    // again, and waits on if nothing is new for it.
    for (const wake of [...waiting]) wake()
  }

  async function release(lead: string): Promise<void> {
    const { db } = captureOwner()
    // An opening that broke off before insertTeam has left no active team. Then there is only the
    // hidden session to archive.
    if (await store.readActiveTeam(db, lead)) await end(lead)
    await records.changeStatus(lead, 'archived')
  }

  const idOf = (value: unknown) => requireString(value, 'sessionId', { maxLength: 50 })
  const deviceOf = (caller: Caller) => requireLinkedDevice(caller).deviceId
  return {
    handlers: {
      open(caller: Caller, value: unknown) {
        const { deviceId, shutOut } = requireLinkedDevice(caller)
        // Parsed before queueing, since the key of the queue comes from it.
        const worker = parseWorkerElsewhere(value)
        return inOrder(worker.sessionId, async () => {
          const begun = await open(deviceId, worker)
          // It was shut out meanwhile, and all that it had here has ended before this was there.
          if (shutOut?.aborted) await release(elsewhere.leadIdOf(worker.sessionId))
          return begun
        })
      },
      tell(caller: Caller, id: unknown, value: unknown) {
        const [deviceId, sessionId, word] = [deviceOf(caller), idOf(id), requireObject(value, 'word')]
        const clientId = requireString(word.clientId, 'clientId', { maxLength: 200 })
        const text = requireString(word.text, 'text', { maxLength: MAX_TEXT_CHARS })
        // Ownership is checked within the queue, as an open or release ahead of this one may
        // change it.
        return inOrder(sessionId, async () => {
          const { lead, senderSessionId } = await requireOwn(deviceId, sessionId)
          // It came before, and the answer was lost.
          if (await store.hasMessage(captureOwner().db, sessionId, clientId)) return 'queued' as const
          // The message brings its own rights; those from the opening aren't looked up.
          const rights = elsewhere.readRights(word.rights)
          return (await send(lead, sessionId, text, { clientId, rights, senderSessionId })).delivery
        })
      },
      follow(caller: Caller, value: unknown) {
        // Workers beyond the first 200 are dropped from this call without an error.
        const known = recordsIn(value).slice(0, 200)
        // The status is taken unchecked because readNews merely compares it: a missing or odd
        // value counts as a difference and brings an answer at once.
        const workers = known.map(({ sessionId, status, heard }) => ({
          sessionId: idOf(sessionId),
          status: status as KnownOfWorker['status'],
          heard: Array.isArray(heard) ? heard.filter((id) => typeof id === 'string') : [],
        }))
        return follow(deviceOf(caller), workers)
      },
      sleep: (caller: Caller, id: unknown) =>
        inOrder(idOf(id), async () => {
          const { lead } = await requireOwn(deviceOf(caller), idOf(id))
          const [worker] = await list(lead)
          // It may have been asked before.
          if (!worker?.idleSince) await deps.sleep(lead, idOf(id))
        }),
      release: (caller: Caller, id: unknown) =>
        inOrder(idOf(id), async () => {
          const lead = elsewhere.leadIdOf(idOf(id))
          // What was never opened is released, too.
          const known = await elsewhere.readLeadElsewhere(captureOwner().db, lead)
          // A worker of another device is passed over in silence here, whereas tell and sleep
          // throw.
          if (known?.deviceId === deviceOf(caller)) await release(lead)
        }),
    },
    noteChange,
    /** Keeps a word until the lead's computer has it. Undefined for a lead that is here. */
    async keepReport(leadSessionId: string, id: string, text: string): Promise<Delivery | undefined> {
      const { db } = captureOwner()
      if (!(await elsewhere.readLeadElsewhere(db, leadSessionId))) return undefined
      if (!(await elsewhere.keepReport(db, leadSessionId, id, text))) {
        throwIpcError('PRECONDITION_FAILED', 'your lead has not heard your last messages yet')
      }
      // Ends the lead's waiting poll now, rather than leaving the report until its time limit.
      noteChange()
      return 'queued'
    },
    /** A device may not work here any more, or none: nor may what it has begun. */
    async shutOut(deviceId: string | null): Promise<void> {
      // This doesn't go through the queue, so an open under way isn't waited for: its handler
      // looks at the shutOut signal when it is through and releases the worker itself.
      await Promise.all((await elsewhere.listLeadsElsewhere(captureOwner().db, deviceId)).map(release))
    },
    dispose: () => over.abort(),
  }
}

/**
 * Fields read with a require function throw if they don't fit. Those read with `text` are optional
 * and cut to 1000 characters instead of refused. An empty role or folder is left out altogether,
 * and without rights the worker gets those of a 'visitor'.
 */
function parseWorkerElsewhere(value: unknown): WorkerElsewhere {
  const given = requireObject(value, 'worker')
  const text = (name: string) => textOf(given[name])?.slice(0, 1000)
  const [role, folder] = [text('role'), text('folder')]
  return {
    sessionId: requireString(given.sessionId, 'sessionId', { maxLength: 50 }),
    label: normalizeOrcaWorkerLabel(given.label),
    agentKind: requireEnum(given.agentKind, AGENT_KINDS, 'agentKind'),
    model: text('model') ?? '',
    isModelWanted: requireBoolean(given.isModelWanted, 'isModelWanted'),
    providerId: text('providerId') ?? null,
    effort: text('effort') ?? null,
    fastMode: requireBoolean(given.fastMode, 'fastMode'),
    planMode: requireBoolean(given.planMode, 'planMode'),
    ownWorktree: given.ownWorktree === true,
    rights: elsewhere.readRights(given.rights ?? authorityOf('visitor')),
    leadSessionId: requireString(given.leadSessionId, 'leadSessionId', { maxLength: 200 }),
    leadTitle: text('leadTitle') ?? '',
    ...(role && { role }),
    ...(folder && { folder }),
  }
}
