import { teamChannels } from '@marnu/maker-shared/channels'
import { readLastAnswer } from '../sessions/rows/said'
import { onWorkEnded } from '../sessions/workEnds'
import type { Teams } from '../teams'
import type { Core } from './core'
import type { Data } from './data'
import { createOnDemand, whenThere } from './onDemand'
import type { Sessions } from './sessions'

/** Sessions that give work to others. It loads with the first look at a team. */
export function connectTeams(core: Core, { captureOwner }: Data, sessions: Sessions): void {
  const { userDataDir, router, accounts, readySteps, quit, log } = core
  const { coordinator, sessionHost, records, tools } = sessions
  const load = async () => {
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
  }
  const teams = createOnDemand(core)('teams', teamChannels, load, { ofOwner: true })
  const find = (sql: string, values: readonly string[] = []) => captureOwner().db.queryOne(sql, values)
  const whenConcerned = (sessionId: string, work: (all: Teams) => Promise<void>) => {
    if (quit.isShuttingDown()) return
    const isConcerned = () => find('SELECT 1 FROM sessions WHERE id = ? AND orca_role IS NOT NULL', [sessionId])
    whenThere(isConcerned, teams, work).catch((error) =>
      log.warn('a team has not heard of one of its sessions', { sessionId, error }),
    )
  }
  onWorkEnded(sessions, (id, end, inputId) => whenConcerned(id, (all) => all.noteTurnEnd(id, end, inputId)))
  records.onStatusChanged(({ id, status }) => whenConcerned(id, (all) => all.noteStatus(id, status)))
  const isAnyRunning = () => find("SELECT 1 FROM orca_workers WHERE status = 'running' LIMIT 1")
  const makeUpForReports = () => whenThere(isAnyRunning, teams, (all) => all.makeUpForReports())
  accounts.onOwnerOpened(() => readySteps.add('reports of workers', makeUpForReports))
  tools.extendHelper(async (registry) => {
    const { addTeamTools } = await import('../tools/teams')
    addTeamTools(registry, teams)
  })
}
