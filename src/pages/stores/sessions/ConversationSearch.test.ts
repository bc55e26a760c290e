/*
 * Checks searching while typing: which questions reach the host, when the returned promises
 * resolve, and how many results are shown. The first test answers each question by hand, the
 * second lets the query itself say how many sessions match.
 */
import type { ConversationSearchResult } from '@marnu/maker-shared/channels'
import { expect, test } from 'vitest'
import { ConversationSearch } from './ConversationSearch'

test('fast typing asks one question at a time and ends with the last one', async () => {
  const asked: string[] = []
  let answer = (_fails = false) => {}
  const search = new ConversationSearch(({ query }) => {
    asked.push(query)
    return new Promise<ConversationSearchResult>((resolve, reject) => {
      answer = (fails) => (fails ? reject(new Error('refused')) : resolve({ query, results: [], poolCapped: false }))
    })
  })
  const settle = () => new Promise((resolve) => setTimeout(resolve))

  let isFound = false
  const done = ['p', 'pa', 'par', 'pars', 'parser '].map(search.search)
  // Resolves as soon as any one of the five searches does, which shows that even the earliest
  // waits for the last question.
  void Promise.race(done).then(() => {
    isFound = true
  })
  expect(asked).toEqual(['p'])
  answer()
  await settle()
  expect(asked).toEqual(['p', 'parser'])
  expect(isFound).toBe(false)
  answer(true)
  await settle()
  expect(isFound).toBe(true)
  expect(search.getSnapshot()).toMatchObject({ query: 'parser', failure: new Error('refused') })

  // An answer that nobody wants any more doesn't bring the results back.
  void search.search('parser x')
  // Empties the state at once and withdraws the question, so the answer to the one still open is
  // dropped.
  void search.search('')
  answer()
  await settle()
  expect(search.getSnapshot()).toEqual({ query: '', results: [] })
  void search.search('again')
  expect(asked.at(-1)).toBe('again')
})

test('it tells when there are more sessions than it shows', async () => {
  const search = new ConversationSearch(async ({ query, limit = 0 }) => {
    // For 500 the store asks with limit 25, gets 25, shows 24 and knows that there are more. After
    // showNext it asks with 100 and shows 99.
    const results = Array.from({ length: Math.min(limit, Number(query)) }) as ConversationSearchResult['results']
    return { query, results, poolCapped: false }
  })
  const shown = () => {
    const { results, rest } = search.getSnapshot()
    return [results.length, rest]
  }
  await search.search('24')
  expect(shown()).toEqual([24, undefined])
  await search.search('500')
  expect(shown()).toEqual([24, 'next'])
  search.showNext()
  // The same search again takes nothing back.
  await search.search('500')
  expect(shown()).toEqual([99, 'too-many'])
  // A different query starts at 24 again, although the one before it had been widened.
  await search.search('50')
  expect(shown()).toEqual([24, 'next'])
})
