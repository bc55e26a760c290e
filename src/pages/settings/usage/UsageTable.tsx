/*
 * Renders named rows with their tokens and costs, as used for days, models, agents and sessions. A
 * share bar, a hint and a column for actions appear only where the rows bring them. `CostText`
 * fills the cost cell and keeps charged, covered and unpriced use apart.
 */
import { type ReactNode, useId } from 'react'
import { formatEstimates, formatTokens, type SpendingTotal } from '../../common/money'
import { useText } from '../../texts'
import unseen from '../../ui/unseen.module.css'
import styles from './usage.module.css'

export interface TableRow {
  /**
   * Must be unique within the table, as React tells the rows apart by it.
   */
  readonly key: string
  readonly name: ReactNode
  readonly hint?: ReactNode
  readonly total: SpendingTotal
  /**
   * A part of 1, so 0.25 draws a bar of 25%. Left out, there is no bar; 0 still draws an empty
   * one. The bar is hidden from assistive technology.
   */
  readonly share?: number
  readonly action?: ReactNode
}

interface UsageTableProps {
  /** Absent where something else names it. */
  readonly title?: string
  readonly nameTitle: string
  readonly rows: readonly TableRow[]
}

export function UsageTable({ title, nameTitle, rows }: UsageTableProps) {
  const t = useText()
  const id = useId()
  // One row with an action gives all rows the extra cell, and the head its column, so that the
  // cells stay aligned.
  const hasActions = rows.some(({ action }) => action)
  return (
    <section aria-labelledby={title && id} className={styles.section}>
      {title && <h2 id={id}>{title}</h2>}
      <table className={styles.table}>
        <thead>
          <tr>
            <th scope="col">{nameTitle}</th>
            <th scope="col">{t('spending.column.tokens')}</th>
            <th scope="col">{t('spending.column.cost')}</th>
            {hasActions && (
              <th scope="col">
                <span className={unseen.unseen}>{t('spending.column.price')}</span>
              </th>
            )}
          </tr>
        </thead>
        <tbody>
          {rows.map(({ key, name, hint, total, share, action }) => (
            <tr key={key}>
              <th scope="row">
                <span className={styles.name}>{name}</span>
                {hint && <span className={styles.hint}>{hint}</span>}
              </th>
              <td>
                {formatTokens(total.tokens)}
                {share !== undefined && (
                  <span className={styles.share} aria-hidden>
                    <i style={{ width: `${share * 100}%` }} />
                  </span>
                )}
              </td>
              <td>
                <CostText total={total} />
              </td>
              {hasActions && <td>{action}</td>}
            </tr>
          ))}
        </tbody>
      </table>
    </section>
  )
}

/** What was charged, what a subscription has covered, and what nobody knows, each by its name. */
function CostText({ total: { tokens, charged, covered, unpricedTokens } }: { readonly total: SpendingTotal }) {
  // The three parts don't exclude each other, and a row may show them all. With 500 of 2000 tokens
  // unpriced the cell says that the cost is partly unknown, with 2000 of 2000 that there is no
  // price.
  const t = useText()
  return (
    <>
      {charged.length > 0 && <span className={styles.line}>{formatEstimates(charged)}</span>}
      {covered.length > 0 && (
        <span className={styles.hint}>{t('spending.coveredCell', { amount: formatEstimates(covered) })}</span>
      )}
      {unpricedTokens > 0 && (
        <span className={styles.hint}>
          {t(unpricedTokens < tokens ? 'spending.partlyUnpriced' : 'spending.noPrice')}
        </span>
      )}
    </>
  )
}
