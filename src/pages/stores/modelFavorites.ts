import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import { toStoredAgentKind } from '@marnu/maker-shared/agentKinds'
import {
  MODEL_FAVORITE_TEXT_MAX_LENGTH,
  type ModelFavorite,
  parseRemoteModelFavorite,
} from '@marnu/model-providers/modelFavorites'
import { ownerPreference } from './ownerPreference'

export interface FavoritesState {
  /** The number of the next uid. */
  readonly uidSeq: number
  readonly items: readonly ModelFavorite[]
}

export type FavoriteConfig = Omit<ModelFavorite, 'uid'>

const MAX_FAVORITES = 4096
const uidOf = (number: number) => `fav-${number}`
const numberOf = (uid: string) => Number(/^fav-(\d{1,15})$/.exec(uid)?.[1] ?? 0)

/** Entries without a uid of their own get a new one; what is no favourite is left out. */
export function normalizeFavoritesState(stored: unknown): FavoritesState {
  const { uidSeq, items } = (stored ?? {}) as Readonly<Record<string, unknown>>
  const seen = new Set<string>()
  const found = (Array.isArray(items) ? items : []).flatMap((item: unknown) => {
    const { uid, ...config } = (item ?? {}) as { readonly uid?: unknown }
    const isOwn =
      typeof uid === 'string' && uid !== '' && uid.length <= MODEL_FAVORITE_TEXT_MAX_LENGTH && !seen.has(uid)
    if (isOwn) seen.add(uid)
    try {
      return [{ isOwn, item: parseRemoteModelFavorite({ ...config, uid: isOwn ? uid : 'new' }) }]
    } catch {
      return []
    }
  })
  const stated = Number.isSafeInteger(uidSeq) && Number(uidSeq) > 0 ? Number(uidSeq) : 1
  let next = Math.max(stated, ...[...seen].map((uid) => numberOf(uid) + 1))
  return {
    items: found.map(({ isOwn, item }) => (isOwn ? item : { ...item, uid: uidOf(next++) })),
    uidSeq: next,
  }
}

/** Adds the combination, or takes it away when it is there. */
export function toggleFavorite(state: FavoritesState, config: FavoriteConfig): FavoritesState {
  const { uidSeq, items } = state
  const known = items.find((item) => isSameFavorite(item, config))
  if (known) return { uidSeq, items: items.filter((item) => item !== known) }
  if (items.length >= MAX_FAVORITES) return state
  return { uidSeq: uidSeq + 1, items: [...items, { ...config, uid: uidOf(uidSeq) }] }
}

/** Gives a favourite other settings; one that had them already is not needed twice. */
export function changeFavorite({ uidSeq, items }: FavoritesState, uid: string, config: FavoriteConfig): FavoritesState {
  const others = items.filter((item) => item.uid === uid || !isSameFavorite(item, config))
  return { uidSeq, items: others.map((item) => (item.uid === uid ? { ...config, uid } : item)) }
}

export const isSameFavorite = (a: FavoriteConfig, b: FavoriteConfig): boolean =>
  a.providerId === b.providerId &&
  a.modelId === b.modelId &&
  a.agent === b.agent &&
  a.effort === b.effort &&
  a.fast === b.fast

export interface FavoriteChoice {
  readonly agent: AgentKind
  readonly providerId: string
  readonly modelId: string
  readonly effort: string | null
  readonly fastMode: boolean
}

/** A choice in the form in which favourites are kept. */
export function favoriteOf({ agent, providerId, modelId, effort, fastMode }: FavoriteChoice): FavoriteConfig {
  return {
    providerId,
    modelId,
    agent: toStoredAgentKind(agent),
    ...(effort ? { effort: effort as NonNullable<ModelFavorite['effort']> } : {}),
    ...(fastMode ? { fast: true } : {}),
  }
}

/** The combinations of model, agent, effort and fast mode that the user has starred. */
export const modelFavorites = ownerPreference('modelFavorites', normalizeFavoritesState)
