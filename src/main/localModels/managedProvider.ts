/*
 * Turns what a runtime offers into a stored provider that each kind of agent can use. Every sync
 * goes through one queue, reads the stored provider, works out the new one and writes it if its
 * runtimes differ. Facts that were discovered are replaced each time, while the user's settings
 * are carried over by model id. A model that is no longer offered loses its entry, and its
 * settings with it.
 */
import { isDeepStrictEqual } from 'node:util'
import { AGENT_KINDS, type AgentKind } from '@marnu/maker-shared/agentKinds'
import { type LocalRuntimeKind, MANAGED_PROVIDER_IDS } from '@marnu/maker-shared/channels/localModels'
import type {
  CustomProviderConfig,
  CustomProviderModel,
  CustomProviderRuntime,
} from '@marnu/maker-shared/channels/providers'
import { createWorkQueue } from '@marnu/maker-shared/workQueue'
import type { CustomProviders } from '../providers'
import type { LocalOffer, OfferedModel } from './types'

type Stored = Pick<CustomProviders, 'get' | 'save' | 'replaceIfUnchanged'>

/** Keeps the provider of a runtime in step with its models. What the user has set of a model stays. */
export function createManagedProvider(kind: LocalRuntimeKind, providers: Stored) {
  const id = MANAGED_PROVIDER_IDS[kind]
  const inOrder = createWorkQueue()

  async function write(offer: LocalOffer, mayCreate: boolean): Promise<void> {
    const stored = await providers.get(id)
    if (!stored && !mayCreate) return
    // A name that is already stored wins over the offered one.
    const next = {
      id,
      name: stored?.name ?? offer.name,
      auth: { method: 'none' },
      runtimes: runtimesOf(offer, stored),
    } as const
    // Equal runtimes cause no write. If the stored provider changed since it was read, everything
    // is worked out again from the new state, so the change isn't overwritten.
    if (!stored) await providers.save({ provider: next }, { mustBeNew: true })
    else if (isDeepStrictEqual(stored.runtimes, next.runtimes)) return
    // The user has changed it just then.
    else if (!(await providers.replaceIfUnchanged(stored, next))) await write(offer, mayCreate)
  }

  return {
    /** One after another, so that an older list never replaces a newer one. */
    sync(offer: LocalOffer, { mayCreate } = { mayCreate: false }): Promise<void> {
      return inOrder(() => write(offer, mayCreate))
    },
  }
}

function runtimesOf(
  { endpoints, models }: LocalOffer,
  stored: CustomProviderConfig | null,
): CustomProviderConfig['runtimes'] {
  return Object.fromEntries(
    AGENT_KINDS.map((agent): [AgentKind, CustomProviderRuntime] => {
      // Settings are kept per agent: the same model can have a limit for one and none for another.
      const before = new Map(stored?.runtimes[agent]?.models.map((model) => [model.id, model]))
      const usable = models.filter(({ agents }) => agents.includes(agent))
      return [agent, { ...endpoints[agent], models: usable.map((model) => toStored(model, before.get(model.id))) }]
    }),
  )
}

function toStored(model: OfferedModel, before: CustomProviderModel | undefined): CustomProviderModel {
  const { id, name, contextWindow, contextWindowMax, seesImages } = model
  const discoveredMetadata = {
    ...(contextWindow ? { contextWindow } : {}),
    ...(contextWindowMax ? { contextWindowMax } : {}),
    supportsImageInput: seesImages,
  }
  // discoveredMetadata comes last and is replaced whole, so a context window that is no longer
  // known disappears.
  return { ...(before ?? { id, name }), discoveredMetadata }
}
