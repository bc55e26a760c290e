import { setTimeout as sleep } from 'node:timers/promises'
import { MediaInvocationError } from '../failures'
import type { GatewayClientOptions } from './gatewayHttp'
import { createHappyhorseProvider } from './happyhorse'
import { createSeedanceProviders } from './seedance'
import type { VideoPoll, VideoProvider } from './videoTypes'

export const createGatewayVideoProviders = (options: GatewayClientOptions): readonly VideoProvider[] => [
  ...createSeedanceProviders(options),
  createHappyhorseProvider(options),
]

/** Who makes films, by the models that each serves. */
export class VideoProviderRegistry {
  readonly #providers = new Map<string, VideoProvider>()
  readonly #byAlias = new Map<string, VideoProvider>()

  constructor(providers: readonly VideoProvider[] = []) {
    for (const provider of providers) this.registerOrExtend(provider)
  }

  /** Whoever serves a model already goes on with it. */
  registerOrExtend(provider: VideoProvider, aliases = provider.aliases): void {
    const known = this.#providers.get(provider.id) ?? provider
    this.#providers.set(known.id, known)
    for (const alias of aliases) if (!this.#byAlias.has(alias)) this.#byAlias.set(alias, known)
  }

  /** Takes in a model of a family that somebody serves. */
  include(modelId: string): void {
    const family = [...this.#providers.values()].find((provider) => provider.isOfFamily(modelId))
    if (family) this.registerOrExtend(family, [modelId])
  }

  resolve(alias: string): VideoProvider {
    const provider = this.#byAlias.get(alias)
    if (provider) return provider
    throw new Error(`art: no video provider serves ${alias}`)
  }

  hasAny(): boolean {
    return this.#providers.size > 0
  }

  hasAlias(alias: string, providerId?: string): boolean {
    const provider = this.#byAlias.get(alias)
    return provider !== undefined && (providerId === undefined || provider.id === providerId)
  }
}

const FIRST_PAUSE_MS = 5_000
const FIRST_FOR_MS = 30_000
const LATER_PAUSE_MS = 10_000

export interface VideoWait {
  readonly timeoutMs: number
  readonly signal: AbortSignal
  readonly now?: () => number
  readonly pause?: (ms: number, signal: AbortSignal) => Promise<unknown>
}

/** Waits for a film. */
export async function pollUntilDone(
  registry: VideoProviderRegistry,
  { providerId, taskId }: { readonly providerId: string; readonly taskId: string },
  alias: string,
  { timeoutMs, signal, now = Date.now, pause = (ms, aborted) => sleep(ms, undefined, { signal: aborted }) }: VideoWait,
): Promise<Extract<VideoPoll, { state: 'succeeded' }>> {
  const provider = registry.resolve(alias)
  const began = now()
  for (;;) {
    const passed = now() - began
    if (passed > timeoutMs) {
      const seconds = Math.round(passed / 1000)
      const message = `art: video task timeout after ${seconds}s (provider=${providerId} task=${taskId})`
      throw new MediaInvocationError('UPSTREAM_TIMEOUT', message)
    }
    const answer = await provider.poll(taskId, signal)
    if (answer.state === 'succeeded') return answer
    if (answer.state === 'failed') {
      throw new MediaInvocationError('UPSTREAM_FAILED', `art: video task failed: ${answer.error}`)
    }
    try {
      signal.throwIfAborted()
      await pause(now() - began < FIRST_FOR_MS ? FIRST_PAUSE_MS : LATER_PAUSE_MS, signal)
    } catch {
      throw new Error('art: video poll aborted')
    }
  }
}
