/*
 * Checks in which order the data of one owner is closed and that of the next is opened, and what
 * remains when a change fails halfway. The accounts are the app's own; the database, the adoption
 * and the notices only write what they are asked to do into `told`. That list is the main
 * evidence, so tests empty it between two changes to see just the steps of the later one. `start`
 * opens the local owner and returns the means to change him, to let a turn run and to fill the
 * disk.
 */
import { setImmediate as nextTurn } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { createAccounts } from '../accounts'
import { makeEncryption, makeUserData } from '../accounts/testAccounts'
import type { NextOwner, OwnerChangeRequest } from '../cloud'
import { silentLogger } from '../sessions/records.testing'
import { createOwnerData } from './ownerData'

const ada: NextOwner = { kind: 'account', ownerId: 'ada', realm: 'global', user: {} as never }

/** The data of owners, of which some can't be opened, and one session. */
async function start({ broken = [] as readonly string[] } = {}) {
  const told: string[] = []
  let isBlocked = false
  const accounts = createAccounts({ userDataDir: makeUserData(), encryption: makeEncryption() })
  const owner = () => accounts.getActiveAppSession().dataOwnerId
  accounts.onOwnerOpened(() => {
    // Remembered from the opening, so that the end names the owner whose stay it was, whoever is
    // active by then.
    const who = owner()
    told.push(`${who} works`)
    return () => void told.push(`${who} ends`)
  })
  // The latest request to hold windows back: `over` settles when the change is through, and
  // `isOver` then says whether what was held is refused.
  let hold: { readonly over: Promise<unknown>; readonly isOver: () => boolean } | undefined
  let isTurnRunning = false
  const ownerData = createOwnerData(
    {
      accounts,
      log: silentLogger,
      texts: { t: (key: string) => key },
      // Texts are their own keys here, so a notice appears in `told` as its key, such as
      // 'databaseWrite.blocked'.
      showNotice: (text: string) => void told.push(text),
      network: { getClientEndpointRealmConfig: () => ({}) },
      router: {
        holdBackAllBut: (_: unknown, over: Promise<unknown>, isOver: () => boolean) => (hold = { over, isOver }),
      },
    } as never,
    {
      localDb: { close: async () => void told.push('closed') },
      adoption: {
        load: async () => ({
          async decide() {
            // Names whoever is active when the question comes, which shows that it is put before
            // the owner changes.
            told.push(`${owner()} asked`)
            return 'adopt'
          },
          adoptLocalProfile: async () => void told.push('adopted'),
        }),
      },
      open: async () => {
        // Noted before the result is known, so an opening that fails leaves its trace as well.
        told.push(`${owner()} opened`)
        return !broken.includes(owner() ?? '')
      },
    } as never,
    { providers: { startForOwner: async () => {} } } as never,
    {
      records: { reportInterrupted: async () => [], isStorageBlocked: () => isBlocked },
      coordinator: { restoreQueues: async () => {} },
      sessionHost: { listActiveSessions: () => [{ isTurnRunning: () => isTurnRunning }] },
    } as never,
    () => {},
  )
  await ownerData.openFirst()
  expect(told.splice(0)).toEqual(['local opened', 'local works'])
  const change = (next: NextOwner, more: Partial<OwnerChangeRequest> = {}) => {
    // `more` is spread last below, so a test can replace this commit, the reason or the signal.
    const commit = async () => void told.push('committed')
    return ownerData.change({ next, reason: 'switched', signal: new AbortController().signal, commit, ...more })
  }
  return {
    told,
    owner,
    change,
    setTurn: (isRunning: boolean) => (isTurnRunning = isRunning),
    setDisk: (isFull: boolean) => (isBlocked = isFull),
    /** Whether what windows ask now will be refused, once that is settled. */
    async isRefused() {
      // That of the start has no end of this kind.
      while (!hold?.isOver) await nextTurn()
      // Kept before waiting, since a later change would put its own in `hold`.
      const asked = hold
      await asked.over
      return asked.isOver()
    },
  }
}

test('a change is committed while nobody works and no data is open, and requests of before reach nobody else', async () => {
  const { told, owner, change, isRefused } = await start()
  const done = change(ada)
  // Begun while the change is still running, as the requests it is about come in during the
  // change.
  const asked = isRefused()
  expect(await done).toBe('done')
  // The local owner is asked while he can still answer. His data is closed before the adoption and
  // the commit, and Ada's is opened only after the commit, so at no time are both open.
  expect(told.splice(0)).toEqual([
    'local asked',
    'local ends',
    'closed',
    'adopted',
    'committed',
    'ada opened',
    'ada works',
  ])
  expect([owner(), await asked]).toEqual(['ada', true])
  // Who signs in again as the same person finds everything as it stands.
  await change(ada, { reason: 'signed-in' })
  // No closing and no opening: the commit is all that the same person needs.
  expect(told.splice(0)).toEqual(['committed'])
  await change({ kind: 'signed-out' })
  // Nobody follows after a sign-out, so the list ends with the commit and nothing is opened.
  expect([owner(), told]).toEqual([null, ['ada ends', 'closed', 'committed']])
})

