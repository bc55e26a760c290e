/*
 * Runs the store against a made-up host whose list and updates the tests control. The first test
 * sets the order in which stored and pushed summaries arrive, the second lets the first reading
 * fail; both look at the snapshot afterwards.
 */
import type { TurnChangeSetSummary } from '@marnu/maker-shared/channels'
import { expect, test } from 'vitest'
import { TurnChangeStore } from './TurnChangeStore'

/**
 * The id serves as createdAt too, so '0', '1', '2' is also the order in which the store sorts
 * them.
 */
const changeSet = (id: string, more: Partial<TurnChangeSetSummary> = {}) =>
  ({ id, anchorClientId: 'message', createdAt: Number(id), workspaceState: 'applied', ...more }) as TurnChangeSetSummary

function start(list: () => Promise<readonly TurnChangeSetSummary[]>) {
  let push = (_: TurnChangeSetSummary) => {}
  const failures: unknown[] = []
  const turnChanges = {
    list,
    onUpdated: (listener: (payload: { readonly summary: TurnChangeSetSummary }) => void) => {
      push = (summary) => listener({ summary })
    },
  }
  const store = new TurnChangeStore({
    bridgeOf: () => ({ turnChanges }) as never,
    // Calls listen at once, so push reaches the store as soon as start returns.
    listenToSessions: (listen) => listen({ turnChanges } as never),
    onFailure: (failure) => failures.push(failure),
  })
  return { store, failures, push: (summary: TurnChangeSetSummary) => push(summary) }
}

test('what comes while the list is on its way is newer than the list', async () => {
  let answer = (_: readonly TurnChangeSetSummary[]) => {}
  const { store, push } = start(() => new Promise((resolve) => (answer = resolve)))
  push(changeSet('1'))
  const loaded = store.load('session')
  // '1' was known before the load and is now another object, '2' is new: both differ from what
  // load saw at its start, so the list's versions are dropped. Only '0' is taken from it.
  push(changeSet('1', { workspaceState: 'reverted' }))
  push(changeSet('2', { workspaceState: 'reverted' }))
  answer([changeSet('0'), changeSet('1'), changeSet('2')])
  await loaded
  expect(store.getSnapshot().get('message')).toMatchObject([
    { id: '0' },
    { id: '1', workspaceState: 'reverted' },
    { id: '2', workspaceState: 'reverted' },
  ])
})

test('a list that could not be read is asked for again', async () => {
  let asked = 0
  const { store, failures } = start(async () => {
    if (asked++ === 0) throw new Error('no')
    return [changeSet('1')]
  })
  // The first round fails and forgets the session, the second reads it, the third returns early:
  // two calls, one failure.
  for (let time = 0; time < 3; time++) await store.load('session')
  expect({ asked, failures: failures.length, known: store.getSnapshot().size }).toEqual({
    asked: 2,
    failures: 1,
    known: 1,
  })
})
