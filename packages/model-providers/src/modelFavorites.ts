/*
 * Checks starred combinations that arrive as unknown values and rebuilds them from the fields it
 * knows, so that extra ones are dropped. The kind of a mutation decides which parts are read, and
 * each part goes through the same check of its choice. Whatever is invalid throws, so a caller
 * never gets a half-checked result.
 */
import { isStoredAgentKind, type StoredAgentKind } from '@marnu/maker-shared/agentKinds'
import type { ReasoningEffort } from '@marnu/maker-shared/modelCatalog'
import { isReasoningEffort } from './registry'

export const MODEL_FAVORITE_TEXT_MAX_LENGTH = 512

/** A combination that the user has starred. */
export interface ModelFavorite {
  /** Empty while it is being added. */
  readonly uid: string
  readonly providerId: string
  readonly modelId: string
  readonly agent: StoredAgentKind
  readonly effort?: ReasoningEffort
  readonly fast?: true
}

export type ModelFavoriteMutation =
  | { readonly kind: 'add'; readonly item: ModelFavorite }
  | { readonly kind: 'remove'; readonly expected: ModelFavorite }
  | { readonly kind: 'update'; readonly expected: ModelFavorite; readonly item: ModelFavorite }

type Json = Readonly<Record<string, unknown>>
const isText = (value: unknown): value is string =>
  typeof value === 'string' && value !== '' && value.length <= MODEL_FAVORITE_TEXT_MAX_LENGTH

export function parseRemoteModelFavorite(value: unknown): ModelFavorite {
  // Null and undefined become an empty object, so they fail with the error below and not while
  // being destructured.
  const { uid, ...rest } = (value ?? {}) as Json
  if (!isText(uid)) throw new Error('Invalid model favorite')
  return { uid, ...parseChoice(rest) }
}

function parseChoice({ providerId, modelId, agent, effort, fast }: Json): Omit<ModelFavorite, 'uid'> {
  const valid = isText(providerId) && providerId !== '*' && isText(modelId) && isStoredAgentKind(agent)
  // Fast is either true or absent; an explicit false is refused.
  const validExtras = (effort === undefined || isReasoningEffort(effort)) && (fast === undefined || fast === true)
  if (!valid || !validExtras) throw new Error('Invalid model favorite')
  return { providerId, modelId, agent, ...(effort ? { effort } : {}), ...(fast ? { fast } : {}) }
}

export function parseModelFavoriteMutation(value: unknown): ModelFavoriteMutation {
  const { kind, item, expected } = (value ?? {}) as Json
  // A uid sent along is ignored, because parseChoice does not return one.
  if (kind === 'add') return { kind, item: { uid: '', ...parseChoice((item ?? {}) as Json) } }
  if (kind === 'remove') return { kind, expected: parseRemoteModelFavorite(expected) }
  if (kind !== 'update') throw new Error('Invalid favorite operation')
  const [from, to] = [parseRemoteModelFavorite(expected), parseRemoteModelFavorite(item)]
  // Agent, effort and fast may change under the same uid; provider and model may not.
  if (from.uid !== to.uid || from.providerId !== to.providerId || from.modelId !== to.modelId) {
    throw new Error('Favorite identity cannot change')
  }
  return { kind, expected: from, item: to }
}
