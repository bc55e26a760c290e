/*
 * Joins the pool of SSH connections with the channels for host settings and host files, and
 * returns the members of that pool's connection together with what others ask about a host: its
 * name, its install news and its agent environment. Configurations, preferences and proxies each
 * sit behind a loadOnce, so whoever needs them awaits the loader and shares the result. Install
 * news enters through tell, is pushed to the window, and is read back by the settings through
 * logOf.
 */
import { remoteSshChannels, remoteSshFileChannels } from '@marnu/maker-shared/channels'
import { createLogger } from '../foundation/logger'
import { askProgram } from '../foundation/shortPrograms'
import { createInstallNews } from '../remoteHosts/installNews'
import { wantsConnections } from '../remoteHosts/inUse'
import type { Core } from './core'
import type { Data } from './data'
import { createOnDemand, loadOnce } from './onDemand'
import { connectSshHosts } from './remoteHosts'

/** The hosts of the user's SSH configuration: their connections, their files, and what the settings do with them. */
export function connectHosts(core: Core, { captureOwner }: Data, lookWhatIsInUse: () => Promise<void>) {
  const { shell, router, userDataDir, readySteps, quit } = core
  const onDemand = createOnDemand(core)
  const log = createLogger('ssh')
  const installs = createInstallNews((install) => router.push(remoteSshChannels.remoteSsh.onInstall, install))
  const configs = loadOnce(async () => {
    const { createHostConfigs } = await import('../remoteHosts/config')
    return createHostConfigs({ env: process.env, ask: askProgram.call, log })
  })
  // Both functions await configs only when they are called, so connecting here does not yet import
  // the configuration module.
  const hosts = connectSshHosts(core, {
    readConfigs: async () => (await configs()).readHosts(),
    resolveConfig: async (config) => (await configs()).resolve(config),
  })
  // Preferences and proxies are made together because the proxies are built from that very
  // preferences object. The quit handler is added only in here: without a load there are no
  // proxies to dispose of.
  const wishes = loadOnce(async () => {
    const { createAgentProxies, createHostPreferences } = await import('../remoteHosts/settings')
    const preferences = createHostPreferences(userDataDir, log)
    const proxies = createAgentProxies(preferences, await hosts.pool(), log)
    quit.onQuit('proxies of SSH hosts', proxies.dispose)
    return { preferences, proxies }
  })
  const settings = onDemand('settings of SSH hosts', remoteSshChannels, async () => {
    const [{ createLocalKeys }, { serveHostSettings }] = await Promise.all([
      import('../remoteHosts/keys'),
      import('../remoteHosts/settings'),
    ])
    const pool = await hosts.pool()
    // Takes the same preferences that nameOf reads below, so the settings and the shown names do
    // not work on two copies.
    return serveHostSettings({
      ...{ router, captureOwner, log, pool, configs: await configs(), ...(await wishes()) },
      keys: createLocalKeys({ env: process.env, ask: askProgram.call }),
      confirmHostKeyChange: pool.confirmHostKeyChange,
      installLogOf: installs.logOf,
      onUsed: () => void lookWhatIsInUse(),
    })
  })
  onDemand('files of SSH hosts', remoteSshFileChannels, async () => {
    const { serveHostFiles } = await import('../remoteHosts/files')
    return serveHostFiles({ router, shell, pool: await hosts.pool() })
  })
  readySteps.add('SSH hosts', async () => {
    // The cheap question comes first: the settings, with keys and proxies, are loaded at the start
    // only for a user who wants connections.
    if (await wantsConnections(userDataDir)) (await settings()).connectWanted()
  })
  return {
    ...hosts,
    /** As the user calls it in the settings. */
    nameOf: async (hostId: string) => (await wishes()).preferences.of(hostId).displayName ?? hostId,
    /** For whoever installs agents there. */
    tellInstall: installs.tell,
    /** What an agent on a host gets into its environment, so that it reaches the network as the user wants it. */
    agentEnvironment: async (hostId: string) => (await wishes()).proxies.environmentFor(hostId),
  }
}
