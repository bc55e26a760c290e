/*
 * Turns a raw registry document into an index of routes by provider, and answers from it what a
 * route says for a given agent. Each entry is first stripped of agents that are unknown here, then
 * validated, then read; a rejected one lands among the problems and doesn't stop the others.
 * Fields are layered from base model to entry to route while reading, and the agent's own fields
 * come on top only when a route is asked about. The index is cached per document object, so a
 * document changed in place would still give the old answers.
 */
import { type AgentKind, isAgentKind } from '@marnu/maker-shared/agentKinds'
import { groupBy } from '@marnu/maker-shared/groupBy'
import {
  type CatalogModel,
  type ModelRegistry,
  REASONING_EFFORTS,
  type ReasoningEffort,
} from '@marnu/maker-shared/modelCatalog'
import { isRecord, type JsonRecord } from '@marnu/maker-shared/records'
import { validateRegistryEntry } from './registryValidation'

// The registry says which models exist and under which ids each provider serves them. A document can come from outside,
// so its entries are read one by one, and one that is wrong is passed over.

export const REGISTRY_SCHEMA_VERSION = 5

/** What an entry says of a model. Absent means that it doesn't say. */
export type RegistryFields = Partial<
  Pick<
    CatalogModel,
    | 'name'
    | 'group'
    | 'description'
    | 'sortOrder'
    | 'contextWindow'
    | 'contextWindowMax'
    | 'maxOutput'
    | 'efforts'
    | 'defaultEffort'
    | 'supportsFastMode'
    | 'supportsImageInput'
    | 'modalities'
    | 'mode'
    | 'api'
    | 'status'
    | 'defaultEnabled'
  >
>

export interface ReferencePrice {
  readonly currency: string
  readonly variant?: string
  /** A calendar date, as is the first day after its end. */
  readonly effectiveFrom: string
  readonly effectiveUntil?: string
  /**
   * Inclusive, and zero when absent; the maximum is exclusive, and unbounded when absent.
   */
  readonly minInputTokens?: number
  readonly maxInputTokens?: number
  readonly inputPerMtok: number
  readonly outputPerMtok: number
  readonly cacheReadPerMtok?: number
  readonly cacheCreatePerMtok?: number
}

export interface RegistryRoute {
  readonly providerId: string
  readonly modelId: string
  readonly agents: readonly AgentKind[]
  /**
   * Base model, entry and route are merged here already. What the entry says for one agent is not;
   * routeFieldsForAgent adds it.
   */
  readonly fields: RegistryFields
  readonly entry: RegistryEntry
  readonly referencePrices: readonly ReferencePrice[]
}

/**
 * An entry and its routes point at each other, so an entry that has routes can't be written as
 * JSON as it stands.
 */
interface RegistryEntry {
  readonly id: string
  readonly baseModelId?: string
  readonly status?: CatalogModel['status']
  readonly agents: readonly AgentKind[]
  readonly newSessionDefault: readonly AgentKind[]
  readonly perAgent: Readonly<Partial<Record<AgentKind, RegistryFields>>>
  readonly routes: readonly RegistryRoute[]
}

export interface RegistryIndex {
  readonly entries: readonly RegistryEntry[]
  readonly routesByProvider: ReadonlyMap<string, readonly RegistryRoute[]>
  readonly problems: readonly { readonly id: string; readonly reason: string }[]
}

/**
 * Keyed by the document object itself: an equal copy is read anew, and an index can be freed
 * together with its document.
 */
const indexes = new WeakMap<ModelRegistry, RegistryIndex>()
const EMPTY: RegistryIndex = { entries: [], routesByProvider: new Map(), problems: [] }

/** Reads the document once; a registry is never changed. */
export function indexRegistry(registry: ModelRegistry | undefined): RegistryIndex {
  if (!registry) return EMPTY
  let index = indexes.get(registry)
  if (!index) {
    index = readEntries(registry)
    indexes.set(registry, index)
  }
  return index
}