test('a change that fails or is given up leaves the owner of before at work', async () => {
  const { told, owner, change, isRefused } = await start()
  const commit = async () => {
    throw new Error('the disk is full')
  }
  // This commit fails after the adoption, the latest point at which the change can still be turned
  // back.
  const failing = change(ada, { commit })
  const asked = isRefused()
  await expect(failing).rejects.toThrow('the disk is full')
  // 'committed' is missing, and the local data is opened a second time so that its owner can go
  // on.
  expect(told.splice(0)).toEqual(['local asked', 'local ends', 'closed', 'adopted', 'local opened', 'local works'])
  // False this time: the owner is the same as before, so what windows asked meanwhile may still be
  // answered.
  expect([owner(), await asked]).toEqual(['local', false])
  // The signal is aborted before the change begins, and so `told` stays empty: not even the
  // question is put.
  await expect(change(ada, { signal: AbortSignal.abort(new Error('given up')) })).rejects.toThrow('given up')
  expect([owner(), told]).toEqual(['local', []])
})

test('an account whose data can not be opened leaves the user signed out, free to choose', async () => {
  const { owner, change } = await start({ broken: ['ada'] })
  // Resolves although Ada's data doesn't open; the failure shows only in that nobody is the owner
  // afterwards.
  await change(ada)
  expect(owner()).toBeNull()
  await change({ kind: 'local' })
  expect(owner()).toBe('local')
})

test('an expired sign-in closes the data only once no turn runs, and not at all for who signs in again', async () => {
  const { told, owner, change, setTurn } = await start()
  await change(ada)
  told.length = 0
  setTurn(true)
  const again = new AbortController()
  const expiring = change({ kind: 'signed-out' }, { reason: 'expired', signal: again.signal })
  // Time for the change to go ahead if it didn't wait for the running turn.
  await nextTurn()
  expect([owner(), told]).toEqual(['ada', []])
  // Signing in again gives up the waiting change, which rejects without having closed anything.
  again.abort()
  await expect(expiring).rejects.toThrow()
  setTurn(false)
  await change({ kind: 'signed-out' }, { reason: 'expired' })
  // These are the steps of the second change alone, so the one given up has left none behind.
  expect(told).toEqual(['ada ends', 'closed', 'committed'])
})

test('nobody leaves what agents have said behind on a full disk', async () => {
  const { told, owner, change, setDisk } = await start()
  setDisk(true)
  await expect(change(ada)).rejects.toMatchObject({ code: 'AUTH_FLOW_SUPERSEDED' })
  // The notice is the only trace: the refusal comes before the question about adoption and before
  // anything is closed.
  expect([owner(), told.splice(0)]).toEqual(['local', ['databaseWrite.blocked']])
  setDisk(false)
  await change(ada)
  expect(owner()).toBe('ada')
})

test('who was signed out when the app ended is signed out when it starts', async () => {
  // Shared by both starts, for the second one learns from this folder how the first one ended.
  const userDataDir = makeUserData()
  // Each call makes new accounts over the same folder, as a fresh start of the app would, and
  // keeps nothing else from the call before.
  const startNow = async () => {
    const accounts = createAccounts({ userDataDir, encryption: makeEncryption() })
    const network = {
      getClientEndpointRealmConfig: () => ({ realmManifestBaseUrls: { global: 'https://cloud.example' } }),
    }
    const core = { accounts, network, userDataDir, log: silentLogger, router: { holdBackAllBut() {} } }
    const data = { open: async () => true }
    const sessions = {
      records: { reportInterrupted: async () => [] },
      coordinator: { restoreQueues: async () => {} },
    }
    const models = { providers: { startForOwner: async () => {} } }
    await createOwnerData(core as never, data as never, models as never, sessions as never, () => {}).openFirst()
    return accounts
  }
  const first = await startNow()
  expect(first.getActiveAppSession().mode).toBe('local')
  // The cloud has refused the account, and the vault names nobody any more.
  await first.endOwnerWork()
  await first.enterOwner('signed-out')
  // Without a remembered sign-out this start would open the local data, as the first one did.
  expect((await startNow()).getActiveAppSession().mode).toBe('signed-out')
})
