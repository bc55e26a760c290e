/*
 * Puts the subscriptions above the spending history of a chosen range. `History` picks the range
 * and deals with waiting, failure and emptiness; `Dashboard` gets a history that has entries and
 * derives everything from it: tiles, chart and tables. Entries are finer than days, so they are
 * grouped anew for each view, by day, by model and by agent. The dashboard also opens the price
 * dialog for models whose price the user may set.
 */
import type { ModelPriceView, PriceTarget } from '@marnu/maker-shared/channels'
import { readDeviceMember } from '@marnu/maker-shared/deviceMembers'
import { groupBy } from '@marnu/maker-shared/groupBy'
import { GATEWAY_PROVIDER_ID } from '@marnu/maker-shared/modelCatalog'
import { ChartColumn, Tag } from 'lucide-react'
import { useMemo, useState } from 'react'
import { Link } from 'react-router'
import { AGENT_NAMES } from '../../common/agentNames'
import { modelNameIn } from '../../common/modelName'
import { formatEstimates, formatTokens, totalOf } from '../../common/money'
import { sessionPath } from '../../common/places'
import { tellFailure } from '../../common/tellFailure'
import { hostBridge, linkedDevices } from '../../host'
import { useProviderCatalog } from '../../stores/providerCatalog'
import { currentLocale, describeFailure, useText } from '../../texts'
import { Button } from '../../ui/Button'
import { EmptyState } from '../../ui/EmptyState'
import { IconButton } from '../../ui/IconButton'
import { SegmentedControl } from '../../ui/SegmentedControl'
import { DayChart } from './DayChart'
import { DayTable } from './DayTable'
import { PriceDialog } from './PriceDialog'
import { Subscriptions } from './Subscriptions'
import { cacheHitRate, rowsBy, type UsageRow } from './summary'
import { UsageTable } from './UsageTable'
import styles from './usage.module.css'
import { currentStreak, daysUntil, timesUsual, USUAL_DAYS } from './usageDays'
import { type ShownHistory, useSpendingHistory } from './useSpendingHistory'

/**
 * The days of each range, today included.
 */
const RANGES = { week: 7, month: 30, year: 365 } as const
type Range = keyof typeof RANGES

/** What is left of subscriptions, what the agents have used, and what that has cost. */
export function UsageSettings() {
  return (
    <>
      <Subscriptions />
      <History />
    </>
  )
}

/**
 * Holds the range and chooses between failure, dashboard and empty state. A failure doesn't hide a
 * history that is there: the message then stands above it.
 */
function History() {
  const t = useText()
  const [range, setRange] = useState<Range>('month')
  const { shown, failure, tryAgain } = useSpendingHistory(RANGES[range])
  // Neither an answer nor a failure yet, so nothing shows rather than a false "nothing used".
  if (!shown && failure === undefined) return null
  return (
    <>
      <div className={styles.head}>
        <p>{t('spending.intro')}</p>
        <SegmentedControl
          aria-label={t('spending.range.label')}
          value={range}
          onValueChange={setRange}
          options={(['week', 'month', 'year'] as const).map((value) => ({
            value,
            label: t(`spending.range.${value}`),
          }))}
        />
      </div>
      {failure !== undefined && (
        <EmptyState
          compact
          title={t('spending.notRead')}
          text={describeFailure(failure)}
          actions={<Button onClick={tryAgain}>{t('sessionList.tryAgain')}</Button>}
        />
      )}
      {!shown ? null : shown.history.days.length ? (
        <Dashboard {...shown} />
      ) : (
        <EmptyState icon={<ChartColumn size={28} />} title={t('spending.nothing')} text={t('spending.nothingHint')} />
      )}
    </>
  )
}

/**
 * `dayCount` comes with the shown history and not from the selected range, so the chart spans the
 * same days as the figures it gets.
 */