function readEntries(registry: ModelRegistry): RegistryIndex {
  // When two base models share an id, the later one wins.
  const baseModels = new Map(listOf(registry.baseModels).map((base) => [String(base.id), base]))
  const entries: RegistryEntry[] = []
  const problems: { id: string; reason: string }[] = []
  for (const raw of listOf(registry.models)) {
    // Filtering has to come before validation, because the validator refuses unknown agents in
    // newSessionDefault. In the other order a single new agent would cost the whole entry.
    const known = withKnownAgents(raw)
    const reason = validateRegistryEntry(known)
    if (reason) problems.push({ id: String(raw.id), reason })
    else entries.push(readEntry(known, baseModels, registry.schemaVersion))
  }
  const routes = entries.flatMap((entry) => entry.routes)
  return { entries, routesByProvider: groupBy(routes, ({ providerId }) => providerId), problems }
}

const listOf = (value: unknown): readonly JsonRecord[] => (Array.isArray(value) ? value.filter(isRecord) : [])
const agentsOf = (value: unknown): AgentKind[] => (Array.isArray(value) ? value.filter(isAgentKind) : [])

/** A newer document may know agents that this build doesn't. */
function withKnownAgents(entry: JsonRecord): JsonRecord {
  const next: Record<string, unknown> = { ...entry }
  if (Array.isArray(entry.agents)) next.agents = agentsOf(entry.agents)
  if (Array.isArray(entry.newSessionDefault)) {
    const agents = agentsOf(entry.newSessionDefault)
    // The validator refuses an empty list. One that became empty only through the filter is
    // therefore removed and counts as absent, while one that was empty from the start stays and is
    // reported.
    if (agents.length || !entry.newSessionDefault.length) next.newSessionDefault = agents
    else delete next.newSessionDefault
  }
  if (isRecord(entry.perAgent)) {
    const known = Object.entries(entry.perAgent).filter(([agent]) => isAgentKind(agent))
    if (known.length) next.perAgent = Object.fromEntries(known)
    else delete next.perAgent
  }
  return next
}

function readEntry(raw: JsonRecord, baseModels: ReadonlyMap<string, JsonRecord>, schemaVersion: number): RegistryEntry {
  const base = typeof raw.modelRef === 'string' ? baseModels.get(raw.modelRef) : undefined
  // The entry wins over its base model, but only with fields that could be read: with a
  // contextWindow of 200,000 in the base and 0 in the entry, the 0 is dropped and 200,000 stays.
  const common = { ...readRegistryFields(base ?? {}), ...readRegistryFields(raw) }
  const perAgent = Object.entries(isRecord(raw.perAgent) ? raw.perAgent : {}).flatMap(([agent, fields]) =>
    isRecord(fields) ? [[agent, readRegistryFields(fields)]] : [],
  )
  // The entry receives this array while it is still empty, and the loop below fills it, because
  // each route needs the entry object to refer back to.
  const routes: RegistryRoute[] = []
  const entry: RegistryEntry = {
    id: String(raw.id),
    ...(typeof raw.modelRef === 'string' ? { baseModelId: raw.modelRef } : {}),
    ...(common.status ? { status: common.status } : {}),
    agents: agentsOf(raw.agents),
    newSessionDefault: agentsOf(raw.newSessionDefault),
    perAgent: Object.fromEntries(perAgent),
    routes,
  }
  for (const route of listOf(raw.routes)) {
    // A route without agents takes those of its entry, whereas an empty list is kept and leaves
    // the route to no agent.
    routes.push({
      providerId: String(route.providerId),
      modelId: String(route.modelId),
      agents: route.agents === undefined ? entry.agents : agentsOf(route.agents),
      fields: { ...common, ...readRegistryFields(route) },
      entry,
      referencePrices: routePrices(raw, route, base, schemaVersion),
    })
  }
  return entry
}

