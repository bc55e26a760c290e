import type { AgentProxy, AgentProxyTunnel } from '@marnu/maker-shared/remoteHosts/agentProxy'
import { errorText } from '../../foundation/errorCode'
import { Listeners } from '../../foundation/listeners'
import type { Logger } from '../../foundation/types'
import type { RemoteHost, SshPool } from '../types'
import type { HostPreferenceStore } from './preferences'

const RETRY_DELAYS_MS = [500, 2000, 5000, 15_000, 60_000]
/** What the agents ask on the host itself is answered by this app. */
const WITHOUT_PROXY = '127.0.0.1,localhost,::1'

type Tunnelled = Extract<AgentProxy, { mode: 'tunnel' }>

interface Tunnel {
  readonly proxy: Tunnelled
  state: AgentProxyTunnel
  forward?: Awaited<ReturnType<RemoteHost['ensureRemoteForward']>>
  attempt?: Promise<void> | undefined
  retry?: NodeJS.Timeout
  failures: number
}

export type AgentProxies = ReturnType<typeof createAgentProxies>

/** How agents on hosts reach the network, where the user has chosen a proxy for them. */
export function createAgentProxies(preferences: Pick<HostPreferenceStore, 'of'>, pool: SshPool, log: Logger) {
  const tunnels = new Map<string, Tunnel>()
  const changes = new Listeners<[hostId: string]>('proxies of hosts', log)

  const wished = (hostId: string): Tunnelled | undefined => {
    const { agentProxy } = preferences.of(hostId)
    return agentProxy?.mode === 'tunnel' ? agentProxy : undefined
  }

  function setState(hostId: string, tunnel: Tunnel, state: AgentProxyTunnel): void {
    tunnel.state = state
    if (tunnels.get(hostId) === tunnel) changes.call(hostId)
  }

  /** One attempt at a time, which everybody shares. After a failure the next one follows by itself. */
  function bringUp(hostId: string, tunnel: Tunnel): Promise<void> {
    clearTimeout(tunnel.retry)
    tunnel.attempt ??= arm(hostId, tunnel).finally(() => {
      tunnel.attempt = undefined
    })
    return tunnel.attempt
  }

  async function arm(hostId: string, tunnel: Tunnel): Promise<void> {
    const { localHost, localPort, remotePort: preferredRemotePort } = tunnel.proxy
    const host = pool.get(hostId)
    if (host?.getStatus() !== 'ready') return
    const onRearmed = (remotePort: number) => setState(hostId, tunnel, { phase: 'active', remotePort })
    try {
      const target = { localHost, localPort, onRearmed }
      // Somebody else on the host may have the port that the user likes.
      const forward = await host
        .ensureRemoteForward({ ...target, preferredRemotePort })
        .catch(() => host.ensureRemoteForward(target))
      tunnel.forward = forward
      tunnel.failures = 0
      if (tunnels.get(hostId) === tunnel) setState(hostId, tunnel, { phase: 'active', remotePort: forward.remotePort })
      else await forward.close()
    } catch (error) {
      const lastError = errorText(error)
      log.warn('an SSH host has no way to the proxy', { hostId, error: lastError })
      setState(hostId, tunnel, { phase: 'error', lastError })
      const delayMs = RETRY_DELAYS_MS[Math.min(tunnel.failures++, RETRY_DELAYS_MS.length - 1)]
      if (tunnels.get(hostId) === tunnel) tunnel.retry = setTimeout(() => bringUp(hostId, tunnel), delayMs).unref()
    }
  }

  async function take(hostId: string): Promise<void> {
    const tunnel = tunnels.get(hostId)
    if (!tunnel) return
    tunnels.delete(hostId)
    clearTimeout(tunnel.retry)
    await tunnel.forward?.close()
  }

  /** Brings what is there in line with what the user wants now. */
  async function apply(hostId: string): Promise<void> {
    const proxy = wished(hostId)
    const present = tunnels.get(hostId)
    if (present && JSON.stringify(present.proxy) !== JSON.stringify(proxy)) await take(hostId)
    if (!proxy) return changes.call(hostId)
    const { remotePort } = proxy
    const tunnel = tunnels.get(hostId) ?? { proxy, state: { phase: 'connecting', remotePort }, failures: 0 }
    tunnels.set(hostId, tunnel)
    await bringUp(hostId, tunnel)
  }

  const stopListening = pool.onStatus(({ config: { id }, status }) => {
    const tunnel = tunnels.get(id)
    if (status === 'ready') void apply(id)
    else if (tunnel?.state.phase === 'active') setState(id, tunnel, { ...tunnel.state, phase: 'connecting' })
  })

  return {
    stateOf: (hostId: string) => tunnels.get(hostId)?.state,
    onChanged: (listener: (hostId: string) => void) => changes.add(listener),
    apply,
    /**
     * For the environment of an agent on the host. While there is no way to the proxy it names the port all the same: an
     * agent without a network is better than one that goes past the proxy.
     */
    async environmentFor(hostId: string): Promise<Readonly<Record<string, string>>> {
      const { agentProxy } = preferences.of(hostId)
      if (!agentProxy) return {}
      if (agentProxy.mode === 'env') return proxyVariables(agentProxy.proxyUrl)
      await apply(hostId)
      const { remotePort = agentProxy.remotePort } = tunnels.get(hostId)?.state ?? {}
      return proxyVariables(`http://127.0.0.1:${remotePort}`)
    },
    dispose(): void {
      stopListening()
      for (const { retry } of tunnels.values()) clearTimeout(retry)
      tunnels.clear()
    },
  }
}

/** Programs read either spelling. */
const proxyVariables = (url: string) =>
  Object.fromEntries(
    [
      ['HTTP_PROXY', url],
      ['HTTPS_PROXY', url],
      ['ALL_PROXY', url],
      ['NO_PROXY', WITHOUT_PROXY],
    ].flatMap(([name = '', value = '']) => [
      [name, value],
      [name.toLowerCase(), value],
    ]),
  )
