/** Null for a value that is right, else what is wrong with it. `path` names it. */
export type Rule = (value: unknown, path: string) => string | null

type Payload = Readonly<Record<string, unknown>>

/**
 * The extra tests are needed because `typeof` gives 'object' for null and for arrays as well.
 */
export const isObject = (value: unknown): value is Payload =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

const isText = (value: unknown): value is string => typeof value === 'string' && value !== ''

/**
 * Builds a rule from a test and the end of its message; the path is put in front when it fails.
 */
const rule =
  (isRight: (value: unknown) => boolean, ending: string): Rule =>
  (value, path) =>
    isRight(value) ? null : `${path} ${ending}`

export const nonEmpty = rule(isText, 'must be a non-empty string')
export const textOrNull = rule((value) => value === null || typeof value === 'string', 'must be a string or null')
export const maybeTextOrNull = rule(
  (value) => value === undefined || value === null || typeof value === 'string',
  'must be a string or null when present',
)
export const nonEmptyOrNull = rule((value) => value === null || isText(value), 'must be a non-empty string or null')
/**
 * Null is refused here: only a missing value counts as not present.
 */
export const maybeObject = rule((value) => value === undefined || isObject(value), 'must be an object when present')
export const flag = rule((value) => typeof value === 'boolean', 'must be a boolean')
export const maybeFlag = rule(
  (value) => value === undefined || typeof value === 'boolean',
  'must be a boolean when present',
)

export const oneOf = (allowed: readonly string[]): Rule =>
  rule((value) => allowed.some((one) => one === value), `must be one of: ${allowed.join(', ')}`)

/**
 * Skips undefined only. Null still reaches the inner rule, so `maybe(textOrNull)` accepts it and
 * `maybe(flag)` does not.
 */
export const maybe =
  (present: Rule): Rule =>
  (value, path) =>
    value === undefined ? null : present(value, path)

/** Each element is an object that passes the rules. */
export const listOf =
  (fields: Readonly<Record<string, Rule>>): Rule =>
  (value, path) => {
    if (!Array.isArray(value)) return `${path} must be an array`
    // The place goes into the path, so a failure in the first element reads like 'x[0].name must
    // be a string or null'. An empty array passes.
    return firstOf(value.map((element: unknown, place) => () => checkFields(element, `${path}[${place}]`, fields)))
  }

/** The first failure, in the order of the fields. */
export function checkFields(value: unknown, path: string, fields: Readonly<Record<string, Rule>>): string | null {
  if (!isObject(value)) return `${path} must be an object`
  // A missing field reaches its rule as undefined. Fields of the value that `fields` does not name
  // are not looked at.
  return firstOf(
    Object.entries(fields).map(
      ([name, check]) =>
        () =>
          check(value[name], `${path}.${name}`),
    ),
  )
}

/**
 * Takes functions so that later checks do not run once one has failed; they may rely on what
 * earlier ones have established.
 */
export function firstOf(checks: readonly (() => string | null)[]): string | null {
  for (const check of checks) {
    const failure = check()
    if (failure !== null) return failure
  }
  return null
}
