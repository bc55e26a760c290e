import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type { LocalRuntimeStatus, PullPhase } from '@marnu/maker-shared/channels/localModels'
import type { WireProtocol } from '@marnu/maker-shared/modelCatalog'

export type Environment = Readonly<Record<string, string | undefined>>

/** How a download goes on. It consists of parts, each with a size of its own. */
export interface PullStep {
  readonly phase: PullPhase
  readonly part?: { readonly id: string; readonly completed: number; readonly total: number }
}

export interface OfferedModel {
  readonly id: string
  readonly name: string
  /** Those that can work with it. */
  readonly agents: readonly AgentKind[]
  readonly contextWindow?: number
  /** How far the user may raise it. */
  readonly contextWindowMax?: number | undefined
  readonly seesImages: boolean
}

/** What a runtime offers to the agents. */
export interface LocalOffer {
  readonly name: string
  readonly endpoints: Readonly<Record<AgentKind, { readonly baseUrl: string; readonly wireProtocol: WireProtocol }>>
  readonly models: readonly OfferedModel[]
}

/** A program that runs models on this computer. */
export interface LocalRuntime {
  /** As it was found by the last `refresh`. */
  status(): LocalRuntimeStatus
  refresh(): Promise<void>
  /** Undefined while nobody can tell: a server that is down says nothing about its models. */
  offer(): LocalOffer | undefined
  /** Answers when requests can come in; it may run already. */
  start(): Promise<void>
  /** Ends what `start` has started, and nobody else's server. */
  stop(): Promise<void>
  load(modelId: string, isLoaded: boolean): Promise<void>
  /** Before an agent's first request for a model, where the runtime itself would load it in a way that doesn't do. */
  prepare?(modelId: string): Promise<void>
  dispose(): Promise<void>
}

/** One that the app can install, and that fetches models for it. */
export interface FetchingRuntime extends LocalRuntime {
  install(signal: AbortSignal): Promise<void>
  pull(name: string, report: (step: PullStep) => void, signal: AbortSignal): Promise<void>
  /** Removes what an unfinished download has left: these parts, which no other one needs. */
  discard(name: string, parts: readonly string[]): Promise<void>
  remove(modelId: string): Promise<void>
}
