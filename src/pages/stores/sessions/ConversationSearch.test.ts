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

  for (const typed of ['p', 'pa', 'par', 'pars', 'parser ']) void search.search(typed)
  expect(asked).toEqual(['p'])
  answer()
  await settle()
  expect(asked).toEqual(['p', 'parser'])
  answer(true)
  await settle()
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
