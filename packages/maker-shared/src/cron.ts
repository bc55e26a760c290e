/** A time of the calendar, read on the clock of one zone. */
export interface WallClock {
  readonly y: number
  /** From 1. */
  readonly mo: number
  readonly d: number
  readonly h: number
  readonly mi: number
  readonly s: number
  /** From 0 for Sunday. */
  readonly dow: number
}

export interface ParsedCron {
  readonly minute: readonly number[]
  readonly hour: readonly number[]
  readonly dayOfMonth: readonly number[]
  readonly month: readonly number[]
  readonly dayOfWeek: readonly number[]
  readonly domRestricted: boolean
  readonly dowRestricted: boolean
  /** The text itself. */
  readonly expr: string
}

const MINUTE_MS = 60_000
const DAY_MS = 24 * 60 * MINUTE_MS

const MONTHS = ['jan', 'feb', 'mar', 'apr', 'may', 'jun', 'jul', 'aug', 'sep', 'oct', 'nov', 'dec']
const DAYS = ['sun', 'mon', 'tue', 'wed', 'thu', 'fri', 'sat']

interface Range {
  readonly from: number
  readonly to: number
  /** Three letters for each value, from the first one on. */
  readonly names?: readonly string[]
}

const RANGES = {
  minute: { from: 0, to: 59 },
  hour: { from: 0, to: 23 },
  dayOfMonth: { from: 1, to: 31 },
  month: { from: 1, to: 12, names: MONTHS },
  // Sunday is 7, too.
  dayOfWeek: { from: 0, to: 7, names: DAYS },
} as const satisfies Record<string, Range>

/** Reads the five fields of a crontab. Throws with a text for the user. */
export function parseCron(expression: string): ParsedCron {
  const expr = expression.trim()
  const fields = expr.split(/\s+/)
  const [minute, hour, dayOfMonth, month, dayOfWeek] = fields
  if (fields.length !== 5 || !minute || !hour || !dayOfMonth || !month || !dayOfWeek) {
    throw new Error(`Invalid cron expression (need 5 fields): ${expression}`)
  }
  return {
    minute: parseField(minute, RANGES.minute),
    hour: parseField(hour, RANGES.hour),
    dayOfMonth: parseField(dayOfMonth, RANGES.dayOfMonth),
    month: parseField(month, RANGES.month),
    dayOfWeek: [...new Set(parseField(dayOfWeek, RANGES.dayOfWeek).map((day) => day % 7))].sort((a, b) => a - b),
    domRestricted: dayOfMonth !== '*',
    dowRestricted: dayOfWeek !== '*',
    expr,
  }
}

function parseField(text: string, range: Range): readonly number[] {
  const fail = () => new Error(`Invalid cron field: ${text}`)
  const readValue = (word: string) => {
    const place = range.names?.indexOf(word.toLowerCase()) ?? -1
    const value = place >= 0 ? place + range.from : /^\d{1,2}$/.test(word) ? Number(word) : Number.NaN
    if (!(value >= range.from && value <= range.to)) throw fail()
    return value
  }
  const allowed = new Set<number>()
  for (const part of text.split(',')) {
    const [span = '', step, ...more] = part.split('/')
    const [first = '', last, ...others] = span.split('-')
    const every = step === undefined ? 1 : Number(/^\d{1,2}$/.test(step) ? step : Number.NaN)
    if (more.length || others.length || !(every > 0)) throw fail()
    const isStar = span === '*'
    const from = isStar ? range.from : readValue(first)
    // "5/10" goes on to the end, as "5-59/10" does.
    const to = isStar || (last === undefined && step !== undefined) ? range.to : readValue(last ?? first)
    if (from > to) throw fail()
    for (let value = from; value <= to; value += every) allowed.add(value)
  }
  return [...allowed].sort((a, b) => a - b)
}

/** When both fields of the day are restricted, either is enough. */
function isDayDue(cron: ParsedCron, { mo, d, dow }: Pick<WallClock, 'mo' | 'd' | 'dow'>): boolean {
  if (!cron.month.includes(mo)) return false
  const [byMonth, byWeek] = [cron.dayOfMonth.includes(d), cron.dayOfWeek.includes(dow)]
  return cron.domRestricted && cron.dowRestricted ? byMonth || byWeek : byMonth && byWeek
}

const formatters = new Map<string, Intl.DateTimeFormat>()

