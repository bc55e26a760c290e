import { createHash } from 'node:crypto'
import { readFile, stat } from 'node:fs/promises'
import path from 'node:path'
import type { Duplex } from 'node:stream'
import { setTimeout as wait } from 'node:timers/promises'
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import { isRecord, parseJsonRecord } from '@marnu/maker-shared/records'
import type { HostInstall } from '@marnu/maker-shared/remoteHosts/install'
import type { AgentHost } from '../agents/types'
import { errorCode } from '../foundation/errorCode'
import { lastComplaint } from '../foundation/lastComplaint'
import type { Logger } from '../foundation/types'
import { SshError } from './connection'
import { type Installer, type PreparedHost, uploadBundle, words } from './install'
import { KeeperGoneError } from './keeper/keeperGone'
import { KeptAgent } from './keeper/keptAgent'
import { KEEPER_PROTOCOL } from './keeper/protocol'
import { readWelcome } from './keeper/welcome'
import type { RemoteHost, SshPool } from './types'

const ASK_LIMIT_MS = 30_000
/** For a file that goes with a message. */
const BRING_LIMIT_MS = 10 * 60_000
/** So often somebody looks whether a host has given up. */
const RETRY_MS = 30_000

export interface AgentHostsOptions {
  readonly pool: () => Promise<SshPool>
  readonly installer: Installer
  readonly whenStored: () => Promise<unknown>
  readonly tellInstall: (install: HostInstall) => void
  /** What the user wants agents there to have in their environment. */
  readonly agentEnvironment: (hostId: string) => Promise<Readonly<Record<string, string>>>
  readonly log: Logger
}

export interface AgentHosts {
  open(hostId: string, kind: AgentKind): Promise<AgentHost>
  /** Whether an agent is there since an earlier run of the app that works, or has said what nobody has stored. */
  goesOn(hostId: string, sessionId: string, kind: AgentKind): Promise<boolean>
}