/** Since schema 5 a route can name a group of prices that its base model holds. */
function routePrices(
  entry: JsonRecord,
  route: JsonRecord,
  base: JsonRecord | undefined,
  schemaVersion: number,
): ReferencePrice[] {
  // Prices on the route replace those on the entry as a whole; the two lists aren't joined. Even
  // an empty list counts as stated and keeps the price group out.
  const own = route.referencePrices ?? entry.referencePrices
  if (schemaVersion < 5 || own !== undefined) return listOf(own) as unknown as ReferencePrice[]
  const groupId = route.referencePriceGroup ?? entry.referencePriceGroup
  const group = listOf(base?.referencePriceGroups).find(({ id }) => id === groupId)
  return listOf(group?.prices) as unknown as ReferencePrice[]
}

/**
 * A status that isn't a key here is treated as if the entry had said nothing, so a lower layer's
 * status remains.
 */
const STATUSES: Readonly<Record<string, CatalogModel['status']>> = {
  alpha: 'alpha',
  preview: 'alpha',
  deprecated: 'deprecated',
  retired: 'retired',
}

/** Takes the fields that are of the right kind and leaves the others out. */
export function readRegistryFields(raw: JsonRecord): RegistryFields {
  const fields: Record<string, unknown> = {}
  for (const key of ['name', 'group', 'description', 'mode', 'api']) {
    if (typeof raw[key] === 'string' && raw[key]) fields[key] = raw[key]
  }
  for (const key of ['contextWindow', 'contextWindowMax', 'maxOutput']) {
    // Zero, fractions and numbers written as text are left out.
    if (Number.isSafeInteger(raw[key]) && Number(raw[key]) > 0) fields[key] = raw[key]
  }
  if (Number.isFinite(raw.sortOrder)) fields.sortOrder = raw.sortOrder
  for (const key of ['supportsFastMode', 'supportsImageInput', 'defaultEnabled']) {
    if (typeof raw[key] === 'boolean') fields[key] = raw[key]
  }
  // One unknown effort drops the whole list, not just that item. Duplicates are removed and the
  // order is kept.
  if (Array.isArray(raw.efforts) && raw.efforts.every(isReasoningEffort)) fields.efforts = [...new Set(raw.efforts)]
  // Null is a statement of its own and replaces the default of a lower layer, which an absent
  // field doesn't do.
  if (raw.defaultEffort === null || isReasoningEffort(raw.defaultEffort)) fields.defaultEffort = raw.defaultEffort
  if (isRecord(raw.modalities)) {
    fields.modalities = { input: raw.modalities.input ?? [], output: raw.modalities.output ?? [] }
  }
  // The check for an own key keeps inherited names such as 'constructor' from being looked up as a
  // status.
  const status =
    typeof raw.status === 'string' && Object.hasOwn(STATUSES, raw.status) ? STATUSES[raw.status] : undefined
  if (status) fields.status = status
  return fields as RegistryFields
}

export function isReasoningEffort(value: unknown): value is ReasoningEffort {
  return REASONING_EFFORTS.some((effort) => effort === value)
}

/** What the registry says of a route for one agent. A deprecated model is hidden whatever else is said. */
export function routeFieldsForAgent(route: RegistryRoute, agent: AgentKind): RegistryFields {
  // The status is tested after the merge, so a model can be deprecated for one agent and stay as
  // it is for the others.
  const fields = { ...route.fields, ...route.entry.perAgent[agent] }
  return fields.status === 'deprecated' ? { ...fields, defaultEnabled: false } : fields
}

const CLAUDE_ALIASES = ['opus', 'sonnet', 'haiku']

/** The routes under which a provider serves a model, by any of its ids. */
export function matchingModelRegistryRoutes(
  registry: ModelRegistry | undefined,
  providerId: string,
  modelIds: readonly string[],
  agent?: AgentKind,
): RegistryRoute[] {
  // A short name stands for a whole family, and only at this provider: 'opus' finds each route
  // whose model id begins with 'claude-opus-', so one id can bring back several routes.
  const aliases = providerId === 'anthropic' ? modelIds.filter((id) => CLAUDE_ALIASES.includes(id)) : []
  const routes = indexRegistry(registry).routesByProvider.get(providerId) ?? []
  return routes.filter(
    (route) =>
      (!agent || route.agents.includes(agent)) &&
      (modelIds.includes(route.modelId) || aliases.some((alias) => route.modelId.startsWith(`claude-${alias}-`))),
  )
}
