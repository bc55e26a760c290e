import { AGENT_CONTEXT } from '../limits'
import type { StoredModel } from './modelStore'

const MIN_CONTEXT = 1000
/** Beyond it some models need their positions stretched. */
const PLAIN_CONTEXT = 262_144
const MILLION = 1_000_000

/** Models that were made for a million tokens. */
const takesMillion = ({ repo }: StoredModel) =>
  /qwen3[-.]?(coder|next)/i.test(repo) || (/qwen3-/i.test(repo) && repo.includes('-2507'))

export const longestContext = (model: StoredModel): number | undefined =>
  takesMillion(model) ? Math.max(MILLION, model.maxContext ?? 0) : model.maxContext

/** `limits`: what the user has set for this model, by agent. */
export function contextSizeOf(model: StoredModel, limits: readonly number[]): number {
  const longest = longestContext(model)
  const usual = Math.min(AGENT_CONTEXT, longest ?? AGENT_CONTEXT)
  const wanted = Math.max(usual, ...limits.filter((limit) => limit >= MIN_CONTEXT))
  return Math.min(wanted, longest ?? wanted)
}

/** What the server reads about its models, by their ids. */
export function presetsOf(
  models: readonly StoredModel[],
  limitsOf: (model: StoredModel) => readonly number[],
): ReadonlyMap<string, string> {
  return new Map(
    models.map((model) => {
      const size = contextSizeOf(model, limitsOf(model))
      const stretched = size > PLAIN_CONTEXT && takesMillion(model)
      const rope = stretched ? ['rope-scaling = yarn', 'rope-scale = 4', `yarn-orig-ctx = ${PLAIN_CONTEXT}`] : []
      return [model.id, [`[${model.id}]`, `model = ${model.path}`, `ctx-size = ${size}`, ...rope, ''].join('\n')]
    }),
  )
}
