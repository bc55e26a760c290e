/*
 * Checks untyped values against the rules for registry entries, reference prices, provider access
 * and local model files. An entry is checked from its routes to its own fields, and the first
 * fault ends the check, so a second one shows only once the first is gone. Prices are also
 * compared with one another, because the selection gives no price when two of them fit the same
 * request.
 */
import { isAgentKind } from '@marnu/maker-shared/agentKinds'
import { isRecord, type JsonRecord } from '@marnu/maker-shared/records'

// Each validator answers the first fault as a text that begins with the field's path, or nothing.

const isStringList = (value: unknown) => Array.isArray(value) && value.every((item) => typeof item === 'string')
/**
 * Zero passes; NaN and infinity don't, so amounts that pass can be compared with plain operators.
 */
const isAmount = (value: unknown) => typeof value === 'number' && Number.isFinite(value) && value >= 0
const isText = (value: unknown) => typeof value === 'string' && value.trim() !== ''

const MODEL_MODALITIES_FIELDS: readonly string[] = ['input', 'output']

export function validateRegistryEntry(entry: JsonRecord): string | undefined {
  // Only the first slash divides: 'a/b/c' is the model 'b/c' of the provider 'a'. Whitespace is
  // refused on both sides.
  if (typeof entry.id !== 'string' || !/^[^/\s]+\/\S+$/.test(entry.id))
    return 'id must be a provider id, a slash and a model id'
  if (!Array.isArray(entry.routes)) return 'routes must be an array'
  for (const [index, route] of entry.routes.entries()) {
    const at = `routes[${index}]`
    if (!isRecord(route) || !isText(route.providerId) || !isText(route.modelId))
      return `${at} must name a provider and a model`
    const fault =
      route.referencePrices === undefined
        ? undefined
        : validateReferencePrices(route.referencePrices, `${at}.referencePrices`)
    if (fault) return fault
  }
  return (
    validateModalities(entry.modalities, 'modalities') ??
    validateTieredPricing(entry.tieredPricing, 'tieredPricing') ??
    validateNewSessionDefault(entry.newSessionDefault, entry.agents, 'newSessionDefault') ??
    (entry.referencePrices === undefined
      ? undefined
      : validateReferencePrices(entry.referencePrices, 'referencePrices'))
  )
}

function validateModalities(value: unknown, path: string): string | undefined {
  if (value === undefined) return undefined
  if (!isRecord(value)) return `${path} must be an object when present`
  for (const field of Object.keys(value)) {
    if (!MODEL_MODALITIES_FIELDS.includes(field)) return `${path}.${field} is not a known field`
    if (!isStringList(value[field])) return `${path}.${field} must be an array of strings`
  }
  return undefined
}

const TIER_COSTS = ['inputCostPerToken', 'outputCostPerToken', 'cacheReadInputTokenCost', 'cacheCreationInputTokenCost']

function validateTieredPricing(value: unknown, path: string): string | undefined {
  if (value === undefined) return undefined
  if (!Array.isArray(value)) return `${path} must be an array when present`
  for (const [index, tier] of value.entries()) {
    const at = `${path}[${index}]`
    if (!isRecord(tier)) return `${at} must be an object`
    // A misspelt cost is reported instead of being silently ignored.
    const unknown = Object.keys(tier).find((field) => field !== 'range' && !TIER_COSTS.includes(field))
    if (unknown) return `${at}.${unknown} is not a known field`
    const { range } = tier
    // A range of the wrong shape leaves both ends undefined, which fails the amount test, so one
    // message covers shape, sign and order. [0, 1000] passes, [1000, 1000] doesn't.
    const [from, to] = Array.isArray(range) && range.length === 2 ? range : []
    if (!isAmount(from) || !isAmount(to) || from >= to) {
      return `${at}.range must be an ascending pair of non-negative finite numbers`
    }
    const wrong = TIER_COSTS.find((field) => tier[field] !== undefined && !isAmount(tier[field]))
    if (wrong) return `${at}.${wrong} must be a non-negative finite number`
  }
  return undefined
}

function validateNewSessionDefault(value: unknown, agents: unknown, path: string): string | undefined {
  if (value === undefined) return undefined
  if (!Array.isArray(value) || !value.length) return `${path} must be a non-empty array when present`
  if (!value.every(isAgentKind)) return `${path} must contain only supported agents`
  if (new Set(value).size !== value.length) return `${path} must not contain duplicates`
  // An entry without a list of agents skips this comparison.
  if (Array.isArray(agents) && !value.every((agent) => agents.includes(agent))) {
    return `${path} agents must be supported by the model entry`
  }
  return undefined
}

export function validateReferencePrices(value: unknown, path: string): string | undefined {
  if (!Array.isArray(value)) return `${path} must be an array`
  for (const [index, price] of value.entries()) {
    const at = `${path}[${index}]`
    const fault = validateReferencePrice(price, at)
    if (fault) return fault
    // Comparing with earlier prices alone meets every pair once. Those have passed their own check
    // by now, so pricesOverlap gets only well-formed values.
    const earlier = value.slice(0, index).findIndex((other) => pricesOverlap(price, other))
    if (earlier >= 0) return `${at} overlaps referencePrices[${earlier}] for the same currency and variant`
  }
  return undefined
}

