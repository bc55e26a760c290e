/*
 * Shows the tokens and cost of a session twice: short for a row, where the chosen fields decide
 * what appears, and in full for the details. Both read the same spending and draw nothing while no
 * tokens are counted.
 */
import { formatCost, formatEstimates, formatTokens } from '../../common/money'
import { useSessionSpending } from '../../stores/sessionSpending'
import { useText } from '../../texts'
import details from './SessionDetails.module.css'
import styles from './SessionList.module.css'
import type { RowField } from './sidebarView'

export const showsUse = (fields: readonly RowField[]) => fields.includes('tokens') || fields.includes('cost')

/** What a session has used until now, in as few letters as a row has room for. */
export function SessionUse({
  sessionId,
  fields,
}: {
  readonly sessionId: string
  readonly fields: readonly RowField[]
}) {
  const total = useSessionSpending(sessionId)
  if (!total.tokens) return null
  const tokens = fields.includes('tokens') && formatTokens(total.tokens)
  const cost = fields.includes('cost') && formatCost(total)
  // A field that is not chosen is false and drops out, so no stray space remains when only one is
  // shown.
  return <span className={styles.use}>{[tokens, cost].filter(Boolean).join(' ')}</span>
}

/** The same in words. */
export function SessionUseDetails({ sessionId }: { readonly sessionId: string }) {
  const t = useText()
  // `unpricedTokens` is a part of `tokens`: 200 of 1000 reads as partly unpriced, all 1000 as
  // having no price.
  const { tokens, charged, covered, unpricedTokens } = useSessionSpending(sessionId)
  if (!tokens) return null
  const facts = [
    t('spending.tokens', { tokens: formatTokens(tokens) }),
    formatEstimates(charged),
    covered.length > 0 && t('spending.coveredCell', { amount: formatEstimates(covered) }),
    unpricedTokens > 0 && t(unpricedTokens < tokens ? 'spending.partlyUnpriced' : 'spending.noPrice'),
  ]
  return <p className={details.place}>{facts.filter(Boolean).join(' · ')}</p>
}