function Dashboard({ history: { today, days, sessions }, dayCount }: ShownHistory) {
  const t = useText()
  const catalog = useProviderCatalog()
  // Holds the price that was read as well, because the dialog takes its starting values from it
  // when it mounts.
  const [priced, setPriced] = useState<{ target: PriceTarget; name: string; view: ModelPriceView }>()
  // One total for each day that has entries; days without use are missing. `DayTable` reverses the
  // order of this map, so the entries have to come with the earliest day first.
  const byDay = useMemo(
    () => new Map([...groupBy(days, ({ day }) => day)].map(([day, entries]) => [day, totalOf(entries)])),
    [days],
  )
  const total = totalOf(days)
  // Undefined when nothing was used today; the tile then shows a dash and no hint.
  const now = byDay.get(today)
  // The comparison needs today and the seven days before it, eight in all. The week holds only
  // seven, so its missing day would count as 0 and lower the average; the longer ranges have
  // enough.
  const factor = dayCount > USUAL_DAYS ? timesUsual(byDay, today) : undefined
  const unusual = factor && t('accountUsage.muchMore', { factor })
  // Null when nothing was read. Both null and 0 leave the hint empty.
  const hitRate = cacheHitRate(days)
  const percent = new Intl.NumberFormat(currentLocale(), { style: 'percent', maximumFractionDigits: 0 })

  // Undefined for null, for an unknown id and while the catalog is still missing; those who call
  // it cope with that.
  const providerName = (wanted: string | null) => catalog.snapshot?.providers.find(({ id }) => id === wanted)?.name
  // The first entry can speak for its row, since all entries of a row share agent, provider and
  // model. A provider id that belongs to a linked device is split into that device and the
  // provider there.
  const describe = ({ first }: UsageRow) => {
    const name = modelNameIn(catalog, first)
    const there = readDeviceMember(first.providerId ?? '')
    if (!there) return { name, provider: providerName(first.providerId) }
    // What has no name here falls back to its id, shortened to eight characters for the computer.
    const place = {
      name: providerName(there.providerId) ?? there.providerId,
      computer: linkedDevices.find(there.deviceId)?.name ?? there.deviceId.slice(0, 8),
    }
    return { name, provider: t('settings.providers.group.onComputer', place) }
  }
  // Reads the price before the dialog opens. If that fails, `setPriced` isn't reached and the
  // dialog stays closed.
  const openPrice = async (target: PriceTarget, name: string) => {
    await tellFailure(async () => {
      setPriced({ target, name, view: await hostBridge.spending.readPrice(target) })
    })
  }
  // The same model used through two agents or two providers makes two rows, as each of them can
  // have its own price.
  const models = rowsBy(days, ({ agentKind, providerId, model }) => [agentKind, providerId, model].join(' '))
  return (
    <>
      <dl className={styles.tiles}>
        <Tile
          label={t('spending.tile.today')}
          value={now ? formatTokens(now.tokens) : '–'}
          hint={now && [formatEstimates(now.charged), unusual].filter(Boolean).join(', ')}
        />
        <Tile
          label={t('spending.tile.tokens')}
          value={formatTokens(total.tokens)}
          hint={hitRate ? t('spending.fromCache', { percent: percent.format(hitRate) }) : ''}
        />
        <Tile
          label={t('spending.tile.cost')}
          value={formatEstimates(total.charged) || '–'}
          hint={total.unpricedTokens ? t('spending.withoutUnpriced') : t('spending.byList')}
        />
        {total.covered.length > 0 ? (
          <Tile
            label={t('spending.tile.subscriptions')}
            value={formatEstimates(total.covered)}
            hint={t('spending.coveredHint')}
          />
        ) : (
          <Tile
            label={t('spending.tile.streak')}
            value={t('spending.days', { count: currentStreak(new Set(byDay.keys()), today) })}
            hint={t('spending.activeDays', { count: byDay.size })}
          />
        )}
      </dl>
      <DayChart days={daysUntil(today, dayCount)} totals={byDay} />
      <DayTable totals={byDay} />
      <UsageTable
        title={t('spending.models')}
        nameTitle={t('spending.column.model')}
        rows={models.map((row) => {
          const { name, provider } = describe(row)
          const { agentKind, providerId, model } = row.first
          // What stands on a bill is set by nobody else, and another computer reckons for itself.
          const isOwn = providerId && providerId !== GATEWAY_PROVIDER_ID && !readDeviceMember(providerId)
          // Rows without a button get a falsy value here. If that holds for all of them,
          // `UsageTable` leaves out the whole column.
          const action = isOwn && (
            <IconButton
              label={t('spending.price.set', { model: name })}
              icon={<Tag size={15} />}
              onClick={() => void openPrice({ providerId, agentKind, model }, name)}
            />
          )
          // A provider without a known name is left out together with its separator.
          const hint = [AGENT_NAMES[agentKind], provider].filter(Boolean).join(' · ')
          return { key: row.key, name, hint, total: row, share: row.share, action }
        })}
      />
      <UsageTable
        title={t('spending.agents')}
        nameTitle={t('spending.column.agent')}
        rows={rowsBy(days, ({ agentKind }) => agentKind).map((row) => ({
          key: row.key,
          name: AGENT_NAMES[row.first.agentKind],
          total: row,
          share: row.share,
        }))}
      />
      {sessions.length > 0 && (
        <UsageTable
          title={t('spending.sessions')}
          nameTitle={t('spending.column.session')}
          rows={[...groupBy(sessions, ({ sessionId }) => sessionId)].map(([sessionId, sums]) => ({
            key: sessionId,
            name: <SessionName sessionId={sessionId} title={sums[0]?.title ?? null} />,
            total: totalOf(sums),
          }))}
        />
      )}
      {priced && <PriceDialog {...priced} onClosed={() => setPriced(undefined)} />}
    </>
  )
}

/**
 * Null and empty differ: null stands for a deleted session, which gets no link, while an empty
 * title still links to the session under a substitute name.
 */
function SessionName({ sessionId, title }: { readonly sessionId: string; readonly title: string | null }) {
  const t = useText()
  if (title === null) return t('spending.deletedSession')
  return <Link to={sessionPath(sessionId)}>{title || t('sessionList.untitled')}</Link>
}

/**
 * Renders a term with its value, so it belongs inside a `dl`.
 */
function Tile({
  label,
  value,
  hint,
}: {
  readonly label: string
  readonly value: string
  readonly hint?: string | undefined
}) {
  return (
    <div>
      <dt>{label}</dt>
      <dd>
        <strong>{value}</strong>
        <span className={styles.tileHint}>{hint}</span>
      </dd>
    </div>
  )
}
