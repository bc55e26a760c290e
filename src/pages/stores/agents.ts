import type { AgentCapabilities } from '@marnu/maker-shared/agentCapabilities'
import { AGENT_KINDS, type AgentKind } from '@marnu/maker-shared/agentKinds'
import type { AgentStatus, HostBridge } from '@marnu/maker-shared/channels'
import { useEffect } from 'react'
import { bridgeOfDevice, hostBridge, linkedDevices } from '../host'
import { createPageLogger } from '../log'
import { Store } from '../ui/Store'
import { useStore } from '../ui/useStore'
import { forEachComputer, useComputerInView } from './devices/ComputerInView'

type ByAgent<T> = Readonly<Partial<Record<AgentKind, T>>>

export interface AgentsState {
  /** Those that can run here. Until it is known, and when nobody can tell, all of them. */
  readonly available: readonly AgentKind[]
  readonly isLoaded: boolean
  readonly capabilities: ByAgent<AgentCapabilities>
  readonly status: ByAgent<AgentStatus>
}

type AgentRequests = Pick<HostBridge['maker'], 'getCapabilities' | 'listAvailableAgents' | 'onAgentsChanged'> & {
  readonly agent: Pick<HostBridge['maker']['agent'], 'getStatus' | 'install' | 'onStatusChanged'>
}

const log = createPageLogger('renderer/agents')

const LIST_LIFETIME_MS = 30_000

const isSameList = (a: readonly AgentKind[], b: readonly AgentKind[]) => a.join() === b.join()

/** What the page knows of the agents of a computer. */
export class AgentStore extends Store<AgentsState> {
  readonly #maker: () => AgentRequests
  /** Rises when the host's agents change: answers from before are stale. */
  #epoch = 0
  #isFollowing = false
  #listedAt = 0
  readonly #asked = new Set<AgentKind>()

  constructor(maker: () => AgentRequests) {
    super({ available: AGENT_KINDS, isLoaded: false, capabilities: {}, status: {} })
    this.#maker = maker
  }

  readonly follow = (): void => {
    if (this.#isFollowing) return
    this.#isFollowing = true
    this.#maker().onAgentsChanged(() => {
      this.#epoch++
      const asked = [...this.#asked]
      this.#asked.clear()
      void this.loadAvailable()
      for (const agent of asked) this.need(agent)
    })
    // The user may have installed one by hand meanwhile.
    window.addEventListener('focus', () => {
      if (performance.now() - this.#listedAt > LIST_LIFETIME_MS) void this.loadAvailable()
    })
    this.#maker().agent.onStatusChanged(({ agentKind, status }) => this.#setStatus(agentKind, status))
    void this.loadAvailable()
  }

  /** A failed question hides no agent. */
  readonly loadAvailable = (): Promise<boolean> => {
    this.#listedAt = performance.now()
    return this.#ask('listAvailableAgents', this.#maker().listAvailableAgents, (kinds) => {
      // None at all means that the host is still starting them.
      const listed = kinds.length ? AGENT_KINDS.filter((kind) => kinds.includes(kind)) : AGENT_KINDS
      const { available } = this.getSnapshot()
      return { available: isSameList(listed, available) ? available : listed, isLoaded: kinds.length > 0 }
    })
  }

  /** Asks for what the views of this agent show, once. */
  readonly need = (agent: AgentKind): void => {
    if (this.#asked.has(agent)) return
    this.#asked.add(agent)
    const answered = this.#ask(
      'getCapabilities',
      () => this.#maker().getCapabilities(agent),
      (answer) => {
        if (!Array.isArray(answer?.permissionModes)) throw new Error('Invalid agent capabilities response')
        return { capabilities: { ...this.getSnapshot().capabilities, [agent]: answer } }
      },
    )
    // The next view asks again.
    void answered.then((isKnown) => isKnown || this.#asked.delete(agent))
    void this.refreshStatus(agent)
  }

  readonly refreshStatus = (agent: AgentKind): Promise<boolean> =>
    this.#ask(
      'agent status',
      () => this.#maker().agent.getStatus(agent),
      (status) => this.#withStatus(agent, status),
    )

  /** Fetches the agent's program; the progress comes as changes of its status. Rejects when the host refuses. */
  readonly install = async (agent: AgentKind): Promise<void> => {
    this.#setStatus(agent, await this.#maker().agent.install(agent))
  }

  #setStatus(agent: AgentKind, status: AgentStatus): void {
    this.replace({ ...this.getSnapshot(), ...this.#withStatus(agent, status) })
  }

  #withStatus(agent: AgentKind, status: AgentStatus): Pick<AgentsState, 'status'> {
    return { status: { ...this.getSnapshot().status, [agent]: status } }
  }

  async #ask<T>(what: string, ask: () => Promise<T>, change: (answer: T) => Partial<AgentsState>): Promise<boolean> {
    const epoch = this.#epoch
    try {
      const answer = await ask()
      if (epoch === this.#epoch) this.replace({ ...this.getSnapshot(), ...change(answer) })
      return true
    } catch (failure) {
      log.warn(`${what} failed; the views keep what they know`, failure)
      return false
    }
  }
}

export const agentStore = new AgentStore(() => hostBridge.maker)

export const agentsOf = forEachComputer(agentStore, (deviceId) => {
  const { maker } = bridgeOfDevice(deviceId)
  const { getCapabilities, listAvailableAgents, agent } = maker
  const onAgentsChanged: AgentRequests['onAgentsChanged'] = (listener) => {
    const stops = [maker.onAgentsChanged(listener), linkedDevices.onReturn(deviceId, listener)]
    return () => {
      for (const stop of stops) stop()
    }
  }
  return new AgentStore(() => ({ getCapabilities, listAvailableAgents, agent, onAgentsChanged }))
})

/** The agents for a view, those of its computer; the first one that asks starts the store. */
export function useAgents(): AgentsState {
  const store = agentsOf(useComputerInView())
  useEffect(() => store.follow(), [store])
  return useStore(store)
}

export interface AgentFacts {
  readonly capabilities: AgentCapabilities | undefined
  readonly status: AgentStatus | undefined
}

export function useAgent(agent: AgentKind | undefined): AgentFacts {
  const store = agentsOf(useComputerInView())
  const { capabilities, status } = useAgents()
  useEffect(() => {
    if (agent) store.need(agent)
  }, [store, agent])
  return { capabilities: agent && capabilities[agent], status: agent && status[agent] }
}
