/*
 * Shows a turn's duration and cost on a trigger, and its tokens, models and sums in a popover,
 * followed by the totals of the session. The numbers become label and value pairs first, and Rows
 * drops the incomplete ones, so the callers can list a row without checking whether it applies.
 * Money is split by turnCosts into charged and covered, and the trigger names only the charged
 * part.
 */
import type { TurnUsageDetails } from '@marnu/maker-shared/turnUsage'
import { Popover } from 'radix-ui'
import { useContext } from 'react'
import { formatCost, formatEstimates, formatTokens } from '../../common/money'
import { useSessionSpending } from '../../stores/sessionSpending'
import { currentLocale, type Translate, useText } from '../../texts'
import { RecordContext } from '../taskFocus/recordContext'
import { formatDurationMs, formatElapsed } from '../timeline/model/durations'
import styles from './TurnUsage.module.css'
import { turnCosts } from './turnCosts'

interface TurnUsageProps {
  readonly usage: TurnUsageDetails
}

/** How long a turn took and what it cost; all the rest of it on a click. */
export function TurnUsage({ usage }: TurnUsageProps) {
  const t = useText()
  // The duration of the turn comes first; durationMs stands in only where that is missing.
  const duration = formatElapsed(usage.turnDurationMs ?? usage.durationMs, t)
  const cost = formatEstimates(turnCosts(usage).charged)
  // Empty parts are dropped before joining, so a duration alone has no dot after it. With no part
  // left the title is shown, since the trigger needs something to click on.
  return (
    <Popover.Root>
      <Popover.Trigger className={styles.trigger}>
        {[duration, cost, usage.otherModel && t('usageDetails.otherModel', { model: usage.otherModel })]
          .filter(Boolean)
          .join(' · ') || t('usageDetails.title')}
      </Popover.Trigger>
      <Popover.Portal>
        <Popover.Content
          side="top"
          align="start"
          sideOffset={6}
          collisionPadding={8}
          className={styles.details}
          aria-label={t('usageDetails.title')}
        >
          <Rows rows={rowsOfTurn(usage, t)} />
          <SessionRows />
        </Popover.Content>
      </Popover.Portal>
    </Popover.Root>
  )
}

type Row = readonly [label: string, value: string | undefined]

/**
 * Leaves out a row when its label or its value is empty.
 */
function Rows({ rows }: { readonly rows: readonly Row[] }) {
  return (
    <dl>
      {rows.map(
        ([label, value]) =>
          label &&
          value && (
            <div key={`${label} ${value}`}>
              <dt>{label}</dt>
              <dd>{value}</dd>
            </div>
          ),
      )}
    </dl>
  )
}

function rowsOfTurn(usage: TurnUsageDetails, t: Translate): readonly Row[] {
  const number = new Intl.NumberFormat(currentLocale())
  // Takes a fraction: 0.874 is shown as 87 percent.
  const percent = new Intl.NumberFormat(currentLocale(), { style: 'percent', maximumFractionDigits: 0 })
  const { cacheHitRate, perModelCost = [], unpricedModels = [], models = [], model } = usage
  const { charged, covered } = turnCosts(usage)
  // Counts different names, priced or not: one model with two prices is not mixed, a priced one
  // beside an unpriced one is.
  const isMixed = new Set([...perModelCost.map((one) => one.model), ...unpricedModels]).size > 1
  // A mixed turn has a row for each model instead of the single model row. Input and output are
  // shown even at 0, while cache rows vanish then. The cost row says that there is no price only
  // when nothing was charged and some model is unpriced.
  return [
    [t('usageDetails.duration'), formatDurationMs(usage.turnDurationMs ?? usage.durationMs, t)],
    [t('usageDetails.model'), isMixed || !usage.totalTokens ? undefined : (models[0] ?? model)],
    [t('usageDetails.input'), number.format(usage.inputTokens)],
    [t('usageDetails.output'), number.format(usage.outputTokens)],
    [t('usageDetails.cacheRead'), usage.cacheReadTokens ? number.format(usage.cacheReadTokens) : undefined],
    [t('usageDetails.cacheWrite'), usage.cacheCreateTokens ? number.format(usage.cacheCreateTokens) : undefined],
    [t('usageDetails.cacheHitRate'), cacheHitRate ? percent.format(cacheHitRate) : undefined],
    ...(isMixed ? perModelCost.map((one): Row => [one.model, formatCost(turnCosts({ perModelCost: [one] }))]) : []),
    ...(isMixed ? unpricedModels.map((name): Row => [name, t('spending.noPrice')]) : []),
    [t('usageDetails.cost'), formatEstimates(charged) || (unpricedModels.length ? t('spending.noPrice') : undefined)],
    [t('spending.tile.covered'), formatEstimates(covered)],
  ]
}

/** The whole conversation, with what failed and what subagents did. */
function SessionRows() {
  // Stands inside the popover's content, so the hook runs only while that is open.
  const t = useText()
  const total = useSessionSpending(useContext(RecordContext))
  if (!total.tokens) return null
  const cost = formatEstimates(total.charged)
  // Used in two places. Without a cost it is the value of the cost row, and the last row drops
  // out. Beside a cost it labels the last row, which tells how many tokens the cost lacks. When
  // all tokens are priced it is empty and that row drops out too.
  const unpriced = total.unpricedTokens ? t('spending.noPrice') : ''
  return (
    <section aria-label={t('spending.session')} className={styles.session}>
      <h3>{t('spending.session')}</h3>
      <Rows
        rows={[
          [t('spending.column.tokens'), formatTokens(total.tokens)],
          [t('usageDetails.cost'), cost || unpriced],
          [t('spending.tile.covered'), formatEstimates(total.covered)],
          [unpriced, cost && t('spending.tokens', { tokens: formatTokens(total.unpricedTokens) })],
        ]}
      />
    </section>
  )
}
