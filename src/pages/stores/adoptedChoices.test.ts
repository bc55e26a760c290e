/*
 * Runs takeOverChoices against an object that acts as the page's storage, through one sequence in
 * which each call builds on what the former ones stored.
 */
import { expect, test, vi } from 'vitest'
import { takeOverChoices } from './adoptedChoices'

/** Its entries are its members, as those of a page's storage are. */
const makeStorage = (entries: Readonly<Record<string, string>>) => {
  // The methods sit on the prototype, so that Object.keys and the spreads below see the entries
  // alone.
  const storage = Object.create({
    getItem: (key: string) => (Object.hasOwn(storage, key) ? storage[key] : null),
    setItem(key: string, value: string) {
      storage[key] = value
    },
  })
  return Object.assign(storage, entries)
}

test('an account begins with the choices of whoever worked without one, once and only if it has taken the rest along', async () => {
  const before = { 'marnu.modelFavorites.local': '["a"]', 'marnu.modelFavorites.ada': '[]', 'marnu.theme': '"dark"' }
  const storage = makeStorage(before)
  // Null leaves no mark behind, which is why the same owner can be asked about again in the next
  // call.
  expect(await takeOverChoices('ada', async () => null, storage)).toBe(false)
  expect({ ...storage }).toEqual(before)
  expect(await takeOverChoices('ada', async () => true, storage)).toBe(true)
  expect({ ...storage }).toMatchObject({ ...before, 'marnu.modelFavorites.ada': '["a"]' })
  expect(await takeOverChoices('bob', async () => false, storage)).toBe(false)
  expect(storage.getItem('marnu.modelFavorites.bob')).toBeNull()

  const ask = vi.fn()
  // The marks "true" for ada and "false" for bob both settle the matter, and local is turned away
  // before any lookup.
  for (const owner of ['ada', 'bob', 'local']) expect(await takeOverChoices(owner, ask, storage)).toBe(false)
  expect(ask).not.toHaveBeenCalled()
})