/** SSH hosts as the agents see them that work there. */
export function createAgentHosts(options: AgentHostsOptions): AgentHosts {
  const { pool, installer, whenStored, log } = options
  const connect = async (hostId: string) => (await pool()).connect(hostId)

  const run = async (host: RemoteHost, { node, keeper }: PreparedHost, args: readonly string[], input?: string) => {
    // The user's own settings of the shell say where programs lie.
    const command = `bash -l -c ${words(`exec ${words(node, keeper, ...args)}`)}`
    const answer = await host.exec(command, { input: input ?? '', timeoutMs: ASK_LIMIT_MS, label: args[0] ?? '' })
    if (answer.exitCode === 0) return answer.stdout.slice(answer.stdout.lastIndexOf('\n{') + 1)
    const said = lastComplaint(answer.stderr.split('\n')) || `it ended with ${answer.exitCode}`
    throw new SshError('SSH_EXEC_FAILED', `our program on the host failed: ${said}`)
  }

  async function ask(hostId: string, prepared: PreparedHost, method: string, args: unknown): Promise<unknown> {
    const answer = parseJsonRecord(
      await run(await connect(hostId), prepared, ['ask'], JSON.stringify({ method, args })),
    )
    if (answer && 'value' in answer) return answer.value
    throw new SshError('SSH_EXEC_FAILED', String(answer?.error ?? 'the host has given no answer'))
  }

  /**
   * Waits until the host can be reached. One that refuses the login, or that the user has disconnected, is not asked again: the
   * user connects it.
   */
  async function untilReady(hostId: string, signal: AbortSignal): Promise<RemoteHost> {
    for (let isRefused = false; ; ) {
      // With another configuration it is another one.
      const host = (await pool()).get(hostId)
      if (!host || host.getStatus() === 'ready') return host ?? connect(hostId)
      await statusChange(host, signal)
      if (isRefused || host.getStatus() !== 'failed') continue
      // After hours it has given up by itself, and the user may have a network again.
      isRefused = await connect(hostId).then(
        () => false,
        (error) => errorCode(error) !== 'SSH_CONNECT_FAILED',
      )
    }
  }

  /** Where the server leads nobody to a socket, a command does. */
  async function openKeeper(host: RemoteHost, socketPath: string, prepared: PreparedHost): Promise<Duplex> {
    try {
      return await host.openSocket(socketPath)
    } catch (error) {
      if (host.getStatus() !== 'ready') throw error
      const answer = await run(host, prepared, ['look', socketPath])
      if (!readWelcome(answer)) throw new KeeperGoneError('The program that keeps the agent on the host has ended.')
      const { node, keeper } = prepared
      return host.openCommand(words(node, keeper, 'connect', socketPath))
    }
  }

  async function hold(
    hostId: string,
    prepared: PreparedHost,
    sessionId: string,
    agentKind: AgentKind,
  ): Promise<KeptAgent> {
    const host = await connect(hostId)
    const socketPath = socketOf(prepared, sessionId, agentKind)
    const welcome = readWelcome(await run(host, prepared, ['begin', socketPath]))
    if (!welcome) throw new SshError('SSH_EXEC_FAILED', 'the program that keeps agents on the host did not start')
    const line = async (signal: AbortSignal) => openKeeper(await untilReady(hostId, signal), socketPath, prepared)
    return new KeptAgent({ agentKind, welcome, whenStored, log, connect: line })
  }

  async function prepare(hostId: string, kind: AgentKind): Promise<PreparedHost> {
    const host = await connect(hostId)
    return installer.prepare(host, kind, (event) => {
      log.info('preparing a host', { hostId, ...event })
      options.tellInstall({ hostId, agentKind: kind, event })
    })
  }

  return {
    async open(hostId, agentKind) {
      const byKind = new Map<AgentKind, Promise<PreparedHost>>()
      const prepareOnce = (kind: AgentKind) => {
        const known = byKind.get(kind) ?? prepare(hostId, kind)
        byKind.set(kind, known)
        known.catch(() => byKind.delete(kind))
        return known
      }
      const first = await prepareOnce(agentKind)
      const { env, home } = readEnvironment(await ask(hostId, first, 'environment', null))
      let place: KeptAgent | undefined
      return {
        environment: { ...env, ...(await options.agentEnvironment(hostId)) },
        home,
        emptyFolder: `${first.installDir}/empty`,
        async ensureProgram(kind) {
          const { program, node } = await prepareOnce(kind)
          return program.endsWith('.js') ? { command: node, args: [program] } : { command: program, args: [] }
        },
        async bringFile(localPath) {
          // Of a folder the agent hears the name alone.
          if (!(await stat(localPath)).isFile()) return localPath
          const bytes = await readFile(localPath)
          const digest = createHash('sha256').update(bytes).digest('hex').slice(0, 16)
          const there = `${first.installDir}/attached/${digest}/${path.basename(localPath)}`
          await uploadBundle(await connect(hostId), bytes, there, BRING_LIMIT_MS)
          return there
        },
        // Over its line the answer comes even after a break, and no program has to start for it.
        ask: (method, args) => (place?.isOver === false ? place.ask(method, args) : ask(hostId, first, method, args)),
        async hold(sessionId, kind) {
          place = await hold(hostId, await prepareOnce(kind), sessionId, kind)
          return place
        },
      }
    },
    async goesOn(hostId, sessionId, kind) {
      const host = await connect(hostId)
      const prepared = await installer.prepare(host, kind)
      return readWelcome(await run(host, prepared, ['look', socketOf(prepared, sessionId, kind)]))?.isOpen ?? false
    },
  }
}

/** Resolves with the next one, or after a while. */
async function statusChange(host: RemoteHost, signal: AbortSignal): Promise<void> {
  const changed = new AbortController()
  const stop = host.onStatus(() => changed.abort())
  try {
    await wait(RETRY_MS, undefined, { signal: AbortSignal.any([signal, changed.signal]), ref: false })
  } catch {
    signal.throwIfAborted()
  } finally {
    stop()
  }
}

/** Such paths may only be short. */
const socketOf = ({ installDir }: PreparedHost, sessionId: string, kind: AgentKind) =>
  `${installDir}/run/${createHash('sha256').update(`${KEEPER_PROTOCOL}:${kind}:${sessionId}`).digest('hex').slice(0, 20)}`

function readEnvironment(value: unknown) {
  const { env, home } = isRecord(value) ? value : {}
  if (!isRecord(env) || typeof home !== 'string')
    throw new SshError('SSH_EXEC_FAILED', 'the host did not say what it has')
  return { env: env as Record<string, string>, home }
}
