import type { AgentStatusData, TurnTokenUsage } from './agentEvents'
import type { TokenCounts } from './channels/spending'
import { addRegionalMoney, type RegionalMoney, sumKey, type TurnUsageInput } from './turnUsage'

/** What one model has done for a turn, or for work beside it. */
export interface ModelUse extends TokenCounts {
  /** Missing: the one that the session is set to. */
  readonly model?: string
  /** Who has served it, where that is not left to the session's settings. */
  readonly providerId?: string | null
  /** How long each of the requests was: some models cost more when that is much. */
  readonly promptTokens?: number
  /** The agent's own figure, where it knows more than a price list says. */
  readonly costUsd?: number
  /** Missing: nobody knows what it costs. */
  readonly money?: RegionalMoney
}

/** A turn's usage that also tells the models apart. */
export interface UsageByModel extends TurnTokenUsage {
  readonly byModel?: readonly ModelUse[]
  /** The Claude that has answered in the place of the chosen one. */
  readonly otherModel?: string
}

/** The status of a turn, told after each answer of its model. */
export interface StatusWithUse extends AgentStatusData {
  readonly usedSoFar?: UsageByModel
}

/** Prices change with the length of a request, at steps that are multiples of this. */
const PROMPT_STEP = 4000

/** The same for requests that have the same price, as far as that depends on their length. */
export const promptStep = (promptTokens: number): number => Math.floor(promptTokens / PROMPT_STEP)

/** Usage that its agent reported for a single request. */
export function requestUse(usage: TurnTokenUsage, model: string | undefined): ModelUse {
  const { inputTokens, outputTokens, cacheReadTokens = 0, cacheCreationTokens: cacheCreateTokens = 0 } = usage
  const promptTokens = inputTokens + cacheReadTokens + cacheCreateTokens
  return { ...(model && { model }), inputTokens, outputTokens, cacheReadTokens, cacheCreateTokens, promptTokens }
}

/** Puts together what has the same price, so that a long turn stays a short list. */
export function mergeRequests(uses: readonly ModelUse[]): ModelUse[] {
  return merge(uses, ({ model, promptTokens, costUsd }) =>
    [model, promptTokens && promptStep(promptTokens), costUsd !== undefined].join('\n'),
  )
}

/** One entry for each model; what has no price, and what a subscription has covered, stands apart from what was charged. */
export function mergeModels<Use extends ModelUse>(uses: readonly Use[]): Use[] {
  return merge(uses, ({ model, money }) => [model, money && sumKey(money)].join('\n'))
}

function merge<Use extends ModelUse>(uses: readonly Use[], keyOf: (use: Use) => string): Use[] {
  const merged = new Map<string, Use>()
  for (const use of uses) {
    const key = keyOf(use)
    const before = merged.get(key)
    merged.set(key, before ? addUse(before, use) : use)
  }
  return [...merged.values()]
}

function addUse<Use extends ModelUse>(a: Use, b: Use): Use {
  return {
    ...a,
    inputTokens: a.inputTokens + b.inputTokens,
    outputTokens: a.outputTokens + b.outputTokens,
    cacheReadTokens: a.cacheReadTokens + b.cacheReadTokens,
    cacheCreateTokens: a.cacheCreateTokens + b.cacheCreateTokens,
    ...(a.costUsd !== undefined && b.costUsd !== undefined && { costUsd: a.costUsd + b.costUsd }),
    ...(a.money && b.money && { money: addRegionalMoney([a.money, b.money]) }),
  }
}

/** What a message keeps of the models of its turn. */
export function modelsOfTurn({ byModel = [] }: UsageByModel): TurnUsageInput {
  const named = byModel.flatMap(({ model, money }) => (model ? [{ model, money }] : []))
  return {
    models: named.map(({ model }) => model),
    perModelCost: named,
    unpricedModels: named.flatMap(({ model, money }) => (money ? [] : model)),
  }
}
