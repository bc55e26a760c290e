/**
 * Reads a version into three numbers and its prerelease names, and orders two such results by
 * precedence. An empty `prerelease` stands for a release. What follows a "+" has to be well formed
 * but isn't kept, so 1.2.3+a and 1.2.3+b compare as equal.
 */
export interface Version {
  readonly core: readonly [number, number, number]
  readonly prerelease: readonly (number | string)[]
}

const NUMBER = '(0|[1-9]\\d*)'
const NAMES = '([\\dA-Za-z-]+(?:\\.[\\dA-Za-z-]+)*)'
const VERSION = new RegExp(`^${NUMBER}\\.${NUMBER}\\.${NUMBER}(?:-${NAMES})?(?:\\+${NAMES})?$`)
const MAX_CHARS = 256

/** Exactly as the standard writes versions: the package for them also takes "v1.2.3". */
export function parseSemver(text: string): Version | undefined {
  const match = text.length <= MAX_CHARS ? VERSION.exec(text) : null
  if (!match) return undefined
  const [major = 0, minor = 0, patch = 0] = match.slice(1, 4).map(Number)
  const names = match[4]?.split('.') ?? []
  // The pattern lets "01" through as a name, so numbers with a leading zero are refused here; "0"
  // and "01a" pass.
  if (![major, minor, patch].every(Number.isSafeInteger) || names.some((name) => /^0\d+$/.test(name))) return undefined
  return { core: [major, minor, patch], prerelease: names.map(readName) }
}

const readName = (name: string): number | string =>
  /^\d+$/.test(name) && Number.isSafeInteger(Number(name)) ? Number(name) : name

export function compareSemver(a: Version, b: Version): -1 | 0 | 1 {
  for (const [index, number] of a.core.entries()) {
    const order = compare(number, b.core[index] ?? 0)
    if (order) return order
  }
  // What is published comes after what led to it.
  if (!a.prerelease.length || !b.prerelease.length) return compare(b.prerelease.length, a.prerelease.length)
  // The first difference decides: for beta.2 and beta.11 the names tie, then 2 is less than 11 as
  // a number.
  for (const [index, name] of a.prerelease.entries()) {
    const other = b.prerelease[index]
    if (other === undefined) return 1
    const order = compareNames(name, other)
    if (order) return order
  }
  return compare(a.prerelease.length, b.prerelease.length)
}

/**
 * A number comes before a name, whatever they are: 1.0.0-1 is lower than 1.0.0-a.
 */
const compareNames = (a: number | string, b: number | string) =>
  typeof a === typeof b ? compare(a, b) : typeof a === 'number' ? -1 : 1

const compare = (a: number | string, b: number | string) => (a < b ? -1 : a > b ? 1 : 0)
