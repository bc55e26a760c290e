export interface Limit {
  readonly atMost?: number
  /** How much more than the baseline it may take. */
  readonly above?: number
  /** How many times the baseline it may take. */
  readonly times?: number
  /** The least share of the baseline, for figures where more is better. */
  readonly ratioAtLeast?: number
  /** The least share of the baseline's speed, for figures where less is better. */
  readonly speedAtLeast?: number
}

/** Prints a figure as one JSON line, from which `npm run bench` makes its table. */
export function printFigure(name: string, value: number, baseline: number | undefined, limit: Limit): void {
  const ratio = baseline ? value / baseline : undefined
  const ok =
    value <= (limit.atMost ?? Number.POSITIVE_INFINITY) &&
    value <= (baseline ?? 0) + (limit.above ?? Number.POSITIVE_INFINITY) &&
    (ratio ?? 0) <= (limit.times ?? Number.POSITIVE_INFINITY) &&
    (ratio ?? 1) >= (limit.ratioAtLeast ?? 0) &&
    1 / (ratio ?? 1) >= (limit.speedAtLeast ?? 0)
  const text = Object.entries(limit)
    .map(([kind, number]) => `${kind} ${number}`)
    .join(', ')
  process.stdout.write(`${JSON.stringify({ name, value, baseline, ratio, limit: text, ok })}\n`)
}

export function median(values: readonly number[]): number {
  return [...values].sort((a, b) => a - b)[Math.floor(values.length / 2)] ?? Number.NaN
}
