import type { Agents } from '../../agents'
import type { Maker, StartElsewhere } from '../../engine'
import type { Logger } from '../../foundation/types'
import type { FindTools } from '../../tools'
import type { PeerKey } from '../types'
import { AgentElsewhere } from './controller/agentElsewhere'
import { createAgentHost } from './host'
import type { AskRuns, RunMethod, RunTiming } from './line/types'

export { answerDevices } from './answerDevices'
export { runsOver, tellRunAnswer } from './overLine'

export interface DeviceAgentsOptions {
  /** See `runsOver`. The link to the device has to be open, or to open again by itself. */
  readonly askDevice: (device: PeerKey) => AskRuns
  readonly sessionHost: Pick<Maker, 'startHostedAgentSession'>
  readonly agents: Pick<Agents, 'openLocalAccess' | 'findCustomizations' | 'ensureProgram'>
  readonly findTools: FindTools
  /** Where agents that work here for others have an empty folder each. */
  readonly folder: string
  readonly log: Logger
  readonly timing?: Partial<RunTiming>
}

export interface DeviceAgents {
  /** Has an agent of another computer work in the files of this one. */
  readonly start: StartElsewhere
  /**
   * Answers a request of a device about an agent that works here for it. To be asked only for devices of the account that may
   * control this computer. A refusal has a `code`.
   */
  answer(device: PeerKey, method: RunMethod, request: unknown): Promise<unknown>
  turnRunningControllers(): readonly PeerKey[]
  /** For a device that is shut out, or when remote control is switched off. */
  endRunsOf(device: PeerKey): void
  /** With the stay of the owner: ends the agents that work here for others, and those elsewhere that work for sessions here. */
  dispose(): Promise<void>
}

/** Agents that work on one computer of the account in the files of another one, for both of them. */
export function createDeviceAgents(options: DeviceAgentsOptions): DeviceAgents {
  const { askDevice, sessionHost, agents, findTools, folder, log, timing = {} } = options
  const host = createAgentHost({
    ...{ folder, log, timing },
    startSession: (kind, start) => sessionHost.startHostedAgentSession(kind, start),
  })
  const elsewhere = new Set<AgentElsewhere>()
  const start: StartElsewhere = async (device, kind, start) => {
    const agent = new AgentElsewhere(kind, start, { ask: askDevice(device), agents, findTools, log, timing })
    elsewhere.add(agent)
    void agent.whenClosed.then(() => elsewhere.delete(agent))
    try {
      await agent.prepare()
      return agent
    } catch (error) {
      await agent.close({ reason: 'start-failed' })
      throw error
    }
  }
  return {
    start,
    answer: host.answer,
    turnRunningControllers: host.turnRunningControllers,
    endRunsOf: (device) => host.endRunsOf(device),
    async dispose() {
      await Promise.all([...elsewhere].map((agent) => agent.close({ reason: 'account-changed' })))
      await host.dispose()
    },
  }
}
