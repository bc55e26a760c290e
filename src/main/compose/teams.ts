/*
 * Connects sessions that lead or work for others, here or on linked computers. Ends of work,
 * changes of status, an opened owner and a device shut out each begin with a small query, and only
 * a matching row makes whenThere load the teams and pass the news on. So sessions outside a team
 * cost one look at the database. Requests load the teams directly, and the tools get the loader.
 */
import { teamChannels } from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { readLastAnswer } from '../sessions/rows/said'
import { onWorkEnded } from '../sessions/workEnds'
import type { Teams } from '../teams'
import type { Core } from './core'
import type { Data } from './data'
import type { LinkedDevices } from './deviceLink'
import { createOnDemand, whenThere } from './onDemand'
import type { Sessions } from './sessions'

/** Sessions that give work to others. It loads with the first look at a team. */
export function connectTeams(
  core: Core,
  { captureOwner }: Data,
  sessions: Sessions,
  { link, isLinked, onShutOut }: LinkedDevices,
): void {
  const { userDataDir, router, accounts, readySteps, quit, log } = core
  const { coordinator, sessionHost, records, tools, consent } = sessions
  const load = async () => {
    const [{ createTeams }, { newSessionDefaults }] = await Promise.all([
      import('../teams'),
      import('../sessions/newSessionDefaults'),
    ])
    return createTeams({
      userDataDir,
      router,
      captureOwner,
      coordinator,
      sessionHost,
      records,
      readLastAnswer: (sessionId) => readLastAnswer(captureOwner().db, sessionId),
      async computers() {
        // Thrown only when other computers are wanted, so teams on this one work without an
        // account.
        if (!isLinked()) throwIpcError('PRECONDITION_FAILED', 'other computers need an account')
        const { invoke, onOnline, openComputers } = await link()
        return { ask: invoke, onOnline, list: openComputers }
      },
      chooseModel(agentKind, wanted) {
        const begun = { agentKind, providerId: null, effort: wanted.effort }
        // Without a named model the choice is left to the defaults, but the wanted effort still
        // counts: { effort: 'high' } gives an undefined choice, and begun carries 'high'.
        const chosen = wanted.model ? wanted : undefined
        return newSessionDefaults(captureOwner().db, begun, records.modelsOnOffer.call(), chosen)
      },
    })
  }
  const teams = createOnDemand(core)('teams', teamChannels, load, { ofOwner: true })
  // Takes the database at each call, so it asks that of the current owner. Callers care only
  // whether a row came back.
  const find = (sql: string, values: readonly string[] = []) => captureOwner().db.queryOne(sql, values)
  // Tells the teams about one session without holding up whoever reported it. Failures end in the
  // log.
  const whenConcerned = (sessionId: string, work: (all: Teams) => Promise<void>) => {
    // Quitting ends turns as well, and those must not load the teams into an app that is closing.
    if (quit.isShuttingDown()) return
    // A session without a role belongs to no team.
    const isConcerned = () => find('SELECT 1 FROM sessions WHERE id = ? AND orca_role IS NOT NULL', [sessionId])
    whenThere(isConcerned, teams, work).catch((error) =>
      log.warn('a team has not heard of one of its sessions', { sessionId, error }),
    )
  }
  onWorkEnded(sessions, (id, end, inputId) => whenConcerned(id, (all) => all.noteTurnEnd(id, end, inputId)))
  records.onStatusChanged(({ id, status }) => whenConcerned(id, (all) => all.noteStatus(id, status)))
  const isAnyRunning = () => find("SELECT 1 FROM orca_workers WHERE status = 'running' LIMIT 1")
  // A worker may have ended while nobody listened. Rows that still say 'running' when the owner
  // opens are the reason to look.
  const makeUpForReports = () => whenThere(isAnyRunning, teams, (all) => all.makeUpForReports())
  accounts.onOwnerOpened(() => readySteps.add('reports of workers', makeUpForReports))
  // Either is reason enough: an entry in orca_remote_opens, or a worker placed on another device
  // and not yet released. The limit applies to both halves together, so one row at most comes
  // back.
  const isAnyElsewhere = () =>
    find(`SELECT 1 FROM orca_remote_opens UNION ALL
      SELECT 1 FROM orca_workers WHERE execution_device_id IS NOT NULL AND remote_released_at IS NULL LIMIT 1`)
  accounts.onOwnerOpened(() =>
    readySteps.add('workers on other computers', async () => {
      // Without a link nothing could be followed, so not even the query is made.
      if (isLinked()) await whenThere(isAnyElsewhere, teams, (all) => all.followWorkersElsewhere())
    }),
  )
  // The query asks whether any session here is led from elsewhere. Which of them concern this
  // device is left to shutOut.
  onShutOut.add(async (deviceId) => {
    const isAnyForOthers = () =>
      find("SELECT 1 FROM sessions WHERE orca_role = 'lead' AND orca_remote_lead IS NOT NULL")
    await whenThere(isAnyForOthers, teams, (all) => all.shutOut(deviceId))
  })
  tools.extendHelper(async (registry) => {
    const { addTeamTools } = await import('../tools/teams')
    // Gets the loader and not the loaded teams, so that registering the tools doesn't load them.
    addTeamTools(registry, teams, consent)
  })
}
