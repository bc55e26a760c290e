/*
 * Keeps the prices a user sets for models, in one JSON file. Setting a price reduces it to the
 * figures that differ from a reference the caller hands in; applying it lays those figures over
 * the reference of the moment, so a later change of the list still reaches the untouched ones.
 * What the file holds is checked entry by entry, and a bad entry is dropped without losing the
 * rest.
 */
import { isDeepStrictEqual } from 'node:util'
import { isAgentKind } from '@marnu/maker-shared/agentKinds'
import type { ModelPrice, ModelPriceView, PriceTarget } from '@marnu/maker-shared/channels/spending'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { isRecord } from '@marnu/maker-shared/records'
import type { Accounts } from '../accounts'
import { createOverrideSettingsFile } from '../foundation/overrideSettings'
import type { Logger } from '../foundation/types'

const MAX_ENTRIES = 1000

/** Only what the user sets otherwise than the list. Null: the cache has no price of its own. */
type PriceChanges = { readonly [Field in keyof ModelPrice]?: Exclude<ModelPrice[Field], undefined> | null }

interface Entry extends PriceTarget {
  readonly values: PriceChanges
  /** The list price at that time. */
  readonly baseReference: ModelPrice | null
  readonly updatedAt: string
}

interface Document {
  readonly version: number
  readonly entries: Readonly<Record<string, Entry>>
}

const EMPTY: Document = { version: 1, entries: {} }
const FIGURES = ['input', 'output', 'cacheRead', 'cacheCreate'] as const

const keyOf = ({ agentKind, providerId, model }: PriceTarget) => [agentKind, providerId, model].join('\n')

/** What the user pays for a model, where that isn't what the list says. */
export class OwnPrices {
  readonly #file

  constructor(accounts: Pick<Accounts, 'ownerScopedUserDataPath'>, log: Logger) {
    this.#file = createOverrideSettingsFile<Document>({
      filePath: () => accounts.ownerScopedUserDataPath('model-prices.json'),
      defaults: EMPTY,
      normalize: readDocument,
      log,
      label: 'model prices',
      logLoadedValue: false,
    })
  }

  /**
   * Asks whether the file has changed before reading it, so an edit from elsewhere counts at the
   * next lookup.
   */
  #find(target: PriceTarget): Entry | undefined {
    this.#file.invalidateIfChanged()
    return this.#file.read().entries[keyOf(target)]
  }

  /** The user's price, with what they left as the list has it; undefined without one. */
  apply(target: PriceTarget, reference: ModelPrice | undefined): ModelPrice | undefined {
    const entry = this.#find(target)
    if (!entry) return undefined
    // The stored reference steps in when the list has no price now, so an entry with only some
    // figures can still be completed.
    const base = reference ?? entry.baseReference ?? undefined
    // Figures of two currencies must not mix, so the base is dropped then and the entry has to be
    // complete by itself. An entry without a currency follows that of the base.
    const isOtherMoney = entry.values.currency && entry.values.currency !== base?.currency
    // A null in the entry overwrites the base and is then left out by completePrice. With a base
    // of input 2, output 10, cacheRead 0.2 and values of input 3 and cacheRead null, the result is
    // input 3, output 10 and no cacheRead.
    return completePrice({ ...(!isOtherMoney && base), ...entry.values })
  }

  view(target: PriceTarget, reference: ModelPrice | undefined): ModelPriceView {
    const entry = this.#find(target)
    // A conflict means that the list has moved since the price was set; a reference that has
    // appeared or gone counts as well.
    return {
      reference: reference ?? null,
      own: this.apply(target, reference) ?? null,
      hasConflict: entry !== undefined && !isDeepStrictEqual(entry.baseReference, reference ?? null),
    }
  }

  /** Another provider may get its id later. */
  async forget(providerId: string): Promise<void> {
    await this.#file.updateAtomic(({ value: { entries } }) => {
      const others = Object.entries(entries).filter(([, entry]) => entry.providerId !== providerId)
      return others.length < Object.keys(entries).length ? { entries: Object.fromEntries(others) } : {}
    })
  }

  /** Null, and the price of the list, take the user's own away. */
  async set(target: PriceTarget, price: ModelPrice | null, reference: ModelPrice | undefined): Promise<void> {
    const values = price ? changesOf(price, reference) : {}
    await this.#file.updateAtomic(({ value: { entries } }) => {
      const key = keyOf(target)
      const { [key]: before, ...others } = entries
      // The price was null or equals the list: an existing entry goes, and without one there is
      // nothing to change.
      if (!Object.keys(values).length) return before ? { entries: others } : {}
      // Replacing an entry stays possible at the limit; only a new key is refused.
      if (!before && Object.keys(others).length >= MAX_ENTRIES) {
        throwIpcError('PRECONDITION_FAILED', 'model price override limit reached')
      }
      const { providerId, agentKind, model } = target
      const entry = { providerId, agentKind, model, values, baseReference: reference ?? null }
      return { entries: { ...others, [key]: { ...entry, updatedAt: new Date().toISOString() } } }
    })
  }
}

