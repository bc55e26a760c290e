/** A name of small letters, digits and single hyphens; empty when nothing of the text can stay. */
export const toSlug = (text: string, maxLength = 64): string =>
  text
    .normalize('NFKD')
    .replace(/\p{M}/gu, '')
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .slice(0, maxLength)
    .replace(/^-|-$/g, '')

/** The name itself, or the first of "name-2", "name-3" … that nobody has. */
export function firstFreeName(name: string, taken: Iterable<string | undefined>): string {
  const all = new Set(taken)
  let free = name
  for (let count = 2; all.has(free); count++) free = `${name}-${count}`
  return free
}
