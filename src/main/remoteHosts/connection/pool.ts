import type { Duplex } from 'node:stream'
import type { HostKeyMismatch } from '@marnu/maker-shared/remoteHosts/hosts'
import { Listeners } from '../../foundation/listeners'
import type { Logger } from '../../foundation/types'
import type { HostSnapshot, ReadHostConfigs, ResolveHostConfig, SshHostConfig, SshPool } from '../types'
import { effectiveAuthenticationFingerprint } from './authentication'
import { SshError, toIpcError } from './errors'
import type { HostKeys } from './hostKeys'
import { readJumpHost } from './jumpHosts'
import type { FirstKey } from './logIn'
import { SshRemoteHost } from './remoteHost'

export interface SshPoolOptions {
  readonly readConfigs: ReadHostConfigs
  /** Missing: the configuration says all there is. */
  readonly resolveConfig?: ResolveHostConfig
  readonly hostKeys: HostKeys
  /** Asks the user about the key of a host that nobody knows yet. */
  readonly confirmFirstKey: (key: FirstKey) => Promise<boolean>
  readonly log: Logger
}

export interface HostKeyChange {
  readonly hostId: string
  /** Shows both keys. */
  readonly confirm: (mismatch: HostKeyMismatch) => Promise<boolean>
  /** Whoever has answered is still there. */
  readonly isWindowAlive: () => boolean
}

export interface ConnectionPool extends SshPool {
  /** True when the user has taken the new key of a host that failed for it. Then it can be connected again. */
  confirmHostKeyChange(change: HostKeyChange): Promise<boolean>
}

/** The connections to the hosts that the user has configured, one for each. */
export function createSshPool({
  readConfigs,
  resolveConfig = async (config) => config,
  hostKeys,
  confirmFirstKey,
  log,
}: SshPoolOptions): ConnectionPool {
  const hosts = new Map<string, SshRemoteHost>()
  /** Those that only the way to another one names. */
  const jumpHosts = new Map<string, SshRemoteHost>()
  /** Of hosts that are being connected: the one that each waits for. */
  const waysFrom = new Map<string, string>()
  const listeners = new Listeners<[HostSnapshot]>('status of hosts', log)
  let hydrated: Promise<void> | undefined
  let isClosed = false

  /** Through other hosts, each reached through the one before. */
  async function openWay({ id, hostname, port, proxyJump, alias }: SshHostConfig): Promise<Duplex | undefined> {
    if (!proxyJump || proxyJump === 'none') return undefined
    const jump = hosts.get(proxyJump) ?? jumpHost(proxyJump)
    for (let next: string | undefined = jump.id; next !== undefined; next = waysFrom.get(next)) {
      if (next === id) throw new SshError('SSH_CONNECT_FAILED', `the way to "${alias}" leads in a circle`)
    }
    waysFrom.set(id, jump.id)
    await jump.connect().finally(() => waysFrom.delete(id))
    return jump.openPort(hostname, port)
  }

  function jumpHost(way: string): SshRemoteHost {
    const known = jumpHosts.get(way)
    if (known) return known
    const host = readJumpHost(way, resolveConfig)
    const made = new SshRemoteHost(host.config, { ...host, hostKeys, confirmFirstKey, openWay, log })
    jumpHosts.set(way, made)
    return made
  }

  function add(config: SshHostConfig): void {
    const host = new SshRemoteHost(config, { hostKeys, confirmFirstKey, openWay, resolveConfig, log })
    hosts.set(config.id, host)
    host.onStatus(() => listeners.call(host.snapshot()))
  }

  async function refresh(given?: readonly SshHostConfig[]): Promise<void> {
    const configs = given ?? (await readConfigs())
    if (isClosed) return
    const wanted = new Map(configs.map((config) => [config.id, config]))
    const gone = [...hosts.values()].filter((host) => {
      const config = wanted.get(host.id)
      return !config || connectionOf(config) !== connectionOf(host.config)
    })
    for (const host of gone) hosts.delete(host.id)
    for (const config of configs) if (!hosts.has(config.id)) add(config)
    const inUse = gone.filter((host) => host.getStatus() !== 'disconnected')
    await Promise.all(gone.map((host) => host.disconnect()))
    // Whoever works there goes on by the new way. A failure stands in the status.
    for (const { id } of inUse)
      hosts
        .get(id)
        ?.connect()
        .catch(() => undefined)
  }

  const ensureHydrated = () => {
    hydrated ??= refresh().catch((error) => {
      hydrated = undefined
      throw error
    })
    return hydrated
  }

  return {
    get: (id) => hosts.get(id),
    async connect(id, options) {
      if (hosts.get(id)?.getStatus() !== 'ready') await refresh()
      const host = hosts.get(id)
      if (!host)
        throw toIpcError(new SshError('SSH_HOST_NOT_FOUND', `there is no host "${id}" in the SSH configuration`))
      await host.connect(options).catch((error) => {
        throw toIpcError(error, (text) => host.redact(text))
      })
      return host
    },
    list: () => [...hosts.values()].map((host) => host.snapshot()),
    refresh,
    ensureHydrated,
    onStatus: (listener) => listeners.add(listener),
    async confirmHostKeyChange({ hostId, confirm, isWindowAlive }) {
      const host = hosts.get(hostId)
      const { status, hostKeyMismatch: mismatch } = host?.snapshot() ?? {}
      const key = host?.presentedKey
      if (!host || status !== 'failed' || !mismatch || !key) {
        throw toIpcError(new SshError('SSH_HOST_KEY_MISMATCH', 'Reconnect to obtain the current host key.'))
      }
      if (!(await confirm(mismatch))) return false
      const isStillShown = () =>
        isWindowAlive() && hosts.get(hostId) === host && host.getStatus() === 'failed' && host.presentedKey === key
      return hostKeys.trust(mismatch.host, key, isStillShown)
    },
    async close() {
      isClosed = true
      await Promise.all([...hosts.values(), ...jumpHosts.values()].map((host) => host.disconnect()))
      hosts.clear()
    },
  }
}

/** Two configurations with the same text lead to the same connection. */
const connectionOf = (config: SshHostConfig): string =>
  JSON.stringify([
    ...[config.hostname, config.port, config.user, config.proxyJump ?? null, config.hostKeyAlias ?? null],
    effectiveAuthenticationFingerprint(config),
  ])
