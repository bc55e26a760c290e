/*
 * Checks that overlapping refreshes of the saved accounts end with the answers of the latest one,
 * and that a failed sync keeps the local list and raises a notice. The test holds the resolver of
 * each local read, so it decides in which order they are answered.
 */
import type { SavedAccount, SavedAccountList } from '@marnu/maker-shared/channels'
import { expect, test, vi } from 'vitest'

vi.hoisted(() => {
  const page = { addEventListener: () => {}, hostBridge: { logToMain: () => {} } }
  Object.assign(globalThis, { window: page, localStorage: {} })
})
const { SavedAccountStore } = await import('./savedAccounts')
const { notices } = await import('../ui/notices')

const listOf = (...names: string[]): SavedAccountList => ({
  accounts: names.map((displayName) => ({ displayName }) as SavedAccount),
  mutationAllowed: true,
})

test('a menu that is opened twice shows only what it was told last; a failure leaves what is known', async () => {
  const answers: ((list: SavedAccountList) => void)[] = []
  const listSaved = () => new Promise<SavedAccountList>((resolve) => answers.push(resolve))
  let syncSaved = async () => listOf('Ada', 'Ada at work')
  const store = new SavedAccountStore(() => ({ listSaved, syncSaved: () => syncSaved() }))
  const names = () => store.getSnapshot().accounts.map(({ displayName }) => displayName)

  const first = store.refreshAccountList()
  const second = store.refreshAccountList()
  answers[1]?.(listOf('Ada'))
  await second
  // The late answer belongs to request 1 while the store is at 2, so neither it nor the sync that
  // follows it is shown.
  answers[0]?.(listOf('Old'))
  await first
  expect(names()).toEqual(['Ada', 'Ada at work'])

  syncSaved = () => Promise.reject(new Error('offline'))
  const third = store.refreshAccountList()
  // The refresh empties the list synchronously, before the host has answered, so no accounts of an
  // earlier read linger.
  expect(store.getSnapshot()).toMatchObject({ accounts: [], isLoading: true })
  answers[2]?.(listOf('Ada'))
  await third
  expect(names()).toEqual(['Ada'])
  expect(store.getSnapshot().isLoading).toBe(false)
  expect(notices.getSnapshot()).toMatchObject([{ tone: 'error' }])
})
