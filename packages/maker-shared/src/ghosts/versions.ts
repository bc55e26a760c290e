/**
 * Parses version texts by the rules of Semantic Versioning and orders them. The comparison goes
 * through the three core numbers first and looks at the prerelease parts only when those are
 * equal. Numbers are never converted, so big ones lose no precision.
 */
interface MarnuVersion {
  /** Of any length, so they stay texts. */
  readonly core: readonly string[]
  readonly prerelease: readonly string[]
}

const NUMBER = '(?:0|[1-9]\\d*)'
/**
 * "01" fits neither form: a part of digits alone may not begin with a zero, while "01a" may.
 */
const PRERELEASE = `(?:${NUMBER}|\\d*[a-zA-Z-][0-9a-zA-Z-]*)`
const VERSION = new RegExp(
  `^(${NUMBER})\\.(${NUMBER})\\.(${NUMBER})(?:-(${PRERELEASE}(?:\\.${PRERELEASE})*))?(?:\\+[0-9a-zA-Z-]+(?:\\.[0-9a-zA-Z-]+)*)?$`,
)
const MAX_LENGTH = 128

export function parseMarnuVersion(text: unknown): MarnuVersion | null {
  const found = typeof text === 'string' && text.length <= MAX_LENGTH ? VERSION.exec(text) : null
  return found && { core: found.slice(1, 4) as string[], prerelease: found[4]?.split('.') ?? [] }
}

/** -1, 0 or 1; null when one of them is no version. What stands behind "+" doesn't count. */
export function compareMarnuVersions(first: unknown, second: unknown): -1 | 0 | 1 | null {
  const [a, b] = [parseMarnuVersion(first), parseMarnuVersion(second)]
  if (!a || !b) return null
  for (const [place, number] of a.core.entries()) {
    const order = compareNumbers(number, b.core[place] ?? '')
    if (order) return order
  }
  // A version comes after all that lead to it.
  if (!a.prerelease.length || !b.prerelease.length) return sign(b.prerelease.length - a.prerelease.length)
  // Runs to the end of the longer list: "rc" against "rc.1" is settled at place 1, where the
  // missing part comes first.
  for (let place = 0; place < Math.max(a.prerelease.length, b.prerelease.length); place++) {
    const order = compareParts(a.prerelease[place], b.prerelease[place])
    if (order) return order
  }
  return 0
}

function compareParts(a: string | undefined, b: string | undefined): -1 | 0 | 1 {
  if (a === undefined || b === undefined) return a === undefined ? -1 : 1
  const [isNumber, isOtherNumber] = [/^\d+$/.test(a), /^\d+$/.test(b)]
  if (isNumber && isOtherNumber) return compareNumbers(a, b)
  // A part of digits alone comes before one with a letter or hyphen.
  if (isNumber !== isOtherNumber) return isNumber ? -1 : 1
  return compareTexts(a, b)
}

/**
 * More digits mean a greater number, as VERSION lets no leading zeros through: "9" comes before
 * "10", which text order alone would reverse.
 */
const compareNumbers = (a: string, b: string) => sign(a.length - b.length) || compareTexts(a, b)
/**
 * Goes by character codes, so capitals come before small letters in every locale.
 */
const compareTexts = (a: string, b: string) => (a === b ? 0 : a < b ? -1 : 1)
const sign = (value: number) => Math.sign(value) as -1 | 0 | 1
