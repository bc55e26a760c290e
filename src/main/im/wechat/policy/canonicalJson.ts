/** One text for one value, whoever writes it, so that it can be signed. */
export function canonicalJson(value: unknown): string {
  if (value === null || typeof value === 'boolean' || typeof value === 'string') return JSON.stringify(value)
  if (typeof value === 'number') {
    // Fractions and numbers beyond the safe integers are refused, since other writers may put them
    // differently.
    if (!Number.isSafeInteger(value)) throw new Error('CANONICAL_NUMBER_INVALID')
    return JSON.stringify(value)
  }
  if (Array.isArray(value)) return `[${value.map(canonicalJson).join(',')}]`
  if (typeof value !== 'object') throw new Error('CANONICAL_VALUE_INVALID')
  // Members that are undefined are left out, and the order of insertion does not matter: { b: 1,
  // a: 2 } gives {"a":2,"b":1}.
  const members = Object.entries(value)
    .filter(([, member]) => member !== undefined)
    .sort(([a], [b]) => (a < b ? -1 : 1))
  return `{${members.map(([name, member]) => `${JSON.stringify(name)}:${canonicalJson(member)}`).join(',')}}`
}
