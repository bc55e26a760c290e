import { AGENT_KINDS, type AgentKind } from '@marnu/maker-shared/agentKinds'
import { type AgentStatus, sessionChannels } from '@marnu/maker-shared/channels'
import { requireBoolean, requireEnum, requireObject } from '../foundation/arguments'
import { errorText } from '../foundation/errorCode'
import type { Router } from '../foundation/router'
import { createStops } from '../foundation/stops'
import type { AgentBinaries } from './binaries'
import type { Agent } from './types'

export interface AgentStatusOptions {
  readonly router: Pick<Router, 'handle' | 'push'>
  readonly binaries: Pick<AgentBinaries, 'find' | 'ensure' | 'update' | 'binaryVersion'>
  readonly agents: readonly Pick<Agent, 'kind' | 'readLogin'>[]
}

const MISSING = { binaryReady: false, version: null, login: 'unknown' } as const

/** Tells windows whether an agent's program is there and logged in, and fetches a missing one for them. */
export function createAgentStatus({ router, binaries, agents }: AgentStatusOptions) {
  const { agent } = sessionChannels.maker
  const downloads = new Map<AgentKind, number>()
  /** An agent can go on working while a newer version of it is fetched. */
  const known = new Map<AgentKind, AgentStatus>()

  async function read(kind: AgentKind, error?: string): Promise<AgentStatus> {
    const { binaryReady } = await binaries.find(kind)
    const [version, login] = await Promise.all([
      binaryReady ? binaries.binaryVersion(kind).then((found) => found.version) : null,
      (binaryReady && agents.find((agent) => agent.kind === kind)?.readLogin()) || ('unknown' as const),
    ])
    const downloadPercent = downloads.get(kind) ?? null
    const status = { binaryReady, version, login, downloadPercent }
    known.set(kind, status)
    return { ...status, ...(error ? { error } : {}) }
  }

  async function tell(kind: AgentKind, error?: string): Promise<AgentStatus> {
    const status = await read(kind, error)
    router.push(agent.onStatusChanged, { agentKind: kind, status })
    return status
  }

  const served = createStops()
  served.add(
    router.handle(agent.getStatus, (_caller, kind) => read(requireEnum(kind, AGENT_KINDS, 'agentKind'))),
    router.handle(agent.binaryVersion, (_caller, wanted, options) => {
      const kind = requireEnum(wanted, AGENT_KINDS, 'agentKind')
      const { checkLatest, bypassCache } = options === undefined ? {} : requireObject(options, 'options')
      return binaries.binaryVersion(kind, {
        ...(checkLatest !== undefined && { checkLatest: requireBoolean(checkLatest, 'checkLatest') }),
        ...(bypassCache !== undefined && { bypassCache: requireBoolean(bypassCache, 'bypassCache') }),
      })
    }),
    router.handle(agent.install, async (_caller, wanted) => {
      const kind = requireEnum(wanted, AGENT_KINDS, 'agentKind')
      try {
        const { updateAvailable } = await binaries.binaryVersion(kind, { checkLatest: true })
        await (updateAvailable ? binaries.update(kind) : binaries.ensure(kind))
        return await tell(kind)
      } catch (error) {
        return tell(kind, errorText(error))
      }
    }),
  )

  return {
    noteDownload(kind: AgentKind, percent: number): void {
      downloads.set(kind, percent)
      const status = { ...(known.get(kind) ?? MISSING), downloadPercent: percent }
      router.push(agent.onStatusChanged, { agentKind: kind, status })
    },
    async noteEnd(kind: AgentKind, error?: unknown): Promise<void> {
      downloads.delete(kind)
      await tell(kind, error === undefined ? undefined : errorText(error)).catch(() => {
        // Whoever looks at the agent next asks again.
      })
    },
    dispose: served.dispose,
  }
}
