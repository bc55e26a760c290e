/*
 * Joins the user's SSH hosts to the agents, to the turns that run there and to the pages. Opening
 * an agent on a host and following its turns share one object, made with the first need of it;
 * while it is made it also starts to push each status change of a connection to the pages. The
 * requests of pages go past that object, straight to the pool of connections. Nothing is imported
 * or connected while this function itself runs; it only registers what may happen later.
 */
import path from 'node:path'
import { type HostLine, sessionHostChannels } from '@marnu/maker-shared/channels'
import { packagesForHost } from '../agents'
import { requireString } from '../foundation/arguments'
import { errorCode } from '../foundation/errorCode'
import { createLogger } from '../foundation/logger'
import type { HostSnapshot } from '../remoteHosts/types'
import type { Core } from './core'
import type { connectHosts } from './hostSettings'
import { createOnDemand, loadOnce } from './onDemand'
import type { Sessions } from './sessions'

const lineOf = ({ config, status, hostKeyMismatch }: HostSnapshot): HostLine => ({
  hostId: config.id,
  status,
  hasNewKey: hostKeyMismatch !== undefined,
})

/** Agents that work on SSH hosts, and the hosts on which sessions can begin. */
export function connectRemoteAgents(
  core: Core,
  { agents, records, sessionHost, coordinator }: Sessions,
  { pool, isLoaded, decideOnKey, nameOf, tellInstall, agentEnvironment }: ReturnType<typeof connectHosts>,
): void {
  const { shell, router, accounts, readySteps } = core
  const log = createLogger('remote-agents')
  const hosts = loadOnce(async () => {
    const [{ createAgentHosts }, { createInstaller }] = await Promise.all([
      import('../remoteHosts/agentHosts'),
      import('../remoteHosts/install'),
    ])
    const connections = await pool()
    // Listening begins here and not with each opened agent, so a change is not pushed once more
    // for every agent on the host.
    connections.onStatus((host) => router.push(sessionHostChannels.sessionHosts.onLineChanged, lineOf(host)))
    return createAgentHosts({
      pool,
      installer: createInstaller({
        packagesFor: packagesForHost,
        keeperFile: path.join(shell.paths.workers, '../onHosts/agentKeeper.cjs'),
        findRegistry: agents.findRegistryForHosts,
        fetchPackage: agents.fetchPackage,
      }),
      whenStored: records.whenStored,
      ...{ tellInstall, agentEnvironment, log },
    })
  })
  agents.openHost.set(async (hostId, kind) => {
    const open = async () => (await hosts()).open(hostId, kind)
    return open().catch(async (error) => {
      // Only a changed host key leads to the question, and only a yes to a second try. Any other
      // error, or a no, throws the first error on. The second try stands outside this catch, so
      // another mismatch goes to the caller and the user is not asked in a circle.
      if (errorCode(error) !== 'SSH_HOST_KEY_MISMATCH' || !(await decideOnKey(hostId))) throw error
      return open()
    })
  })
  accounts.onOwnerOpened(() => {
    // Each opened owner gets a controller of its own. The function returned below takes back the
    // step and aborts the signal, so the following of one owner's turns does not run on under the
    // next.
    const stay = new AbortController()
    const forget = readySteps.add('turns on hosts', async () => {
      // With no turns on hosts it ends before the import, and neither that code nor a connection
      // is loaded.
      if (!(await records.listTurnsOnHosts()).length) return
      const { resumeTurnsOnHosts } = await import('../remoteHosts/turnsOnHosts')
      // A host may be away for long, and nothing else waits for it.
      resumeTurnsOnHosts({ records, sessionHost, coordinator, hosts, log }, stay.signal).catch((error) => {
        log.error('turns on hosts are not followed', { error })
      })
    })
    return () => {
      forget()
      stay.abort()
    }
  })
  createOnDemand(core)('hosts of sessions', sessionHostChannels, async () => {
    const dispose = router.serve(sessionHostChannels, {
      sessionHosts: {
        async listHosts() {
          const known = await pool()
          await known.refresh()
          return Promise.all(known.list().map(async ({ config: { id } }) => ({ id, name: await nameOf(id) })))
        },
        async readLines() {
          // Nobody is connected for being asked about.
          return isLoaded() ? (await pool()).list().map(lineOf) : []
        },
        decideOnKey: (_caller, hostId) => decideOnKey(requireString(hostId, 'hostId')),
      },
    })
    return { dispose }
  })
}
