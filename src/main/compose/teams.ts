import { teamChannels } from '@marnu/maker-shared/channels'
import { readLastAnswer } from '../sessions/rows/said'
import { onWorkEnded } from '../sessions/workEnds'
import type { Core } from './core'
import type { Data } from './data'
import { createOnDemand } from './onDemand'
import type { Sessions } from './sessions'

/** Sessions that give work to others. It loads with the first look at a team. */
export function connectTeams(core: Core, { captureOwner }: Data, sessions: Sessions): void {
  const { userDataDir, router, accounts, readySteps, quit, log } = core
  const { coordinator, sessionHost, records, tools } = sessions
  const teams = createOnDemand(core)('teams', teamChannels, async () => {
    const { createTeams } = await import('../teams')
    return createTeams({
      userDataDir,
      router,
      captureOwner,
      coordinator,
      sessionHost,
      records,
      readLastAnswer: (sessionId) => readLastAnswer(captureOwner().db, sessionId),
    })
  })
  /** Whether the session has to do with one. */
  const isConcerned = async (sessionId: string) =>
    Boolean(
      await captureOwner().db.queryOne('SELECT 1 FROM sessions WHERE id = ? AND orca_role IS NOT NULL', [sessionId]),
    )
  const whenConcerned = (sessionId: string, work: (all: Awaited<ReturnType<typeof teams>>) => Promise<void>) => {
    if (quit.isShuttingDown()) return
    isConcerned(sessionId)
      .then(async (isSo) => isSo && (await work(await teams())))
      .catch((error) => log.warn('a team has not heard of one of its sessions', { sessionId, error }))
  }
  onWorkEnded(sessions, (id, end, inputId) => whenConcerned(id, (all) => all.noteTurnEnd(id, end, inputId)))
  records.onStatusChanged(({ id, status }) => whenConcerned(id, (all) => all.noteStatus(id, status)))
  const makeUpForReports = async () => {
    const running = "SELECT 1 FROM orca_workers WHERE status = 'running' LIMIT 1"
    if (await captureOwner().db.queryOne(running)) await (await teams()).makeUpForReports()
  }
  // The window can be ready long before the database is.
  accounts.onStableOwnerPostCommit(() => void readySteps.add('reports of workers', makeUpForReports))
  tools.extendHelper(async (registry) => {
    const { addTeamTools } = await import('../tools/teams')
    addTeamTools(registry, teams)
  })
}
