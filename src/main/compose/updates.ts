/*
 * Offers new versions of the app when an address of releases is configured, and otherwise answers
 * that there are none. The updater loads on demand and gets the `activity` checks, which tell it
 * what is still running; the updates of agents share both. A ready step starts it after launch.
 * The returned function gives others the update channel, or null without an address.
 */
import { updateChannels, updateOfferChannels } from '@marnu/maker-shared/channels'
import type { UpdateChannel } from '../cloud'
import { readAddress } from '../cloud/addresses'
import { createUpdateSettings, supportsBetaUpdateChannel } from '../updates/updateSettings'
import { connectAgentUpdates } from './agentUpdates'
import type { Core } from './core'
import type { Data } from './data'
import { createOnDemand } from './onDemand'
import type { Sessions } from './sessions'

const QUIT_BUDGET_MS = 10_000
/** Activities of the app that have sources of their own here. */
const TOLD_APART = ['turns', 'background tasks', 'schedules']

/** New versions of the app. Where it knows no address of releases nothing is asked and nothing shows. */
export function connectUpdates(core: Core, data: Data, sessions: Sessions): () => UpdateChannel | null {
  const { shell, router, network, userDataDir, quit, readySteps, texts, showNotice } = core
  const { sessionHost } = sessions
  const base = readAddress(process.env, 'TOVRA_UPDATES_URL')
  router.serve(updateOfferChannels, {
    // Served in either case, so a window can ask before it shows anything of updates.
    offersUpdates: () => base !== undefined,
    supportsBetaUpdateChannel: () => base !== undefined && supportsBetaUpdateChannel(process.platform, process.arch),
  })
  if (!base) {
    router.serveLater(updateChannels, async () => {})
    return () => null
  }
  const settings = createUpdateSettings(userDataDir)
  // Without a kind each session is compared with its own, which always fits. So
  // `hasBackgroundTask()` finds tasks of all agents and `hasBackgroundTask('pi')` only those of
  // one.
  const hasBackgroundTask = (kind?: string) =>
    sessionHost
      .listActiveSessions()
      .filter((one) => one.hasBackgroundTask() && (kind ?? one.agentKind) === one.agentKind)
  const activity = {
    anySessionInTurn: () => sessionHost.listActiveSessions().some((session) => session.isTurnRunning()),
    listClaudeBackgroundSessions: () => hasBackgroundTask('claude-code'),
    anyBackgroundBashRunning: () => hasBackgroundTask().length > 0,
    anyPiSubagentRunning: () => hasBackgroundTask('pi').length > 0,
    // From 'turns' and 'export' only 'export' would remain, as the others are asked for by the
    // checks above and below.
    listOtherActivities: () => quit.busyActivities().filter((name) => !TOLD_APART.includes(name)),
    async anySchedulerRunRunning() {
      // Who is signed out has none.
      const db = data.localDb.tryGetDbClient()
      // Without a database client the query is skipped, and undefined becomes false.
      return Boolean(await db?.queryOne("SELECT 1 FROM schedule_runs WHERE status = 'running' LIMIT 1"))
    },
  }
  const updates = createOnDemand(core)('updates', updateChannels, async () => {
    const { createUpdates } = await import('../updates')
    return createUpdates({
      ...{ shell, router, fetch: network.fetch, base, userDataDir, settings, activity },
      // The shutdown is begun first, with its reason and at most `QUIT_BUDGET_MS`, and isn't
      // awaited before the app is told to quit.
      quit() {
        void quit.beginShutdown(QUIT_BUDGET_MS, 'update-relaunch')
        shell.lifecycle.quit()
      },
      onNotInstalled: (reason) => showNotice(texts.t('update.failed', { reason })),
    })
  })
  // A server that doesn't answer keeps no other step waiting.
  readySteps.add('updates', () => {
    updates()
      .then((all) => all.start())
      .catch((error) => core.log.warn('the app looks for no new versions', error))
  })
  connectAgentUpdates(core, data, sessions, updates, activity)
  return () => ({
    readState: settings.channel.read,
    // Unlike `readState`, which needs the settings alone, this loads the updater.
    probeBeta: async () => (await updates()).probeBetaManifest(),
    enableBetaUnlessCustomized: async () => (await updates()).enableUncustomizedBetaChannel(),
  })
}
