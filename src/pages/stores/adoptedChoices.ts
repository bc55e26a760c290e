const LOCAL = '.local'

/**
 * What only pages keep, such as hidden models and favourites, has a key for each owner. Whoever has taken along what was made
 * without an account begins with the choices of then. True when there are some now.
 */
export async function takeOverChoices(
  owner: string,
  isAdopted: (owner: string) => Promise<boolean | null>,
  storage: Storage,
): Promise<boolean> {
  const settled = `marnu.adopted.${owner}`
  if (owner === 'local' || storage.getItem(settled) !== null) return false
  const isTaken = await isAdopted(owner)
  if (isTaken === null) return false
  const found = isTaken ? Object.keys(storage).filter((key) => key.startsWith('marnu.') && key.endsWith(LOCAL)) : []
  for (const key of found) storage.setItem(`${key.slice(0, 1 - LOCAL.length)}${owner}`, storage.getItem(key) ?? '')
  storage.setItem(settled, String(isTaken))
  return found.length > 0
}
