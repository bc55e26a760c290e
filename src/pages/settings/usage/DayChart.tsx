/*
 * Draws the tokens of each day in proportion to the busiest day of the span. Up to 31 days become
 * bars whose height is the share; longer spans become calendar cells with a level of colour. The
 * drawing is a single image to assistive technology, named after the busiest day, while the
 * figures of each day stand in its tooltip.
 */
import { formatEstimates, formatTokens, type SpendingTotal } from '../../common/money'
import { currentLocale, useText } from '../../texts'
import { classNames } from '../../ui/classNames'
import styles from './usage.module.css'

/** With more than these the days stand in weeks. */
const MAX_BARS = 31
/**
 * The levels above zero; a day without tokens gets level 0.
 */
const LEVELS = 4

interface DayChartProps {
  /**
   * Without gaps and the earliest first. `totals` may lack days, which then count as zero.
   */
  readonly days: readonly string[]
  readonly totals: ReadonlyMap<string, SpendingTotal>
}

/** How much was used on each day: as bars, or as a calendar with a column for each week. */
export function DayChart({ days, totals }: DayChartProps) {
  const t = useText()
  // At least 1, so that a span without any use doesn't divide by zero.
  const most = Math.max(1, ...days.map((day) => totals.get(day)?.tokens ?? 0))
  // Without any use `most` is 1 and no day reaches it, so this stays undefined and the label says
  // that nothing was used. Of several equal days the earliest wins.
  const busiest = days.find((day) => totals.get(day)?.tokens === most)
  const isCalendar = days.length > MAX_BARS
  const describe = (day: string) => {
    const { tokens = 0, charged = [], covered = [] } = totals.get(day) ?? {}
    const cost = formatEstimates([...charged, ...covered])
    return [dayName(day), t('spending.tokens', { tokens: formatTokens(tokens) }), cost].filter(Boolean).join(' · ')
  }
  return (
    <figure className={styles.chart}>
      <div
        role="img"
        aria-label={busiest ? t('spending.busiest', { day: describe(busiest) }) : t('spending.nothing')}
        className={isCalendar ? styles.calendar : styles.bars}
      >
        {isCalendar && <span style={{ gridRow: `span ${weekday(days[0] ?? '')}` }} hidden={!weekday(days[0] ?? '')} />}
        {days.map((day) => {
          // Between 0 and 1. The square root lifts small days in the calendar: a part of 0.05
          // gives 0.89 of 4 levels, rounded up to 1, and 0.3 gives 2.19, so 3. Bars are linear but
          // at least 3% high when there was anything.
          const part = (totals.get(day)?.tokens ?? 0) / most
          // A day with little is still a day with something.
          return isCalendar ? (
            <span key={day} title={describe(day)} data-level={Math.ceil(Math.sqrt(part) * LEVELS)} />
          ) : (
            <span key={day} title={describe(day)} className={classNames(part > 0 && styles.filled)}>
              <i style={{ height: `${Math.max(part && 3, part * 100)}%` }} />
            </span>
          )
        })}
      </div>
      <figcaption aria-hidden>
        <span>{dayName(days[0])}</span>
        <span>{t('spending.todayShort')}</span>
      </figcaption>
    </figure>
  )
}

/**
 * Counts from Monday as 0 to Sunday as 6, where `getUTCDay` starts with Sunday. A span that begins
 * on a Tuesday gives (2 + 6) % 7 = 1, so one row is left free before its first cell.
 */
const weekday = (day: string) => (new Date(`${day}T00:00:00Z`).getUTCDay() + 6) % 7

/**
 * Parsed and formatted in UTC alike; in local time, places west of Greenwich would show the day
 * before.
 */
export const dayName = (day = '') =>
  new Intl.DateTimeFormat(currentLocale(), { month: 'short', day: 'numeric', timeZone: 'UTC' }).format(
    new Date(`${day}T00:00:00Z`),
  )
