import { isRecord } from './records'

// Whether a turn failed because a subscription or a provider has no usage left, and when it has again. The times stand in
// fields of the error or in its text, in whatever form each provider likes.

export interface UsageLimitRecoveryHint {
  readonly resetAtMs: number | null
  /** The text names the limit of the account. */
  readonly isAccountUsageLimit?: true
  readonly planType?: string
}

export interface ResetTimeOptions {
  /** For a time of day without a zone of its own. By default that of this computer. */
  readonly timeZone?: string
  /** False: the error was written on a computer that may be in another zone. */
  readonly localTimeZoneTrusted?: boolean
}

type Fields = Readonly<Record<string, unknown>>

/** The account has nothing left to pay with, so waiting doesn't help. The last words are those of Codex. */
export const BILLING_DEPLETION =
  /billing_error|credit balance|out of credits|insufficient.(quota|balance|funds)|quota exceeded\. check your plan/i
const OVERLOADED = /\bat capacity\b|\boverloaded_error\b/i
const EXPLICIT_ACCOUNT_USAGE_LIMIT_PATTERN =
  /\byou['’]ve\s+hit\s+your\s+((session|weekly)\s+)?limit\b|\busage limit reached\b/i
const USAGE_LIMIT = /\b(rate|usage).?limit|too many requests|quota (exceeded|exhausted)/i

/** Null when the error is none of a usage limit. An overloaded model is none, and neither is an empty account. */
export function extractUsageLimitRecoveryHint(
  error: unknown,
  now = Date.now(),
  options: ResetTimeOptions = {},
): UsageLimitRecoveryHint | null {
  if (!isRecord(error)) return null
  const records = collectRecords(error)
  const text = records
    .flatMap((record) => Object.values(record).filter((value) => typeof value === 'string'))
    .join('\n')
  const { sdkError, codexErrorInfo, usageLimit, errorStatus: status = error.status } = error
  if (codexErrorInfo === 'serverOverloaded' || status === 529) return null
  if (BILLING_DEPLETION.test(text) || OVERLOADED.test(text)) return null
  const isAccountUsageLimit = EXPLICIT_ACCOUNT_USAGE_LIMIT_PATTERN.test(text)
  const isNamed = sdkError === 'rate_limit' || codexErrorInfo === 'usageLimitExceeded' || usageLimit === true
  if (!isNamed && !isAccountUsageLimit && status !== 429 && !USAGE_LIMIT.test(text)) return null
  const planType = records.map((record) => record.plan_type ?? record.planType).find((plan) => typeof plan === 'string')
  return {
    resetAtMs: parseStructuredResetAt(records, now) ?? parseTextResetAt(text, now, options),
    ...(isAccountUsageLimit && { isAccountUsageLimit }),
    ...(planType !== undefined && { planType }),
  }
}

function collectRecords(record: Fields, depth = 0): readonly Fields[] {
  if (depth > 4) return []
  const inner = Object.values(record).filter(isRecord)
  return [record, ...inner.flatMap((one) => collectRecords(one, depth + 1))]
}

const ABSOLUTE_RESET_KEYS = new Set(['resetat', 'reset_at', 'resetsat', 'resets_at', 'resetatms'])
const RETRY_AFTER_MS_KEYS = new Set(['retryafterms', 'retry_after_ms', 'retry-after-ms'])
const RETRY_AFTER_SECONDS_KEYS = new Set(['retryafter', 'retry_after', 'retry-after', 'resets_in_seconds'])

/** The first field that holds a time. */
function parseStructuredResetAt(records: readonly Fields[], now: number): number | null {
  for (const [name, value] of records.flatMap((record) => Object.entries(record))) {
    const key = name.toLowerCase()
    const absolute = ABSOLUTE_RESET_KEYS.has(key) ? normalizeAbsoluteTimestamp(value, now) : null
    if (absolute !== null) return absolute
    const unit = RETRY_AFTER_MS_KEYS.has(key) ? 1 : RETRY_AFTER_SECONDS_KEYS.has(key) ? 1000 : 0
    const span = Number(value) * unit
    if (Number.isFinite(span) && span > 0) return now + span
  }
  return null
}

/** Seconds or milliseconds since 1970, or an ISO text; null when it is over. */
function normalizeAbsoluteTimestamp(value: unknown, now: number): number | null {
  if (typeof value !== 'number' && typeof value !== 'string') return null
  const number = Number(value)
  const time = Number.isNaN(number) ? Date.parse(String(value)) : number < 1e11 ? number * 1000 : number
  return time > now ? time : null
}

const ISO_TIME = /\b\d{4}-\d\d-\d\dT\d\d:\d\d(:\d\d(\.\d+)?)?(Z|[+-]\d\d:\d\d)(?!\w)/g
const EPOCH = /(?:resets?(?:_?at)?|retry[\s_-]*after|limit reached)\D{0,12}(\d{10,13})\b/i

function parseTextResetAt(text: string, now: number, options: ResetTimeOptions = {}): number | null {
  const iso = (text.match(ISO_TIME) ?? []).map((one) => Date.parse(one)).find((time) => time > now)
  if (iso) return iso
  const epoch = normalizeAbsoluteTimestamp(EPOCH.exec(text)?.[1], now)
  return epoch ?? parseRelativeResetAt(text, now) ?? parseTimeOfDayResetAt(text, now, options)
}

const RELATIVE = new RegExp(
  [
    /\b(?:resets?|retry(?:\s+after)?|try\s+again)\s+(?:in\s+)?(?:~|about\s+)?\s*/,
    /(?:(\d+)\s*d(?:ays?)?\b\s*)?/,
    /(?:(\d+)\s*h(?:ours?)?\b\s*)?/,
    /(?:(\d+)\s*m(?:in(?:ute)?s?)?\b\s*)?/,
    /(?:(\d+)\s*s(?:ec(?:ond)?s?)?\b)?/,
  ]
    .map(({ source }) => source)
    .join(''),
  'i',
)

function parseRelativeResetAt(text: string, now: number): number | null {
  const [, days = 0, hours = 0, minutes = 0, seconds = 0] = (RELATIVE.exec(text) ?? []).map((part) => Number(part ?? 0))
  const span = (((days * 24 + hours) * 60 + minutes) * 60 + seconds) * 1000
  return span > 0 ? now + span : null
}

const MONTHS = ['jan', 'feb', 'mar', 'apr', 'may', 'jun', 'jul', 'aug', 'sep', 'oct', 'nov', 'dec']
/** "resets 3pm (Europe/Berlin)", "resets Oct 9 at 5:30pm". */
const TIME_OF_DAY = new RegExp(
  [
    /\bresets?\s+(?:on\s+|at\s+)?/,
    `(?:(${MONTHS.join('|')})[a-z]*\\s+(\\d{1,2})(?:,|\\s+at)?\\s+)?`,
    /(\d{1,2})(?::(\d\d))?\s*([ap]m)?\b(?:\s*\(([\w/+-]+)\))?/,
  ]
    .map((part) => (typeof part === 'string' ? part : part.source))
    .join(''),
  'i',
)

/** The next moment at which the clock shows this time. */
function parseTimeOfDayResetAt(text: string, now: number, options: ResetTimeOptions): number | null {
  const { timeZone = Intl.DateTimeFormat().resolvedOptions().timeZone, localTimeZoneTrusted = true } = options
  const [, month, day, hourText, minutes, half, namedZone] = TIME_OF_DAY.exec(text) ?? []
  const zone = namedZone ?? (localTimeZoneTrusted ? timeZone : undefined)
  if (!hourText || !zone || (!half && !minutes)) return null
  const hour = half ? (Number(hourText) % 12) + (half.toLowerCase() === 'pm' ? 12 : 0) : Number(hourText)
  const time = { hour, minute: Number(minutes ?? 0) }
  const today = partsInTimeZone(now, zone)
  const tomorrow = partsInTimeZone(now + 86_400_000, zone)
  if (!today || !tomorrow) return null
  const date = month && { month: MONTHS.indexOf(month.toLowerCase()) + 1, day: Number(day) }
  const dates = date ? [today.year, today.year + 1].map((year) => ({ year, ...date })) : [today, tomorrow]
  return dates.map((one) => zonedDateTimeToMs({ ...one, ...time }, zone)).find((ms) => ms !== null && ms > now) ?? null
}

export interface ZonedMinute {
  readonly year: number
  readonly month: number
  readonly day: number
  readonly hour: number
  readonly minute: number
}

/** What the clocks of a zone show; null for an unknown zone. */
function partsInTimeZone(ms: number, timeZone: string): (ZonedMinute & { readonly second: number }) | null {
  try {
    const format = new Intl.DateTimeFormat('en-US', {
      timeZone,
      hourCycle: 'h23',
      year: 'numeric',
      month: 'numeric',
      day: 'numeric',
      hour: 'numeric',
      minute: 'numeric',
      second: 'numeric',
    })
    const parts = new Map(format.formatToParts(ms).map(({ type, value }) => [type, Number(value)]))
    const of = (type: Intl.DateTimeFormatPartTypes) => parts.get(type) ?? 0
    const date = { year: of('year'), month: of('month'), day: of('day') }
    return { ...date, hour: of('hour') % 24, minute: of('minute'), second: of('second') }
  } catch {
    return null
  }
}

/** When the clocks of a zone show this time; null when they skip it. */
export function zonedDateTimeToMs(wanted: ZonedMinute, timeZone: string): number | null {
  const asUtc = ({ year, month, day, hour, minute }: ZonedMinute) => Date.UTC(year, month - 1, day, hour, minute)
  let guess = asUtc(wanted)
  for (let round = 0; round < 3; round++) {
    const shown = partsInTimeZone(guess, timeZone)
    if (!shown) return null
    guess += asUtc(wanted) - asUtc(shown)
  }
  const shown = partsInTimeZone(guess, timeZone)
  return shown && asUtc(shown) === asUtc(wanted) ? guess : null
}
