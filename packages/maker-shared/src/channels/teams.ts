import type { OrcaTeamRecord, OrcaWorkerRecord, TeamLimits, WorkerRequest } from '../teams'
import { push, request } from './define'

/** Teams: sessions that give work to others. */
export const teamChannels = {
  localDb: {
    orcaWorkflows: {
      /** The active one. */
      getByLead: request<(leadSessionId: string) => OrcaTeamRecord | null>('local-db:orca-workflows:get-by-lead'),
      /** The team in which the session works for another one. */
      getByWorkerSession: request<(sessionId: string) => OrcaTeamRecord | null>(
        'local-db:orca-workflows:get-by-worker-session',
      ),
      listWorkersByLead: request<(leadSessionId: string) => readonly OrcaWorkerRecord[]>(
        'local-db:orca-workflows:list-workers-by-lead',
      ),
      onOrcaWorkerChanged: push<{ readonly leadSessionId: string }>('maker:orca:worker-changed'),
    },
  },
  teams: {
    start: request<(leadSessionId: string) => OrcaTeamRecord>('maker:team:start'),
    /** Archives its workers. */
    end: request<(leadSessionId: string) => void>('maker:team:end'),
    createWorker: request<(leadSessionId: string, worker: WorkerRequest) => OrcaWorkerRecord>('maker:worker:create'),
    /** Ends its agent; the next message wakes it. */
    idleWorker: request<(leadSessionId: string, workerId: string) => void>('maker:worker:idle'),
    archiveWorker: request<(leadSessionId: string, workerId: string) => void>('maker:worker:archive'),
    readLimits: request<() => TeamLimits>('maker:collaboration-settings:get'),
    /** The hard limit is never below the other one. */
    setLimits: request<(limits: TeamLimits) => TeamLimits>('maker:collaboration-settings:set'),
  },
}
