/*
 * Leads one store through a whole search, with a lookup in a fixed table and a fixed set of
 * messages in sight. Each step builds on the place where the one before has left the reader.
 */
import type { FoundMessage } from '@marnu/maker-shared/channels'
import { expect, test } from 'vitest'
import { FindStore } from './FindStore'

const messages: Readonly<Record<string, readonly FoundMessage[]>> = {
  a: [
    { clientId: 'old', count: 2 },
    { clientId: 'seen', count: 1 },
    { clientId: 'new', count: 1 },
  ],
  ab: [
    { clientId: 'old', count: 1 },
    { clientId: 'new', count: 1 },
  ],
}

test('the reader begins at what they see, steps around and stays there when the conversation goes on', async () => {
  const found = { ...messages }
  const finding = new FindStore(
    async (_, { query }) => found[query] ?? [],
    () => new Set(['seen', 'between']),
  )
  const place = () => {
    const { places, index } = finding.getSnapshot()
    return [places[index]?.clientId, places[index]?.place, places.length]
  }
  finding.open('s')
  await finding.search('a')
  // The places are old 0, old 1, seen 0 and new 0; the first one in sight is the third.
  expect(place()).toEqual(['seen', 0, 4])
  // Where nothing is in sight, the latest is the nearest.
  await finding.search('ab')
  expect(place()).toEqual(['new', 0, 2])
  finding.step(1)
  // From the last of two places the step wraps around to the first.
  expect(place()).toEqual(['old', 0, 2])
  await finding.search('a')
  finding.step(1)
  expect(place()).toEqual(['old', 1, 4])

  found.a = [{ clientId: 'older', count: 3 }, ...(messages.a ?? [])]
  finding.refresh()
  await finding.search('a')
  // Three places came in before it, so the same place moves from index 1 to 4.
  expect(place()).toEqual(['old', 1, 7])
  await finding.search('nothing')
  finding.step(1)
  // Without places there is nothing to step to, and the state stays as it is.
  expect(place()).toEqual([undefined, undefined, 0])
  finding.close()
  expect(finding.getSnapshot().recordId).toBeNull()
})
