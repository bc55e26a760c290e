/*
 * Checks how the session list holds up when pushes, further pages and refusals arrive between a
 * question and its answer. openList() builds a store over fixed rows, and each question to the
 * host waits in a queue until host.answer() settles the oldest one. A test therefore starts the
 * store, pushes or acts while a question is open, answers it, and reads the titles that are shown.
 */
import type { SessionRow, SessionStatus } from '@marnu/maker-shared/sessionRecords'
import { expect, test, vi } from 'vitest'
import { SessionListStore } from './SessionListStore'

/**
 * The id doubles as the title, and a higher minute is newer. The store compares updatedAt as text,
 * which works because these ISO times have equal length.
 */
const row = (id: string, minute: number, more: Partial<SessionRow> = {}) =>
  ({
    id,
    title: id,
    status: 'active',
    source: 'desktop',
    updatedAt: new Date(minute * 60_000).toISOString(),
    ...more,
  }) as SessionRow

test('what changes while the list is read is not undone by the answer', async () => {
  const { store, host, titles } = openList([row('a', 3), row('b', 2), row('c', 1)])
  store.start()
  // 'a' isn't in the list yet, so the store only notes its change as number 1. The page was asked
  // for at number 0 and therefore leaves 'a' out.
  host.patched('a', { status: 'archived' })
  host.created(row('d', 4))
  host.created(row('e', 5, { source: 'bot' }))
  // A patch without a status for an unknown row is dropped, so the page's own title 'b' stands.
  host.patched('b', { title: 'not here yet' })
  await host.answer()
  expect(titles()).toEqual(['d', 'b', 'c'])

  host.patched('c', { title: 'first', updatedAt: row('', 9).updatedAt })
  expect(titles()).toEqual(['first', 'd', 'b'])
})

test('the whole list is read, page by page, and goes on where it failed', async () => {
  const rows = Array.from({ length: 1300 }, (_, index) => row(`s${index}`, 5000 - index))
  const { store, host, titles } = openList(rows)
  store.start()
  await host.answer()
  expect(titles()).toHaveLength(100)
  // A restored session is older than the page; the next page must not begin behind it.
  host.created(row('old', 1))
  await host.answer({ fails: true })
  expect(store.getSnapshot().failure).toBeInstanceOf(Error)
  void store.load()
  // The failed page is asked for again behind s99: 500, 500 and then 200 rows, and a page shorter
  // than its limit ends the reading.
  for (let page = 0; page < 3; page++) await host.answer()
  expect(titles()).toEqual([...rows.map(({ id }) => id), 'old'])
  expect(store.getSnapshot().failure).toBeUndefined()
})

test('an archived session leaves at once and comes back when the host refuses', async () => {
  const { store, host, titles } = openList([row('a', 2), row('b', 1)])
  store.start()
  await host.answer()
  // The expectation is attached before the host answers, so the rejection already has a handler
  // when it comes.
  const archived = expect(store.setStatus(row('a', 2), 'archived')).rejects.toThrow('refused')
  expect(titles()).toEqual(['b'])
  await host.answer({ fails: true })
  await archived
  expect(titles()).toEqual(['a', 'b'])

  const renamed = expect(store.rename('b', 'new')).rejects.toThrow('refused')
  expect(titles()).toEqual(['a', 'new'])
  await host.answer({ fails: true })
  await renamed
  expect(titles()).toEqual(['a', 'b'])
})

function openList(rows: readonly SessionRow[]) {
  const waiting: { resolve: () => void; reject: (failure: Error) => void }[] = []
  const later = <T>(value: T) =>
    new Promise<T>((resolve, reject) => waiting.push({ resolve: () => resolve(value), reject }))
  const onCreated = vi.fn((_listener: (push: { sessionId: string; session: SessionRow }) => void) => () => {})
  const onPatched = vi.fn((_listener: (push: { sessionId: string; patch: Partial<SessionRow> }) => void) => () => {})
  const store = new SessionListStore({
    list: ({ limit, before }) => {
      const from = before ? rows.findIndex(({ id }) => id === before.id) + 1 : 0
      return later(rows.slice(from, from + limit))
    },
    sessionsOf: () => ({
      get: (id) => later(rows.find((known) => known.id === id) ?? null),
      rename: (id, title) => later(row(id, 1, { title })),
      setPinned: (id, isPinned) => later(row(id, 1, { pinnedAt: isPinned ? row('', 9).updatedAt : null })),
      setStatus: (id, status: SessionStatus) => later(row(id, 1, { status })),
    }),
    pushes: { onCreated, onPatched },
    untilAtRest: async () => {},
    soon: (show) => show(),
    status: 'active',
  })
  return {
    store,
    titles: () => store.getSnapshot().rows.map(({ title }) => title),
    host: {
      created: (session: SessionRow) => onCreated.mock.calls[0]?.[0]({ sessionId: session.id, session }),
      patched: (sessionId: string, patch: Partial<SessionRow>) => onPatched.mock.calls[0]?.[0]({ sessionId, patch }),
      async answer({ fails = false } = {}) {
        const question = waiting.shift()
        if (fails) question?.reject(new Error('refused'))
        else question?.resolve()
        // A timer runs after the pending promise steps, so the store has taken in the answer and
        // asked for its next page before the test goes on.
        await new Promise((resolve) => setTimeout(resolve))
      },
    },
  }
}
