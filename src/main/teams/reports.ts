import type { OrcaTeamRecord } from '@marnu/maker-shared/teams'
import type { InputCoordinator, TurnOutcome } from '../engine'
import { errorText } from '../foundation/errorCode'
import type { CaptureOwner, OwnerWork } from '../foundation/ownerWork'
import type { Logger } from '../foundation/types'
import type { SessionRecords } from '../sessions'
import type { Delivery } from './delivery'
import * as store from './teamStore'

/** More of a report is read in the session of the worker. */
const MAX_REPORT_CHARS = 20_000

export interface ReportsOptions {
  readonly captureOwner: CaptureOwner
  readonly coordinator: Pick<InputCoordinator, 'whenStored'>
  readonly records: Pick<SessionRecords, 'whenStored'>
  /** What the agent has said last in a session. */
  readonly readLastAnswer: (sessionId: string) => Promise<string | null>
  readonly deliverToLead: (from: string, lead: string, message: string, clientId?: string) => Promise<Delivery>
  readonly tell: (owner: OwnerWork, leadSessionId: string) => void
  readonly isWorking: (sessionId: string) => boolean
  readonly log: Pick<Logger, 'warn'>
}

type End = Pick<TurnOutcome, 'kind' | 'message'>

/**
 * What leads hear of the work that they have given away. A worker counts as running until its lead has the report in its
 * queue: what the end of the app comes in between of, the next start makes up for.
 */
export function createReports(options: ReportsOptions) {
  const { captureOwner, coordinator, records, readLastAnswer, deliverToLead, tell, isWorking, log } = options
  /** Workers that their lead itself stops: it need not hear of that. */
  const stoppedByLead = new Set<string>()

  /** `inputId`: with which message the turn began. That it ended like this is told once. */
  async function noteTurnEnd(sessionId: string, end: End, inputId: string | null): Promise<void> {
    const owner = captureOwner()
    const team = await store.readTeamOfWorker(owner.db, sessionId)
    if (!team) return
    await records.whenStored()
    const isOwnStop = stoppedByLead.delete(sessionId) && end.kind === 'cancelled'
    const isAwaited = !isOwnStop && (await store.isAwaited(owner.db, sessionId, team.leadSessionId, inputId))
    if (!owner.isCurrent()) return
    if (isAwaited) await report(owner, team, sessionId, end, inputId)
    const status = ({ done: 'done', error: 'error', cancelled: 'idle' } as const)[end.kind]
    // The next task may have begun.
    await store.setWorkerStatus(owner.db, sessionId, isWorking(sessionId) ? 'running' : status, Date.now())
    tell(owner, team.leadSessionId)
  }

  async function report(
    owner: OwnerWork,
    { leadSessionId }: OrcaTeamRecord,
    sessionId: string,
    end: End,
    inputId: string | null,
  ): Promise<void> {
    // A message that failed may be tried again, and then end well.
    const clientId = inputId ? `report-${end.kind}-${inputId}` : undefined
    if (clientId && (await store.hasMessage(owner.db, leadSessionId, clientId))) return
    await deliverToLead(sessionId, leadSessionId, await describeEnd(owner, sessionId, end), clientId)
    await coordinator.whenStored(leadSessionId)
  }

  async function describeEnd(owner: OwnerWork, sessionId: string, { kind, message }: End): Promise<string> {
    // It may have been archived meanwhile.
    const { label, worktreeBranch: branch } = await store.readLabel(owner.db, sessionId)
    if (kind === 'cancelled') return `${label} was stopped by the user`
    if (kind === 'error') return `${label} could not go on: ${message ?? 'its agent failed'}`
    const answer = (await readLastAnswer(sessionId)) ?? ''
    const place = branch ? ` on the branch ${branch}` : ''
    const rest = answer.length > MAX_REPORT_CHARS ? '\n\n[The beginning is left out: read_session tells it.]' : ''
    return `${label} has finished${place}:\n\n${answer.slice(-MAX_REPORT_CHARS)}${rest}`
  }

  return {
    noteTurnEnd,
    noteStopByLead: (sessionId: string) => void stoppedByLead.add(sessionId),
    async noteUndelivered(sessionId: string, error: string): Promise<void> {
      const owner = captureOwner()
      const team = await store.readTeamOfWorker(owner.db, sessionId)
      if (!team) return
      await store.setWorkerStatus(owner.db, sessionId, 'error', Date.now())
      tell(owner, team.leadSessionId)
      const { label } = await store.readLabel(owner.db, sessionId)
      await deliverToLead(sessionId, team.leadSessionId, `${label} could not begin: ${error}`)
    },
    /** Tells what the last run of the app has not come to tell. A turn that it cut off is no end. */
    async makeUp(): Promise<void> {
      for (const { sessionId, inputId, ...end } of await store.listUnreported(captureOwner().db)) {
        if (isWorking(sessionId)) continue
        await noteTurnEnd(sessionId, end, inputId).catch((error) =>
          log.warn('a lead has not heard how its worker is', { sessionId, error: errorText(error) }),
        )
      }
    },
  }
}
