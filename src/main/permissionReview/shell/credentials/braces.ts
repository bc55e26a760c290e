const BRACE_EXPANSION_CANDIDATE_BUDGET = 256
const BRACE_EXPANSION_MAX_DEPTH = 16
const MAX_SEQUENCE = 64

const INNERMOST = /\{([^{}]*)\}/

/** Whether a word that the shell makes of this pattern's braces passes the test. True when there are too many. */
export function braceExpansionCouldMatch(pattern: string, test: (candidate: string) => boolean): boolean {
  let budget = BRACE_EXPANSION_CANDIDATE_BUDGET
  const visit = (candidate: string, depth: number): boolean => {
    if (budget-- <= 0) return true
    const group = INNERMOST.exec(candidate)
    if (!group) return test(candidate)
    if (depth >= BRACE_EXPANSION_MAX_DEPTH) return true
    const [whole, body = ''] = group
    const before = candidate.slice(0, group.index)
    const after = candidate.slice(group.index + whole.length)
    // Without anything to choose from, braces are part of the name; there may be others behind them.
    const alternatives = body.includes(',') ? body.split(',') : (expandBraceSequence(body) ?? [body])
    return alternatives.some((one) => visit(before + one + after, depth + 1))
  }
  return visit(pattern, 0)
}

/** What "1..10..3" and "a..e" stand for, "*" for what is too long or unclear; nothing for any other text. */
export function expandBraceSequence(text: string): readonly string[] | undefined {
  const parts = /^(-?\d+|[A-Za-z])\.\.(-?\d+|[A-Za-z])(?:\.\.(-?\d+))?$/.exec(text)
  if (!parts) return undefined
  const [, first = '', last = '', step = '1'] = parts
  const isLetters = /[A-Za-z]/.test(first)
  if (isLetters !== /[A-Za-z]/.test(last)) return ['*']
  const codeOf = (end: string) => (isLetters ? end.charCodeAt(0) : Number(end))
  const [from, to, by] = [codeOf(first), codeOf(last), Math.abs(Number(step))]
  if (!by || ![from, to, by].every(Number.isSafeInteger)) return ['*']
  const count = Math.floor(Math.abs(to - from) / by) + 1
  if (count > MAX_SEQUENCE) return ['*']
  return Array.from({ length: count }, (_, index) => {
    const value = from + Math.sign(to - from) * by * index
    return isLetters ? String.fromCharCode(value) : String(value)
  })
}
