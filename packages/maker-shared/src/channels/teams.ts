import type {
  KnownOfWorker,
  NewsOfWorker,
  OrcaTeamRecord,
  OrcaWorkerRecord,
  TeamLimits,
  WordElsewhere,
  WorkerBegun,
  WorkerElsewhere,
  WorkerRequest,
} from '../teams'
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
    /** What the computer of a lead asks of the one where a worker of its team lives. Windows never ask it. */
    forLeadElsewhere: {
      open: request<(worker: WorkerElsewhere) => WorkerBegun>('maker:worker:open-for-lead', forDevices),
      tell: request<(sessionId: string, word: WordElsewhere) => 'steered' | 'queued' | 'started'>(
        'maker:lead-elsewhere:tell',
        forDevices,
      ),
      /** Answers once there is news, or after a while. */
      follow: request<(workers: readonly KnownOfWorker[]) => readonly NewsOfWorker[]>(
        'maker:lead-elsewhere:follow',
        forDevices,
      ),
      sleep: request<(sessionId: string) => void>('maker:lead-elsewhere:sleep', forDevices),
      /** Its lead has no use for it any more: it is stopped and archived. */
      release: request<(sessionId: string) => void>('maker:lead-elsewhere:release', forDevices),
    },
  },
}
