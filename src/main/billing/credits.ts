/*
 * Turns the billing service's unknown answers about credit into typed balances, pools and grants,
 * or throws invalidResponse. Amounts are read by ledgerDecimal, which gives each one twice: sums
 * and signs are checked on the bigint, while the page gets the text as it was written. Credit
 * usage is put together from a pool check for each kind of credit and a grant check for each
 * promotional grant, so a single bad number ends the whole answer.
 */
import {
  type CreditPool,
  type CreditUsage,
  type ModelAccessBalance,
  PROMOTIONAL_GRANT_STATES,
  type PromotionalGrant,
} from '@marnu/maker-shared/channels/billing'
import {
  boundedString,
  invalidResponse,
  type LedgerDecimal,
  ledgerDecimal,
  MAX_NAME_LENGTH,
  observedAt,
  oneOf,
  optional,
  required,
  requireRecord,
} from './values'

const MAX_GRANTS = 200

/** What the account can spend. The parts have to add up to the last digit. */
export function projectModelAccessBalance(body: unknown): ModelAccessBalance {
  const answer = requireRecord(body)
  const read = (name: string) => required(ledgerDecimal(answer[name]))
  const [plan, purchased, promotional] = [read('planCredits'), read('purchasedCredits'), read('promotionalCredits')]
  const available = read('available')
  const sum = plan.scaled + purchased.scaled + promotional.scaled
  // Purchased may be below zero, and then available may be too: 2, -5 and 1 have to give
  // -2.000000000. The scale has to be the number 9, because scaled counts billionths.
  if (answer.scale !== 9 || plan.scaled < 0n || promotional.scaled < 0n || sum !== available.scaled) {
    throw invalidResponse()
  }
  return {
    planCredits: plan.source,
    purchasedCredits: purchased.source,
    promotionalCredits: promotional.source,
    available: available.source,
    scale: 9,
    observedAt: required(observedAt(answer.observedAt)),
  }
}

export function projectCreditPool(body: unknown, allowNegative = false): CreditPool {
  const pool = requireRecord(body)
  const remaining = required(ledgerDecimal(pool.remaining))
  const used = optional(pool.used, ledgerDecimal)
  const total = optional(pool.total, ledgerDecimal)
  if (remaining.scaled < 0n && !allowNegative) throw invalidResponse()
  // Used and total come together or not at all: one alone couldn't be checked against remaining.
  if ((used === null) !== (total === null)) throw invalidResponse()
  if (used && total) {
    // An overdrawn pool still has to add up: used 12 and remaining -2 make a total of 10.
    const addsUp = used.scaled + remaining.scaled === total.scaled
    if (used.scaled < 0n || total.scaled < 0n || !addsUp) throw invalidResponse()
  }
  return { remaining: remaining.source, used: used?.source ?? null, total: total?.source ?? null }
}

type Amounts = Readonly<Record<'original' | 'used' | 'remaining', bigint>>

/**
 * What has to hold in each state. Of 10 granted and 4 used, active needs 6 remaining, while
 * expired and voided need 0; depleted needs all 10 used.
 */
const INVARIANTS: Readonly<Record<PromotionalGrant['state'], (amounts: Amounts) => boolean>> = {
  active: ({ original, used, remaining }) => remaining > 0n && used + remaining === original,
  depleted: ({ original, used, remaining }) => remaining === 0n && used === original,
  expired: ({ original, used, remaining }) => remaining === 0n && used <= original,
  voided: ({ original, used, remaining }) => remaining === 0n && used <= original,
}

export function projectPromotionalGrant(body: unknown): PromotionalGrant {
  const grant = requireRecord(body)
  const read = (name: string): LedgerDecimal => required(ledgerDecimal(grant[name]))
  const [original, used, remaining] = [read('originalAmount'), read('usedAmount'), read('remainingAmount')]
  const state = required(oneOf(PROMOTIONAL_GRANT_STATES)(grant.state))
  const amounts = { original: original.scaled, used: used.scaled, remaining: remaining.scaled }
  // The signs are checked apart from the state, for used -1 and remaining 11 would add up to 10
  // and pass as active.
  const isSound = amounts.original > 0n && amounts.used >= 0n && amounts.remaining >= 0n
  if (!isSound || !INVARIANTS[state](amounts)) throw invalidResponse()
  return {
    grantId: required(boundedString(grant.grantId)),
    displayName: optional(grant.displayName, (name) => boundedString(name, MAX_NAME_LENGTH)),
    originalAmount: original.source,
    usedAmount: used.source,
    remainingAmount: remaining.source,
    expiresAt: required(observedAt(grant.expiresAt)),
    state,
  }
}

/** Only what was bought can be overdrawn. */
export function projectCreditUsage(body: unknown): CreditUsage {
  // Missing grants count as none, but null is not an array and is refused.
  const { plan, purchased, promotional, grants = [] } = requireRecord(body)
  if (!Array.isArray(grants) || grants.length > MAX_GRANTS) throw invalidResponse()
  return {
    plan: projectCreditPool(plan),
    purchased: projectCreditPool(purchased, true),
    promotional: { ...projectCreditPool(promotional), grants: grants.map(projectPromotionalGrant) },
  }
}