function getFormatter(timeZone: string): Intl.DateTimeFormat {
  const known = formatters.get(timeZone)
  if (known) return known
  const formatter = new Intl.DateTimeFormat('en-US', {
    timeZone,
    hour12: false,
    year: 'numeric',
    month: 'numeric',
    day: 'numeric',
    hour: 'numeric',
    minute: 'numeric',
    second: 'numeric',
    weekday: 'short',
  })
  formatters.set(timeZone, formatter)
  return formatter
}

/** An instant on the clock of an IANA zone. */
export function wallClock(time: number, timeZone: string): WallClock {
  const parts = Object.fromEntries(
    getFormatter(timeZone)
      .formatToParts(time)
      .map(({ type, value }) => [type, value]),
  )
  return {
    y: Number(parts.year),
    mo: Number(parts.month),
    d: Number(parts.day),
    // Midnight is told as 24.
    h: Number(parts.hour) % 24,
    mi: Number(parts.minute),
    s: Number(parts.second),
    dow: Math.max(0, DAYS.indexOf(parts.weekday?.toLowerCase() ?? '')),
  }
}

/** 29 February can be eight years away. */
const MAX_DAYS = 366 * 9

/**
 * The first minute after this instant at which the expression is due; null when it never is. What is set to certain hours
 * is due once on a day, whatever the clock does: of an hour that comes twice the first counts, and a time that is skipped
 * is due when the clock has jumped.
 */
export function nextCronTime(cron: ParsedCron, after: number, timeZone: string): number | null {
  if (!comesEver(cron)) return null
  return cron.hour.length === 24 ? nextOfEveryHour(cron, after, timeZone) : nextOfHours(cron, after, timeZone)
}

function nextOfHours(cron: ParsedCron, after: number, timeZone: string): number | null {
  const { y, mo, d } = wallClock(after, timeZone)
  for (let count = 0; count < MAX_DAYS; count++) {
    const day = Date.UTC(y, mo - 1, d + count)
    if (!isDayDue(cron, dateOf(day))) continue
    for (const hour of cron.hour) {
      for (const minute of cron.minute) {
        const time = instantOf(day + (hour * 60 + minute) * MINUTE_MS, timeZone)
        if (time > after) return time
      }
    }
  }
  return null
}

function nextOfEveryHour(cron: ParsedCron, after: number, timeZone: string): number | null {
  const { y, mo, d } = wallClock(after, timeZone)
  const first = Math.floor(after / MINUTE_MS + 1) * MINUTE_MS
  for (let count = 0; count < MAX_DAYS; count++) {
    const day = Date.UTC(y, mo - 1, d + count)
    // The clock of the zone is asked only on such a day: that takes long, and there are thousands of days.
    if (!isDayDue(cron, dateOf(day))) continue
    const end = instantOf(day + DAY_MS, timeZone)
    for (let time = Math.max(first, instantOf(day, timeZone)); time < end; time += MINUTE_MS) {
      if (cron.minute.includes(wallClock(time, timeZone).mi)) return time
    }
  }
  return null
}

/** Whether there is such a day at all: 30 February never comes. */
function comesEver({ month, dayOfMonth, domRestricted, dowRestricted }: ParsedCron): boolean {
  if (!domRestricted || dowRestricted) return true
  const [earliest = 1] = dayOfMonth
  return month.some((one) => earliest <= (one === 2 ? 29 : [4, 6, 9, 11].includes(one) ? 30 : 31))
}

function dateOf(day: number): Pick<WallClock, 'mo' | 'd' | 'dow'> {
  const date = new Date(day)
  return { mo: date.getUTCMonth() + 1, d: date.getUTCDate(), dow: date.getUTCDay() }
}

/** What the clock of the zone shows, as if it were UTC. */
function shownAt(time: number, timeZone: string): number {
  const { y, mo, d, h, mi, s } = wallClock(time, timeZone)
  return Date.UTC(y, mo - 1, d, h, mi, s)
}

/** The first instant at which the clock of the zone shows this; of a time that it skips, the first one after the jump. */
function instantOf(shown: number, timeZone: string): number {
  // The clock may be changed in between, but never twice within two days.
  const times = [shown - DAY_MS, shown + DAY_MS].map((near) => shown - (shownAt(near, timeZone) - near))
  const [earlier = shown, later = shown] = times.sort((a, b) => a - b)
  const found = [earlier, later].find((time) => shownAt(time, timeZone) === shown)
  if (found !== undefined) return found
  let [before, after] = [earlier, later]
  while (after - before > MINUTE_MS) {
    const middle = Math.floor((before + after) / 2 / MINUTE_MS) * MINUTE_MS
    if (shownAt(middle, timeZone) < shown) before = middle
    else after = middle
  }
  return after
}
