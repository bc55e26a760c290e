import type { OrcaTeamRecord, OrcaWorkerRecord } from '@marnu/maker-shared/teams'
import { useCallback, useEffect, useState } from 'react'
import { hostBridge } from '../../host'
import { describeFailure } from '../../texts'

interface Team {
  /** That the session leads. */
  readonly led: OrcaTeamRecord | null
  /** In which it works for another one. */
  readonly joined: OrcaTeamRecord | null
  readonly workers: readonly OrcaWorkerRecord[]
}

/** The team of a session, also as agents and other windows change it. */
export function useTeam(sessionId: string) {
  const [team, setTeam] = useState<Team>()
  const [failure, setFailure] = useState<string>()
  const read = useCallback(async () => {
    const { orcaWorkflows } = hostBridge.localDb
    try {
      const [led, joined, workers] = await Promise.all([
        orcaWorkflows.getByLead(sessionId),
        orcaWorkflows.getByWorkerSession(sessionId),
        orcaWorkflows.listWorkersByLead(sessionId),
      ])
      setTeam({ led, joined, workers })
      setFailure(undefined)
    } catch (error) {
      setFailure(describeFailure(error))
    }
  }, [sessionId])
  useEffect(() => {
    void read()
    return hostBridge.localDb.orcaWorkflows.onOrcaWorkerChanged(({ leadSessionId }) => {
      if (leadSessionId === sessionId) void read()
    })
  }, [read, sessionId])
  return { team, failure, read }
}
