import fs from 'node:fs'
import { setTimeout as wait } from 'node:timers/promises'
import { createAppInput } from '@marnu/maker-shared/appInput'
import { UPDATE_TRIGGER } from '@marnu/maker-shared/appUpdates'
import { passOn } from '@marnu/maker-shared/authority'
import { createLogger } from '../foundation/logger'
import type { OwnerWork } from '../foundation/ownerWork'
import type { RelaunchActivitySources, Updates } from '../updates'
import { CALLER_TURN_LIMIT_MS } from '../updates/limits'
import type { Core } from './core'
import type { Data } from './data'
import { loadOnce, whenThere } from './onDemand'
import type { Sessions } from './sessions'

const TURN_LOOK_MS = 300
const RECORDS_FILE = 'agent-app-updates.json'

interface UpdateOwner {
  readonly ownerId: string
  readonly work: OwnerWork
  readonly file: string
}

/** Lets agents propose to install a new version, and tells their sessions how it went. */
export function connectAgentUpdates(
  { shell, accounts, activeOwner, texts, readySteps, log }: Core,
  { captureOwner }: Data,
  { sessionHost, coordinator, records, tools }: Sessions,
  updates: () => Promise<Updates>,
  activity: RelaunchActivitySources,
): void {
  const recordsFile = () => accounts.ownerScopedUserDataPath(RECORDS_FILE)
  const { inputRecords } = records

  /** Whoever was away as his update failed hears of it once his data is open again. */
  let mayHaveNotices = false
  const service = loadOnce(async () => {
    mayHaveNotices = true
    const [
      { createAgentAppUpdateService },
      { readRecords, removeRestartRecord, writeRecords },
      { apply, readyVersion },
    ] = await Promise.all([
      import('../updates/agentUpdates'),
      import('../updates/agentUpdates/restartRecords'),
      updates(),
    ])
    const updateLog = createLogger('updates')
    return createAgentAppUpdateService<UpdateOwner>({
      countOtherRunningTasks: (sessionId) =>
        sessionHost.listActiveSessions().filter((session) => session.isTurnRunning() && session.id !== sessionId)
          .length,
      hasBackgroundWork: async () =>
        activity.anyBackgroundBashRunning() ||
        activity.listOtherActivities().length > 0 ||
        (await activity.anySchedulerRunRunning()),
      captureOwner() {
        const ownerId = activeOwner()
        return ownerId === null ? null : { ownerId, work: captureOwner(), file: recordsFile() }
      },
      isOwnerCurrent: ({ work }) => work.isCurrent(),
      notify,
      marker: {
        list: ({ file }) => readRecords(file, 'report', updateLog),
        add: ({ file }, record) => writeRecords(file, [...readRecords(file, 'before-write', updateLog), record]),
        remove: ({ file }, requestId) => removeRestartRecord(file, requestId, updateLog),
      },
      async ask(sessionId, request) {
        const decision = await records.questions.ask(sessionId, request)
        return decision.kind === 'permission' && decision.behavior === 'allow'
      },
      ...{ apply, readyVersion, waitForCallerTurnToEnd },
      runningVersion: shell.facts.version,
      platform: process.platform,
      now: Date.now,
      pid: process.pid,
      t: texts.t,
      log: updateLog,
    })
  })

  /** Its agent reads it, and can go on with what it had to leave. */
  async function notify({ work }: UpdateOwner, sessionId: string, clientId: string, text: string): Promise<void> {
    const isTold = 'SELECT 1 FROM messages WHERE session_id = ? AND client_id = ?'
    if (await work.db.queryOne(isTold, [sessionId, clientId])) return
    const createOpts = await inputRecords.readCreateOptions(sessionId)
    if (!createOpts) return // the session is gone, and with it who could hear of it
    const authority = passOn('app', await inputRecords.readLastRights(sessionId))
    await coordinator.ensureQueueRestored(sessionId)
    coordinator.enqueue(
      sessionId,
      createAppInput({ authority, clientId, text, kept: text, createOpts, originalSyntheticTrigger: UPDATE_TRIGGER }),
    )
    await coordinator.whenStored(sessionId)
  }

  async function waitForCallerTurnToEnd(sessionId: string): Promise<boolean> {
    for (const deadline = Date.now() + CALLER_TURN_LIMIT_MS; Date.now() < deadline; await wait(TURN_LOOK_MS)) {
      if (!sessionHost.getSession(sessionId)?.isTurnRunning()) return true
    }
    return false
  }

  accounts.onOwnerOpened(() =>
    readySteps.add('results of updates', () => {
      const owner = { ownerId: activeOwner() ?? '', work: captureOwner(), file: recordsFile() }
      return whenThere(
        async () => mayHaveNotices || fs.existsSync(owner.file),
        service,
        async (all) => {
          await all.reportAfterRelaunch(owner)
          await all.flushNotices()
        },
      )
    }),
  )
  tools.extendHelper(async (registry) => {
    // Without it the agents keep their other tools.
    const all = await updates().catch((error) => log.warn('agents can not propose updates', error))
    if (!all?.canInstall) return
    const { addUpdateTool } = await import('../updates/agentUpdates/updateTool')
    addUpdateTool(registry, await service())
  })
}