function validateReferencePrice(price: unknown, path: string): string | undefined {
  if (!isRecord(price)) return `${path} must be an object`
  // Only the form counts: 'USD' passes and 'usd' doesn't, and no list of real currencies is
  // consulted.
  if (typeof price.currency !== 'string' || !/^[A-Z]{3}$/.test(price.currency))
    return `${path}.currency must be a currency code`
  if (price.variant !== undefined && !isText(price.variant)) return `${path}.variant must be a non-empty string`
  if (!isCalendarDate(price.effectiveFrom)) return `${path}.effectiveFrom must be a calendar date`
  if (price.effectiveUntil !== undefined && !isCalendarDate(price.effectiveUntil)) {
    return `${path}.effectiveUntil must be a calendar date`
  }
  // These may be missing, but a null is a fault.
  for (const field of ['minInputTokens', 'maxInputTokens', 'cacheReadPerMtok', 'cacheCreatePerMtok']) {
    if (price[field] !== undefined && !isAmount(price[field]))
      return `${path}.${field} must be a non-negative finite number`
  }
  for (const field of ['inputPerMtok', 'outputPerMtok']) {
    if (!isAmount(price[field])) return `${path}.${field} must be a non-negative finite number`
  }
  return undefined
}

/**
 * Two prices overlap when each begins before the other ends, both in tokens and in days. For the
 * bands 0 to 200,000 and 200,000 upward, one direction asks whether 200,000 is less than 200,000;
 * that is false, so they don't overlap. Missing bounds and variants get the same defaults as in
 * selectReferencePrice, and the two must stay in step, or lists that pass here could still be
 * ambiguous there.
 */
function pricesOverlap(a: JsonRecord, b: JsonRecord): boolean {
  const ascending = (x: JsonRecord, y: JsonRecord) =>
    Number(x.minInputTokens ?? 0) < Number(y.maxInputTokens ?? Number.POSITIVE_INFINITY) &&
    (y.effectiveUntil === undefined || String(x.effectiveFrom) < String(y.effectiveUntil))
  const sameKind = a.currency === b.currency && (a.variant ?? 'standard') === (b.variant ?? 'standard')
  return sameKind && ascending(a, b) && ascending(b, a)
}

function isCalendarDate(value: unknown): value is string {
  if (typeof value !== 'string' || !/^\d{4}-\d{2}-\d{2}$/.test(value)) return false
  // The pattern lets '2026-02-30' through. Such a day either gives an invalid date or rolls over
  // to 2026-03-02, and writing the date back and comparing it with the text catches both.
  const date = new Date(`${value}T00:00:00Z`)
  return !Number.isNaN(date.getTime()) && date.toISOString().startsWith(value)
}

export function validateProviderAccess(providerId: string, access: unknown): string | undefined {
  if (access === undefined) return undefined
  if (!isRecord(access)) return `provider '${providerId}' access must be an object`
  if (!['subscription', 'api', 'managed'].includes(String(access.kind)))
    return `provider '${providerId}' access.kind invalid`
  // Only a subscription has to name its product; the other kinds pass without one.
  if (access.kind === 'subscription' && !isText(access.product)) {
    return `provider '${providerId}' subscription access.product missing`
  }
  return undefined
}

/**
 * A part of a path begins with a letter or a digit, so '..', hidden names and empty parts don't
 * match.
 */
const GGUF_PART = '[A-Za-z0-9][A-Za-z0-9._-]*'
const GGUF_REPO = /^[A-Za-z0-9][A-Za-z0-9._-]{0,95}\/[A-Za-z0-9][A-Za-z0-9._-]{0,95}$/
const GGUF_FILE = new RegExp(`^(?:${GGUF_PART}/)*${GGUF_PART}\\.gguf$`)
/**
 * 512 GiB, which is 549,755,813,888 bytes; a file of exactly this size still passes.
 */
const MAX_GGUF_BYTES = 512 * 2 ** 30

export interface LocalGgufVariant {
  readonly repo: string
  readonly file: string
  readonly quantization: string
  readonly sizeBytes: number
  readonly verifiedAt: string
}

/** A model file that can be fetched and run here; helper files of a model don't count. */
export function isLocalGgufVariant(value: unknown): value is LocalGgufVariant {
  if (!isRecord(value)) return false
  // Whatever isn't named here ends up in the rest and refuses the value. A field added to the type
  // must be added to this line too.
  const { repo, file, quantization, sizeBytes, verifiedAt, ...others } = value
  if (Object.keys(others).length || typeof repo !== 'string' || typeof file !== 'string') return false
  // Helper files are recognised by the file name alone, not by a folder: 'q4/mmproj-model.gguf' is
  // refused, 'mmproj-x/model.gguf' isn't.
  const name = file.split('/').at(-1) ?? ''
  return (
    GGUF_REPO.test(repo) &&
    file.length <= 240 &&
    GGUF_FILE.test(file) &&
    !/^(?:mmproj|mtp|dflash)[-_.]/i.test(name) &&
    typeof quantization === 'string' &&
    /^\w{1,24}$/.test(quantization) &&
    Number.isSafeInteger(sizeBytes) &&
    Number(sizeBytes) > 0 &&
    Number(sizeBytes) <= MAX_GGUF_BYTES &&
    isCalendarDate(verifiedAt)
  )
}
