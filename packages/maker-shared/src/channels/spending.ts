import type { AgentKind } from '../agentKinds'
import type { Currency } from '../turnUsage'
import { forDevices, push, request } from './define'

/**
 * Where an amount comes from. "subscription": nothing was charged, it is what the work would have cost by the list of
 * prices. "charged": it is what the account pays, less its discount.
 */
export type CostBasis = 'list-price' | 'own-price' | 'subscription' | 'charged'

/** The input is what came from no cache. */
export interface TokenCounts {
  readonly inputTokens: number
  readonly outputTokens: number
  readonly cacheReadTokens: number
  readonly cacheCreateTokens: number
}

/** What was used at one price. Without currency and basis nobody knew one, and the amount says nothing. */
export interface SpendingSum extends TokenCounts {
  readonly amount: number
  readonly currency: Currency | null
  readonly basis: CostBasis | null
}

export interface DailySpending extends SpendingSum {
  /** Of the user's calendar, "YYYY-MM-DD". */
  readonly day: string
  readonly agentKind: AgentKind
  readonly providerId: string | null
  readonly model: string
}

export interface SessionSum extends SpendingSum {
  readonly sessionId: string
}

export interface SessionSpending extends SessionSum {
  /** Null when the session was deleted. */
  readonly title: string | null
}

/** What a provider here has done for another device, or for a guest. */
export interface UseOfOthers {
  readonly providerId: string
  /** The id of the device, or what names the guest. */
  readonly usedFor: string
  readonly tokens: number
  readonly lastAt: number
}

export interface SpendingHistory {
  readonly today: string
  readonly days: readonly DailySpending[]
  /** Those that have used most, each with one entry per price. */
  readonly sessions: readonly SessionSpending[]
}

export interface PriceTarget {
  readonly providerId: string
  readonly agentKind: AgentKind
  readonly model: string
}

/** For a million tokens. Without a price for the cache, its tokens cost as much as others. */
export interface ModelPrice {
  readonly currency: Currency
  readonly input: number
  readonly output: number
  readonly cacheRead?: number
  readonly cacheCreate?: number
}

export interface ModelPriceView {
  readonly reference: ModelPrice | null
  /** What the user pays otherwise: a price of their own, or what their account's discount leaves. */
  readonly own: ModelPrice | null
  /** The reference has changed since the user set a price of their own. */
  readonly hasConflict: boolean
  /** It stands on the account's bill, so nobody else can set it. */
  readonly isCharged?: boolean
}

/** Tokens, costs and limits, of turns up to months. */
export const spendingChannels = {
  spending: {
    /** Of so many days that end today. */
    readHistory: request<(days: number) => SpendingHistory>('spending:read-history'),
    /** Each with one entry per price. */
    readSessions: request<(sessionIds: readonly string[]) => readonly SessionSum[]>(
      'spending:read-sessions',
      forDevices,
    ),
    /** What the account's other devices have used here in so many days that end today. */
    readUseOfOthers: request<(days: number) => readonly UseOfOthers[]>('spending:read-use-of-others'),
    /** Something was counted. Null: for no session. */
    onChanged: push<{ readonly sessionId: string | null }>('spending:changed', { topics: ['session'] }),
    readPrice: request<(target: PriceTarget) => ModelPriceView>('spending:read-price'),
    /** Holds for what is used from now on. Null returns to the reference. */
    setPrice: request<(target: PriceTarget, price: ModelPrice | null) => ModelPriceView>('spending:set-price'),
  },
}
