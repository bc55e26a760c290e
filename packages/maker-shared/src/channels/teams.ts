import type { OrcaTeamRecord, OrcaWorkerRecord, TeamLimits, WorkerRequest } from '../teams'
import { forDevices, push, request } from './define'

/** Teams: sessions that give work to others. */
export const teamChannels = {
  localDb: {
    orcaWorkflows: {
      /** The active one. */
      getByLead: request<(leadSessionId: string) => OrcaTeamRecord | null>(
        'local-db:orca-workflows:get-by-lead',
        forDevices,
      ),
      /** The team in which the session works for another one. */
      getByWorkerSession: request<(sessionId: string) => OrcaTeamRecord | null>(
        'local-db:orca-workflows:get-by-worker-session',
        forDevices,
      ),
      listWorkersByLead: request<(leadSessionId: string) => readonly OrcaWorkerRecord[]>(
        'local-db:orca-workflows:list-workers-by-lead',
        forDevices,
      ),
      onOrcaWorkerChanged: push<{ readonly leadSessionId: string }>('maker:orca:worker-changed', {
        topics: ['session'],
      }),
    },
  },
  teams: {
    start: request<(leadSessionId: string) => OrcaTeamRecord>('maker:team:start', forDevices),
    /** Archives its workers. */
    end: request<(leadSessionId: string) => void>('maker:team:end', forDevices),
    createWorker: request<(leadSessionId: string, worker: WorkerRequest) => OrcaWorkerRecord>(
      'maker:worker:create',
      forDevices,
    ),
    /** Ends its agent; the next message wakes it. */
    idleWorker: request<(leadSessionId: string, workerId: string) => void>('maker:worker:idle', forDevices),
    archiveWorker: request<(leadSessionId: string, workerId: string) => void>('maker:worker:archive', forDevices),
    readLimits: request<() => TeamLimits>('maker:collaboration-settings:get', forDevices),
    /** The hard limit is never below the other one. */
    setLimits: request<(limits: TeamLimits) => TeamLimits>('maker:collaboration-settings:set'),
  },
}
