import { createHash, randomUUID } from 'node:crypto'
import { authorityOf, modeOfReach, narrowest, rightsOfMode, type TurnRights } from '@marnu/maker-shared/authority'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import {
  makeWorkerLabel,
  type OrcaTeamRecord,
  type OrcaWorkerRecord,
  type WorkerElsewhere,
  type WorkerRequest,
} from '@marnu/maker-shared/teams'
import { createKeyedQueue, createWorkQueue } from '@marnu/maker-shared/workQueue'
import { createId } from '@paralleldrive/cuid2'
import type { CaptureOwner, OwnerWork } from '../foundation/ownerWork'
import type { SessionRecords } from '../sessions'
import * as store from './teamStore'
import { normalizeOrcaWorkerLabel } from './workerRequest'

export interface WorkerMakerDeps {
  readonly captureOwner: CaptureOwner
  readonly records: Pick<SessionRecords, 'inputRecords' | 'createSession' | 'makeWorktree' | 'changeStatus'>
  readonly hardLimit: () => number
  readonly list: (leadSessionId: string) => Promise<readonly OrcaWorkerRecord[]>
  readonly requireTeam: (owner: OwnerWork, leadSessionId: string) => Promise<OrcaTeamRecord>
  readonly send: (
    leadSessionId: string,
    worker: string,
    message: string,
    about: { readonly clientId: string; readonly rights: TurnRights },
  ) => Promise<unknown>
  /** How far the turn of a session goes. */
  readonly rightsOf: (sessionId: string) => Promise<TurnRights>
  readonly tell: (owner: OwnerWork, leadSessionId: string) => void
  /** Has the session made on another computer; `join` makes it a worker here. */
  readonly openElsewhere: (
    deviceId: string,
    worker: WorkerElsewhere,
    join: (worktreeBranch: string | null) => Promise<void>,
  ) => Promise<void>
}

/** Makes the sessions that work for others. */
export function createWorkerMaker(deps: WorkerMakerDeps) {
  const { captureOwner, records, hardLimit, list, requireTeam, send, tell, rightsOf, openElsewhere } = deps
  const inOrder = createWorkQueue()
  /** Labels of workers that are being made, by lead. They count, too. */
  const inCreation = new Map<string, Set<string>>()
  const inOrderOf = createKeyedQueue()

  /**
   * For the user. Who has not heard the answer may ask again: that makes one worker, which gets the same task once.
   */
  async function createOnce(leadSessionId: string, request: WorkerRequest): Promise<OrcaWorkerRecord> {
    const { sessionId, task } = request
    const rights = authorityOf('user')
    if (!sessionId) return createWorker(leadSessionId, request, rights)
    return inOrderOf(sessionId, async () => {
      const made = (await list(leadSessionId)).find((worker) => worker.sessionId === sessionId)
      if (!made) return createWorker(leadSessionId, request, rights)
      // The app ended between the worker and its task, or the user has changed that before he sent it again.
      await giveTask(leadSessionId, sessionId, task, rights)
      return made
    })
  }

  async function giveTask(leadSessionId: string, sessionId: string, task = '', rights: TurnRights): Promise<void> {
    const text = task.trim()
    if (!text) return
    // By this the queue knows it, too, as long as no agent has it.
    const clientId = `task-${createHash('sha256').update(text).digest('hex').slice(0, 32)}`
    if (await store.hasMessage(captureOwner().db, sessionId, clientId)) return
    await send(leadSessionId, sessionId, text, { clientId, rights })
  }

  /** `given`: without them the turn of its lead counts, in which it is made. */
  async function createWorker(
    leadSessionId: string,
    request: WorkerRequest,
    given?: TurnRights,
  ): Promise<OrcaWorkerRecord> {
    const owner = captureOwner()
    const rights = given ?? (await rightsOf(leadSessionId))
    const team = await requireTeam(owner, leadSessionId)
    const making = inCreation.get(leadSessionId) ?? new Set()
    inCreation.set(leadSessionId, making)
    const label = await inOrder(() => reserve(leadSessionId, making, request))
    try {
      return await makeWorker(owner, team, label, request, rights)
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
    const workerHardLimit = hardLimit()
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
    rights: TurnRights,
  ) {
    const lead = await records.inputRecords.readCreateOptions(leadSessionId)
    if (!lead) return throwIpcError('NOT_FOUND', 'there is no such session')
    const { agentKind = lead.agentKind, role = 'developer', task } = request
    const isLeadsAgent = agentKind === lead.agentKind
    const model = request.model ?? (isLeadsAgent ? lead.model : '')
    const isLeadsModel = isLeadsAgent && model === lead.model
    const sessionId = request.sessionId ?? randomUUID()
    // It may do what its lead may just now, no more and no less.
    const own = narrowest(rights, rightsOfMode(lead.permissionMode))
    const settings = {
      ...{ agentKind, model, planMode: lead.planMode ?? false },
      providerId: request.providerId ?? (isLeadsAgent ? lead.providerId : null) ?? null,
      effort: request.effort ?? (isLeadsModel ? lead.effort : null),
      fastMode: request.fastMode ?? (isLeadsModel && (lead.fastMode ?? false)),
    }
    const join = async (worktreeBranch: string | null) => {
      const worker = { id: createId(), teamId, sessionId, label, role, worktreeBranch }
      await store.insertWorker(owner.db, worker, Date.now())
      // The team may have ended meanwhile.
      if ((await requireTeam(owner, leadSessionId)).id !== teamId) throwIpcError('NOT_FOUND', 'this team has ended')
    }
    const { deviceId, folder, ownWorktree = false } = request
    let worktreeBranch: string | null = null
    if (deviceId) {
      const place = { ownWorktree, ...(folder && { folder }) }
      const about = { leadSessionId, leadTitle: lead.title ?? '', isModelWanted: request.model !== undefined }
      await openElsewhere(deviceId, { sessionId, label, role, ...settings, ...place, ...about, rights: own }, join)
    } else {
      const { workingDir, branch } = ownWorktree
        ? await records.makeWorktree.call({ sessionId, folder: lead.workingDir, name: label })
        : { workingDir: lead.workingDir, branch: null }
      await records.createSession(
        {
          ...settings,
          id: sessionId,
          permissionMode: modeOfReach(own.reach),
          extraDirs: lead.extraDirs ?? [],
          writableDirs: lead.writableDirs ?? [],
          workingDir,
          workspaceKind: await store.readWorkspaceKind(owner.db, leadSessionId),
          title: label,
        },
        'desktop',
      )
      worktreeBranch = branch
    }
    try {
      if (!deviceId) {
        await join(worktreeBranch)
        await store.setOrcaRole(owner.db, sessionId, 'worker')
      }
      await giveTask(leadSessionId, sessionId, task, rights)
    } catch (error) {
      await records.changeStatus(sessionId, 'archived').catch(() => undefined)
      throw error
    }
    const made = (await list(leadSessionId)).find((worker) => worker.sessionId === sessionId)
    return made ?? throwIpcError('WORKER_NOT_FOUND', `worker ${label} is gone already`)
  }

  return { createWorker, createOnce }
}
