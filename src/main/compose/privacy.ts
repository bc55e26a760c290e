/*
 * Connects reporting to the app and puts off loading its code until there is a reason. What is on
 * offer and the opening of the logs folder are answered here; the other channels go to a part
 * created on demand. Besides a request, three events can create it: the opening of an owner's data
 * while there is work to do, signs of an earlier crash, and a shutdown after an uncaught
 * exception. The first needs a cloud, the other two a target for logs.
 */
import fs from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { CURRENT_MARNU_REGION } from '@marnu/maker-shared/brandIdentity'
import { privacyChannels } from '@marnu/maker-shared/channels'
import type { Accounts } from '../accounts'
import type { Cloud } from '../cloud'
import { createDeviceId } from '../cloud/deviceId'
import { isAbnormalEnd } from '../foundation/diagnostics/runMarkers'
import { readReportTargets } from '../privacy/reportTargets'
import type { Core } from './core'
import type { Data } from './data'
import { createOnDemand, whenThere } from './onDemand'

/** What the makers of the app are told, with the user's consent. An app that knows no address of theirs loads none of it. */
export function connectPrivacy(core: Core, { captureOwner }: Data, cloud: (() => Promise<Cloud>) | null): void {
  const { shell, router, accounts, network, texts, settings, quit, readySteps, diagnostics, userDataDir, log } = core
  const targets = readReportTargets(process.env)
  const markersDir = path.join(userDataDir, 'diagnostics', 'pending-crashes')
  // The two channels with handlers of their own are taken out, so the part on demand is registered
  // for the remaining ones and none is claimed twice.
  const { openLogsDirectory, ...reports } = privacyChannels
  const { getOffers, ...privacyReports } = reports.privacy
  router.handle(getOffers, () => ({
    heartbeat: cloud !== null,
    analytics: targets.usage !== null,
    logs: targets.logs !== null,
    documents: targets.documents,
  }))
  router.handle(openLogsDirectory, async () => (await import('../privacy/logsDirectory')).openLogsDirectory(shell))

  const privacy = createOnDemand(core)('privacy', { ...reports, privacy: privacyReports }, async () => {
    const { createPrivacy } = await import('../privacy')
    return createPrivacy({
      ...{ markersDir, router, captureOwner, accounts, network, targets },
      logsDir: shell.paths.logs,
      settings: settings.privacy,
      account: cloud && loadAccount(cloud, accounts),
      facts: {
        appVersion: shell.facts.version,
        region: CURRENT_MARNU_REGION,
        platform: shell.facts.platform,
        arch: process.arch,
        osVersion: os.release(),
      },
      uiLanguage: texts.getResolvedMainLocale,
      deviceId: createDeviceId(userDataDir),
      getPreviousRunReports: diagnostics.getPreviousRunReports,
    })
  })

  /** It begins by itself once it is loaded. */
  const hasWork = () => {
    // An open migration of the old consent is work even with the heartbeat off. With consent
    // given, the heartbeat off and the migration closed, the result is false and this step loads
    // nothing.
    const { privacyConsentAccepted, heartbeatEnabled, legacyConsentMigrationClosed } = settings.privacy.read()
    return (privacyConsentAccepted && heartbeatEnabled) || !legacyConsentMigrationClosed
  }
  // The settings are read when the step runs, not when it is added, so a change in between still
  // counts.
  if (cloud) accounts.onOwnerOpened(() => readySteps.add('reports', async () => void (hasWork() && (await privacy()))))
  if (!targets.logs) return
  // Either sign is enough: a report of a run that ended abnormally, or an entry in the markers
  // folder. A folder that can't be read, such as one that was never created, counts as empty.
  const hasCrashed = async () => {
    await diagnostics.ready
    if (diagnostics.getPreviousRunReports().some(({ kind }) => isAbnormalEnd(kind))) return true
    return (await fs.readdir(markersDir).catch(() => [])).length > 0
  }
  readySteps.add('reports of crashes', () =>
    whenThere(hasCrashed, privacy, ({ scheduleStartupBackfill }) => scheduleStartupBackfill()),
  )
  quit.watchShutdown({
    began(reason) {
      if (reason !== 'uncaught-exception') return
      // Not awaited, so began returns at once. A failed load is logged here and doesn't become an
      // unhandled rejection in the middle of a crash.
      privacy().then(
        ({ handleFatalShutdown }) => handleFatalShutdown(reason),
        (error) => log.warn('nobody is told of this crash', { error }),
      )
    },
  })
}

/**
 * Gives back a function, so the cloud is not loaded until the reporting part calls it. Without a
 * cloud the caller passes null instead.
 */
const loadAccount = (cloud: () => Promise<Cloud>, accounts: Pick<Accounts, 'getActiveAppSession'>) => async () => {
  const { initialize, getAuthState, onAuthStateChange, getAccessToken } = await cloud()
  // The data of an account can be open before anything has asked who that is.
  if (accounts.getActiveAppSession().mode === 'cloud') await initialize()
  // Being signed in is not enough, there must be an access token too. Both are looked up at each
  // call, so the answer follows later sign-ins and sign-outs.
  const isVerified = () => getAuthState().isAuthenticated && getAccessToken() !== undefined
  return { getAuthState, onAuthStateChange, isVerified }
}
