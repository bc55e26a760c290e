import { AGENT_KINDS, type AgentKind } from '@marnu/maker-shared/agentKinds'
import { type AgentStatus, sessionChannels } from '@marnu/maker-shared/channels'
import { requireBoolean, requireEnum, requireObject } from '../foundation/arguments'
import { errorText } from '../foundation/errorCode'
import type { Router } from '../foundation/router'
import type { AgentBinaries } from './binaries'
import type { Agent } from './types'

export interface AgentStatusOptions {
  readonly router: Pick<Router, 'handle' | 'push'>
  readonly binaries: Pick<AgentBinaries, 'find' | 'ensure' | 'update' | 'binaryVersion'>
  readonly agents: readonly Pick<Agent, 'kind' | 'readLogin'>[]
}

/** Tells windows whether an agent's program is there and logged in, and fetches a missing one for them. */
export function createAgentStatus({ router, binaries, agents }: AgentStatusOptions) {
  const { agent } = sessionChannels.maker
  const downloads = new Map<AgentKind, number>()

  async function read(kind: AgentKind, error?: string): Promise<AgentStatus> {
    const { binaryReady } = await binaries.find(kind)
    const [version, login] = await Promise.all([
      binaryReady ? binaries.binaryVersion(kind).then((found) => found.version) : null,
      (binaryReady && agents.find((agent) => agent.kind === kind)?.readLogin()) || ('unknown' as const),
    ])
    const downloadPercent = downloads.get(kind) ?? null
    return { binaryReady, version, login, downloadPercent, ...(error ? { error } : {}) }
  }

  async function tell(kind: AgentKind, error?: string): Promise<AgentStatus> {
    const status = await read(kind, error)
    router.push(agent.onStatusChanged, { agentKind: kind, status })
    return status
  }

  const served = [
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
        downloads.delete(kind)
        return await tell(kind)
      } catch (error) {
        downloads.delete(kind)
        return tell(kind, errorText(error))
      }
    }),
  ]

  return {
    noteDownload(kind: AgentKind, percent: number): void {
      if (percent >= 100) downloads.delete(kind)
      else downloads.set(kind, percent)
      const status: AgentStatus = { binaryReady: false, version: null, login: 'unknown', downloadPercent: percent }
      router.push(agent.onStatusChanged, { agentKind: kind, status })
    },
    dispose(): void {
      for (const stop of served) stop()
    },
  }
}
