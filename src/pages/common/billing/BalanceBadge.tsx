/*
 * Turns the credit of an account into the state of a badge, and that state into text. `badgeOf`
 * gathers the facts and leaves the decision to `balanceBadgeState`; the other functions only read
 * its result, by its kind.
 */
import { type AccountCredit, isOfCloud, isPersonal } from '../../stores/accountCredit'
import { type Translate, useText } from '../../texts'
import { formatAmount } from '../money'
import { formatCredit } from './amounts'
import { type BalanceBadgeState, balanceBadgeState } from './rules'

export function badgeOf({ account, status, balance, quota, isLoading }: AccountCredit): BalanceBadgeState {
  // Without a cloud account both kinds of access are false, and the badge ends up hidden. With
  // one, exactly one of them is true.
  const hasAccount = isOfCloud(account)
  return balanceBadgeState({
    billingAccessible: hasAccount && isPersonal(account),
    quotaAccessible: hasAccount && !isPersonal(account),
    syncState: status,
    available: balance?.available ?? null,
    quota,
    loading: isLoading,
  })
}

/** Nothing is left to work with. */
export function isSpent(badge: BalanceBadgeState): boolean {
  // Looks at the text, not at a number: "0.000000000" and "-1.5" are spent, but "0.000000001" is
  // not, though the badge shows it as 0.00.
  if (badge.kind === 'balance') return !/[1-9]/.test(badge.available) || badge.available.startsWith('-')
  // One window that is used up is enough, whatever the others have left.
  return badge.kind === 'quota' && badge.quota.usage.windows.some(({ usedPercent }) => usedPercent >= 100)
}

/** What is left, in few words; empty where there is nothing to say. */
export function badgeText(t: Translate, badge: BalanceBadgeState): string {
  switch (badge.kind) {
    case 'balance':
      return t('billing.credit.badge', { amount: formatCredit(badge.available) })
    case 'quota': {
      const { budget } = badge.quota
      if (!budget) return ''
      const { spent, limit, currency } = budget
      const amounts = {
        spent: formatAmount({ amount: spent, currency }),
        limit: formatAmount({ amount: limit, currency }),
      }
      return t('accountUsage.budget', amounts)
    }
    case 'fault':
      return t('billing.credit.fault')
    case 'unavailable':
      return t('billing.credit.unavailable')
    default:
      return ''
  }
}

export function BalanceBadge({ badge }: { readonly badge: BalanceBadgeState }) {
  const t = useText()
  // The dash also stands for a quota without a budget, and for the loading and hidden states.
  return badgeText(t, badge) || '–'
}
