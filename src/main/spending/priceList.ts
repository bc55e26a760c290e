/*
 * Answers what a model costs by the catalog of the moment, which is asked for anew at each lookup.
 * A reported name is first turned into a provider and a model; with these the caller asks for the
 * price the account is charged and, where there is none, for the list price. That comes from the
 * registry if it has one, otherwise from the cost in the provider's model entry. Prices are per
 * million tokens, and a missing cache price means that the cache costs what input does.
 */
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import { runtimeOfProvider } from '@marnu/maker-shared/channels/localModels'
import type { ModelPrice, PriceTarget } from '@marnu/maker-shared/channels/spending'
import { type CatalogModel, type CatalogProvider, costAt, withoutContextMark } from '@marnu/maker-shared/modelCatalog'
import { registryModelPrice } from '@marnu/model-providers/registryModels'
import { findSameModel } from '@marnu/model-providers/sameModel'
import type { ModelCatalogStore } from '../providers'

export interface PriceQuery {
  readonly at: Date
  /** How long the request was; missing when that is not known. */
  readonly promptTokens?: number | undefined
  readonly isFast?: boolean
}

/** What models cost by the lists of their providers. */
export class PriceList {
  readonly #catalog: Pick<ModelCatalogStore, 'getActiveCatalog'>

  constructor(catalog: Pick<ModelCatalogStore, 'getActiveCatalog'>) {
    this.#catalog = catalog
  }

  /** Nobody is charged for single tokens there. */
  isSubscription(providerId: string): boolean {
    const { auth, access } = this.#provider(providerId) ?? {}
    return auth?.method === 'oauth' || access?.kind === 'subscription'
  }

  isAnthropic(providerId: string): boolean {
    return (this.#provider(providerId)?.catalogId ?? providerId) === 'anthropic'
  }

  /** A model as the catalog names it, though it answers under a name with more to it. */
  identify(
    agentKind: AgentKind,
    providerId: string | null,
    reported: string,
  ): PriceTarget | { readonly model: string } {
    // From the exact name to the loosest, so a dated model in the catalog wins over its undated
    // sibling. For m-12345678, m is tried only after the full name.
    const names = [reported, withoutContextMark(reported), withoutDate(withoutContextMark(reported))]
    const { providers } = this.#catalog.getActiveCatalog()
    const candidates = providerId ? providers.filter(({ id }) => id === providerId) : providers
    // The name goes before the provider: an exact match at a later provider beats a looser one at
    // an earlier.
    for (const model of names) {
      const provider = candidates.find((candidate) => findModel(candidate, agentKind, model))
      if (provider) return { providerId: provider.id, agentKind, model }
    }
    const model = names[2] ?? reported
    // Without a provider the target has none either, and priceUses then leaves the use without a
    // price.
    return providerId ? { providerId, agentKind, model } : { model }
  }

  /** The account's own price: before its discount, and after it. Undefined where nobody bills for a model. */
  findCharged(
    { providerId, agentKind, model }: PriceTarget,
    { promptTokens = 0, isFast = false }: Omit<PriceQuery, 'at'>,
  ): ChargedPrices | undefined {
    const { charged } = findSameModel(this.#provider(providerId)?.models[agentKind], model) ?? {}
    if (!charged) return undefined
    const { currency, discount = 0, fastBands = [], ...usual } = charged
    // The last band whose start the prompt reaches applies, so the bands must be in ascending
    // order. With starts at 0 and 200,000, a prompt of 250,000 gets the second; an unknown length
    // counts as 0.
    const band = isFast && fastBands.findLast(({ minInputTokens }) => minInputTokens <= promptTokens)
    // Without a band nothing is left in special, and the usual price holds.
    const { minInputTokens: _, ...special } = band || { minInputTokens: 0 }
    const listed: ModelPrice = { currency, ...usual, ...special }
    // The discount is a fraction: 0.2 turns an input price of 10 into 8.
    return { listed, paid: discount ? discounted(listed, 1 - discount) : listed }
  }

  find(
    { providerId, agentKind, model }: PriceTarget,
    { at, promptTokens, isFast }: PriceQuery,
  ): ModelPrice | undefined {
    const provider = this.#provider(providerId)
    if (!provider) return undefined
    // It runs on this computer, or somebody else pays for it.
    if (runtimeOfProvider(providerId) || provider.source === 'shared') return toPrice({ input: 0, output: 0 })
    // Who stands in for another provider may have its own name for the model.
    const offered = findSameModel(provider.models[agentKind], model)
    const { modelRegistry } = this.#catalog.getActiveCatalog()
    // The day is that of UTC, not of the local clock.
    const query = {
      date: at.toISOString().slice(0, 10),
      currency: 'USD',
      ...(promptTokens !== undefined && { inputTokens: promptTokens }),
    }
    const listedAs = (variant: string) =>
      registryModelPrice(modelRegistry, provider.catalogId ?? provider.id, offered?.id ?? model, { ...query, variant })
    // A fast request gets the standard price where no faster variant is listed.
    const variants = isFast ? ['fast', 'priority', 'standard'] : ['standard']
    // A discoveredCost skips the registry, and the model's own cost below decides.
    const listed = !offered?.discoveredCost && variants.map(listedAs).find((price) => price !== undefined)
    if (listed) {
      const { inputPerMtok: input, outputPerMtok: output, cacheReadPerMtok, cacheCreatePerMtok } = listed
      return toPrice({ input, output, cacheRead: cacheReadPerMtok, cacheCreate: cacheCreatePerMtok })
    }
    const cost = offered?.cost && costAt(offered.cost, at)
    if (!cost) return undefined
    // Lists of models say 0 where they know nothing. Then the cache costs what all input does.
    const { input, output, cacheRead, cacheWrite } = cost
    return toPrice({ input, output, cacheRead: cacheRead || undefined, cacheCreate: cacheWrite || undefined })
  }

  #provider(providerId: string): CatalogProvider | undefined {
    return this.#catalog.getActiveCatalog().providers.find(({ id }) => id === providerId)
  }
}

function findModel({ models }: CatalogProvider, agentKind: AgentKind, model: string): CatalogModel | undefined {
  return models[agentKind]?.find(({ id }) => id === model)
}

/**
 * Cuts the digits from the end only: m-12345678 and m-1234-56-78 become m, while m-4 stays.
 */
const withoutDate = (model: string) => model.replace(/-(\d{8}|\d{4}-\d{2}-\d{2})$/, '')

export interface ChargedPrices {
  readonly listed: ModelPrice
  readonly paid: ModelPrice
}

/**
 * A missing cache price stays missing and so follows the discounted input price.
 */
function discounted({ currency, input, output, cacheRead, cacheCreate }: ModelPrice, part: number): ModelPrice {
  return {
    currency,
    input: input * part,
    output: output * part,
    ...(cacheRead !== undefined && { cacheRead: cacheRead * part }),
    ...(cacheCreate !== undefined && { cacheCreate: cacheCreate * part }),
  }
}

interface Figures {
  readonly input: number
  readonly output: number
  readonly cacheRead?: number | undefined
  readonly cacheCreate?: number | undefined
}

function toPrice({ input, output, cacheRead, cacheCreate }: Figures): ModelPrice {
  // Undefined cache prices are left out altogether: OwnPrices compares references with
  // isDeepStrictEqual, which tells a field set to undefined from a missing one.
  return {
    currency: 'USD',
    input,
    output,
    ...(cacheRead !== undefined && { cacheRead }),
    ...(cacheCreate !== undefined && { cacheCreate }),
  }
}
