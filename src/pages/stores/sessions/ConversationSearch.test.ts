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
  void search.search('')
  answer()
  await settle()
  expect(search.getSnapshot()).toEqual({ query: '', results: [] })
  void search.search('again')
  expect(asked.at(-1)).toBe('again')
})
