import { AGENT_KINDS, type AgentKind } from '@marnu/maker-shared/agentKinds'
import type { ReasoningEffort } from '@marnu/maker-shared/modelCatalog'
import { recordOf } from '@marnu/maker-shared/records'
import { isProviderId } from '@marnu/model-providers/catalogDocument'
import { isReasoningEffort } from '@marnu/model-providers/registry'
import { isWireProtocolForAgent } from '@marnu/model-providers/wireProtocols'
import * as z from 'zod'
import { GATEWAY_MODEL_MODES, type GatewayModelEntry } from './types'

export const MODEL_ACCESS_CATALOG_V5_SCHEMA_VERSION = 5
const MAX_MODELS = 2000
const MAX_PROVIDERS = 50

/** It stands in requests, in settings and in the arguments of agents' programs. */
const modelId = z.string().regex(/^[A-Za-z0-9][\w.:/@+-]{0,199}$/)
const line = z
  .string()
  .trim()
  .min(1)
  .max(200)
  .regex(/^[^\p{Cc}]+$/u)
const tokens = z.number().int().positive().max(1_000_000_000)
const cost = z.number().nonnegative().finite()
/** What is malformed counts as not said. */
const maybe = <T extends z.ZodType>(schema: T) => schema.optional().catch(undefined)

const modalities = z.array(z.enum(['text', 'image', 'video', 'audio'])).max(8)
const known = <T extends string>(isKnown: (value: unknown) => value is T) =>
  z
    .array(z.unknown())
    .max(20)
    .transform((values) => [...new Set(values.filter(isKnown))])

const isAgentName = (value: unknown): value is AgentKind => AGENT_KINDS.some((kind) => kind === value)

const common = {
  id: modelId,
  name: line.optional(),
  mode: z.enum(GATEWAY_MODEL_MODES).default('chat'),
  modalities: maybe(z.object({ input: modalities, output: modalities })),
  /** Missing: all of them. */
  agents: maybe(known(isAgentName)),
  contextWindow: maybe(tokens),
  maxOutputTokens: maybe(tokens),
  efforts: maybe(known<ReasoningEffort>(isReasoningEffort)),
  defaultEffort: maybe(z.string()),
  defaultEnabled: maybe(z.boolean()),
  group: maybe(line),
  description: maybe(z.string().max(1000)),
}

const modelSchema = z.object({
  ...common,
  availability: z
    .enum(['available', 'requires_payment'])
    .default('available')
    // A state that this app doesn't know yet is none in which the model could be used.
    .catch('requires_payment'),
  /** What pi speaks with the gateway for this model. */
  piApi: maybe(z.enum(['anthropic-messages', 'openai-responses', 'openai-completions', 'google-generative-ai'])),
  currency: maybe(z.enum(['USD', 'CNY'])),
  inputCostPerToken: maybe(cost),
  outputCostPerToken: maybe(cost),
  cacheReadInputTokenCost: maybe(cost),
  cacheCreationInputTokenCost: maybe(cost),
  /** The part of the price that the account doesn't pay. */
  costDiscount: maybe(z.number()),
  inputCostPerTokenAbove200kTokensPriority: maybe(cost),
  outputCostPerTokenAbove200kTokensPriority: maybe(cost),
  cacheReadInputTokenCostAbove200kTokensPriority: maybe(cost),
  inputCostPerTokenAbove272kTokensPriority: maybe(cost),
  outputCostPerTokenAbove272kTokensPriority: maybe(cost),
  cacheReadInputTokenCostAbove272kTokensPriority: maybe(cost),
})

const organizationModelSchema = z.object({
  ...common,
  availability: z.literal('available').default('available').catch('available'),
  protocols: maybe(z.record(z.string(), z.string())),
})
const organizationProviderSchema = z.object({
  id: z.string().refine(isProviderId),
  name: line,
  models: z.array(z.unknown()).max(MAX_MODELS),
})

type Complete<T> = Readonly<Omit<T, keyof GatewayModelEntry>> & GatewayModelEntry
export type GatewayModel = Complete<z.infer<typeof modelSchema>>
type OrganizationModel = Complete<z.infer<typeof organizationModelSchema>>

/** A provider for which the account's organisation has keys of its own. */
export interface OrganizationProvider {
  readonly id: string
  readonly name: string
  readonly models: readonly OrganizationModel[]
}

export interface ModelList {
  readonly models: readonly GatewayModel[]
  readonly accountTier: string | null
  readonly providers: readonly OrganizationProvider[]
}

/** Reads the list of models of an account. A malformed entry is passed over, and of two with one id the first counts. */
export function parseModelsSyncPayload(body: unknown): ModelList {
  const { schemaVersion, models, accountTier, providers } = recordOf(body)
  if (schemaVersion !== MODEL_ACCESS_CATALOG_V5_SCHEMA_VERSION) {
    throw new Error(`response.schemaVersion must be ${MODEL_ACCESS_CATALOG_V5_SCHEMA_VERSION} for Desktop model sync`)
  }
  if (!Array.isArray(models) || models.length > MAX_MODELS) throw new Error('response.models must be a list')
  const owned = Array.isArray(providers) ? providers.slice(0, MAX_PROVIDERS) : []
  return {
    models: readAll(models, modelSchema).map(complete),
    accountTier: line.safeParse(accountTier).data ?? null,
    providers: readAll(owned, organizationProviderSchema).map(({ id, name, models: offered }) => ({
      id,
      name,
      models: readAll(offered, organizationModelSchema).map(complete),
    })),
  }
}

/** For whoever looks for models of one kind. */
export const parseGatewayModels = (body: unknown): readonly GatewayModelEntry[] => parseModelsSyncPayload(body).models

const USUAL_MODALITIES: Readonly<Record<GatewayModelEntry['mode'], GatewayModelEntry['modalities']>> = {
  chat: { input: ['text'], output: ['text'] },
  responses: { input: ['text'], output: ['text'] },
  image_generation: { input: ['text'], output: ['image'] },
  video_generation: { input: ['text'], output: ['video'] },
  embedding: { input: ['text'], output: [] },
}

const complete = <T extends Pick<z.infer<typeof modelSchema>, 'id' | 'name' | 'mode' | 'modalities'>>(model: T) => ({
  ...model,
  name: model.name ?? model.id,
  modalities: model.modalities ?? USUAL_MODALITIES[model.mode],
})

function readAll<T extends { readonly id: string }>(entries: readonly unknown[], schema: z.ZodType<T>): readonly T[] {
  const byId = new Map<string, T>()
  for (const entry of entries) {
    const { data } = schema.safeParse(entry)
    if (data && !byId.has(data.id)) byId.set(data.id, data)
  }
  return [...byId.values()]
}

/** How an agent speaks with an organisation's provider, as far as that is said in words that the agent knows. */
export const protocolOf = ({ protocols }: OrganizationModel, agent: AgentKind) => {
  const named = protocols?.[agent]
  return isWireProtocolForAgent(agent, named) ? named : undefined
}
