import fs from 'node:fs'
import { mkdir } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import type { Logger } from '../../../foundation/types'
import type { Environment } from '../../environment'
import type { AgentDeps } from '../../types'
import { codexEnvironment } from '../environment'
import type { CodexHomes } from '../homes'
import { AppServerHost } from './host'
import { startAppServer } from './process'

/** Conversations on the user's own login share a process, and so do all others, whose models the proxy serves. */
export type HostKey = 'models' | 'own-login'

export interface HostLease {
  readonly host: AppServerHost
  release(): void
  /** Ends this very process, which no longer answers as it should. */
  retire(reason: string): void
}

export interface CodexHosts {
  /** A running process. It lives on as long as somebody has a lease on it, and a while longer. */
  lease(key: HostKey): Promise<HostLease>
  /** Codex has been used with this home before. A process would make one. */
  hasHome(key: HostKey): Promise<boolean>
  /** Ends the process of this key; its conversations go on with another one. */
  retire(key: HostKey, reason: string): Promise<void>
  dispose(): Promise<void>
}

export interface CodexHostsOptions extends Pick<AgentDeps, 'environment' | 'networkEnvironment' | 'registerProcess'> {
  readonly binary: () => Promise<string>
  readonly homes: CodexHomes
  readonly log: Logger
  readonly onAuthInvalidated?: (reason: string) => void
}

const IDLE_LIMIT_MS = 60_000

/** Codex tries for ever to reach a model that isn't there, and asks the user only while it plans, unless it is told so. */
const ARGS = ['--disable', 'unbounded_connection_retries', '--enable', 'default_mode_request_user_input']

/** Codex makes the folder itself whenever it is asked for its version. */
const SIGNS_OF_USE = ['auth.json', 'config.toml', 'sessions']

interface Entry {
  readonly host: AppServerHost
  leases: number
  idleTimer?: NodeJS.Timeout
}

export function createCodexHosts(options: CodexHostsOptions): CodexHosts {
  const { homes, log } = options
  const entries = new Map<HostKey, Entry>()
  /** Until a process is gone it keeps the threads that it has written to. */
  const retirements = new Map<HostKey, Promise<unknown>>()
  let isDisposed = false

  const homeOf = (key: HostKey, environment: Environment) =>
    key === 'own-login' ? homes.ownLogin(environment) : homes.forModels()

  async function startTransport(key: HostKey) {
    await retirements.get(key)
    const [file, environment] = await Promise.all([options.binary(), options.environment()])
    const home = homeOf(key, environment)
    if (key === 'models') await mkdir(home, { recursive: true, mode: 0o700 })
    const network = key === 'own-login' ? await options.networkEnvironment() : {}
    if (isDisposed) throw new DOMException('aborted', 'AbortError')
    return startAppServer({
      file,
      args: ARGS,
      env: codexEnvironment({ ...environment, ...network }, home),
      cwd: os.homedir(),
      hostKey: key,
      registerProcess: options.registerProcess,
    })
  }

  function create(key: HostKey): Entry {
    const host = new AppServerHost({
      startTransport: () => startTransport(key),
      log,
      ...(key === 'own-login' && options.onAuthInvalidated && { onAuthInvalidated: options.onAuthInvalidated }),
      onEnd() {
        if (entries.get(key) !== entry) return
        clearTimeout(entry.idleTimer)
        entries.delete(key)
      },
    })
    const entry: Entry = { host, leases: 0 }
    entries.set(key, entry)
    return entry
  }

  function retire(key: HostKey, reason: string): Promise<void> {
    const retired = entries.get(key)?.host.retire(reason) ?? Promise.resolve()
    retirements.set(key, Promise.allSettled([retirements.get(key), retired]))
    return retired
  }

  return {
    async lease(key) {
      if (isDisposed) throw new Error('Codex has ended.')
      const entry = entries.get(key) ?? create(key)
      clearTimeout(entry.idleTimer)
      entry.leases += 1
      let isReleased = false
      const release = () => {
        if (isReleased) return
        isReleased = true
        entry.leases -= 1
        if (entry.leases || entry.host.isRetired) return
        entry.idleTimer = setTimeout(() => void retire(key, 'idle'), IDLE_LIMIT_MS).unref()
      }
      try {
        await entry.host.ensureStarted()
        const retireThis = (reason: string) => {
          if (entries.get(key) === entry) void retire(key, reason)
        }
        return { host: entry.host, release, retire: retireThis }
      } catch (error) {
        release()
        throw error
      }
    },
    async hasHome(key) {
      const home = homeOf(key, await options.environment())
      return SIGNS_OF_USE.some((name) => fs.existsSync(path.join(home, name)))
    },
    retire,
    async dispose() {
      isDisposed = true
      await Promise.allSettled([...entries.keys()].map((key) => retire(key, 'dispose')))
    },
  }
}