function changesOf(price: ModelPrice, reference: ModelPrice | undefined): PriceChanges {
  // A missing cache price becomes null, so that taking it away is recorded as a change and not
  // mistaken for an untouched figure.
  const { input, output, cacheRead = null, cacheCreate = null } = price
  const whole = { input, output, cacheRead, cacheCreate }
  // In another currency no figure can be inherited, so all four are kept along with the currency.
  if (!reference || price.currency !== reference.currency) return { currency: price.currency, ...whole }
  return Object.fromEntries(
    FIGURES.flatMap((field) => (whole[field] === (reference[field] ?? null) ? [] : [[field, whole[field]]])),
  )
}

const isFigure = (value: unknown): value is number => typeof value === 'number' && Number.isFinite(value) && value >= 0

/** Undefined unless it says what input and output cost, and in which money. */
export function completePrice(value: unknown): ModelPrice | undefined {
  if (!isRecord(value)) return undefined
  const { currency, input, output, cacheRead, cacheCreate } = value
  if ((currency !== 'USD' && currency !== 'CNY') || !isFigure(input) || !isFigure(output)) return undefined
  return {
    currency,
    input,
    output,
    ...(isFigure(cacheRead) && { cacheRead }),
    ...(isFigure(cacheCreate) && { cacheCreate }),
  }
}

function readDocument(value: unknown): Document {
  const given = isRecord(value) && isRecord(value.entries) ? Object.values(value.entries) : []
  const entries = given.flatMap((entry) => readEntry(entry) ?? []).slice(0, MAX_ENTRIES)
  // Keys are built anew from the entries, whatever the file calls them; of two entries for the
  // same target the later one wins.
  return { version: EMPTY.version, entries: Object.fromEntries(entries.map((entry) => [keyOf(entry), entry])) }
}

const isName = (value: unknown): value is string => typeof value === 'string' && value !== '' && value.length <= 256

function readEntry(value: unknown): Entry | undefined {
  if (!isRecord(value) || !isRecord(value.values)) return undefined
  const { providerId, agentKind, model, updatedAt, baseReference } = value
  if (!isName(providerId) || !isName(model) || !isAgentKind(agentKind) || typeof updatedAt !== 'string')
    return undefined
  const { currency } = value.values
  const given = value.values
  const figures = FIGURES.flatMap((field) => {
    // Null says that the cache has no price of its own. Input and output can't be null, as
    // completePrice needs both.
    const isAbsent = given[field] === null && field.startsWith('cache')
    return isAbsent || isFigure(given[field]) ? [[field, given[field]]] : []
  })
  const values = {
    ...((currency === 'USD' || currency === 'CNY') && { currency }),
    ...Object.fromEntries(figures),
  } as PriceChanges
  if (!Object.keys(values).length) return undefined
  return { providerId, agentKind, model, values, updatedAt, baseReference: completePrice(baseReference) ?? null }
}
