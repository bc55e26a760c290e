import { setImmediate as nextTurn, setTimeout as wait } from 'node:timers/promises'
import {
  accountChannels,
  adoptionChannels,
  databaseChannels,
  draftChannels,
  fileChannels,
  settingsChannels,
  windowChannels,
} from '@marnu/maker-shared/channels'
import { type AppSession, type AppSessionMode, AuthApiError, LOCAL_DATA_OWNER_ID } from '../accounts'
import type { ChangeOwner, NextOwner } from '../cloud'
import { hasCloud } from '../cloud/addresses'
import type { StartupResult } from '../localDb'
import type { Core } from './core'
import type { Data } from './data'
import type { Models } from './models'
import type { Sessions } from './sessions'

/** What windows may ask while nobody's data is open. */
const WITHOUT_DATABASE = [
  windowChannels,
  fileChannels,
  settingsChannels,
  databaseChannels,
  draftChannels,
  accountChannels,
  adoptionChannels,
]
/** For so long the turns of an account go on whose sign-in is over. */
const LAST_TURNS_MS = 60 * 60_000
const LOOK_EVERY_MS = 1000

interface Place {
  readonly mode: AppSessionMode
  readonly ownerId?: string
}

/** Opens the data of one owner after the other: that of the start, then that of whoever signs in or out. */
export function createOwnerData(
  core: Core,
  data: Data,
  { providers }: Models,
  { records, coordinator, sessionHost }: Sessions,
  noteStart: (result: StartupResult) => void,
) {
  const { accounts, router, network, userDataDir, log } = core
  let isOpen = false
  let noteEntered = () => {}
  const entered = new Promise<void>((resolve) => (noteEntered = resolve))

  /** The user decides whether the turns go on that the end of the app cut off. */
  async function offerContinuations(): Promise<void> {
    for (const { sessionId } of await records.reportInterrupted()) {
      await coordinator.offerContinuation(sessionId)
    }
  }

  /** Whoever has signed out, or was, stays so until he chooses. */
  const withoutAccount = (): Place => ({ mode: accounts.readLastMode() === 'signed-out' ? 'signed-out' : 'local' })

  async function firstPlace(): Promise<Place> {
    if (!hasCloud(network.getClientEndpointRealmConfig())) return { mode: 'local' }
    const { readStoredOwner } = await import('../cloud/storedOwner')
    const stored = readStoredOwner(userDataDir, accounts.secrets)
    if (stored === null) return withoutAccount()
    if (stored === 'unreadable') return { mode: accounts.readLastMode() === 'local' ? 'local' : 'signed-out' }
    return stored === 'signed-out' ? { mode: 'signed-out' } : { mode: 'cloud', ownerId: stored.ownerId }
  }

  async function enter({ mode, ownerId }: Place): Promise<void> {
    await accounts.enterOwner(mode, ownerId)
    noteEntered()
    if (mode === 'signed-out') return
    await nextTurn()
    if (!(await data.open(noteStart))) {
      // Without the data of an account one can still choose another, or none.
      if (mode === 'cloud') await accounts.enterOwner('signed-out')
      return
    }
    // One that fails, on a full disk say, takes neither the others nor the app with it.
    const afterOpening: readonly [what: string, step: () => unknown][] = [
      ['providers', () => providers.startForOwner(accounts.activeOwnerScopeKey())],
      ['interrupted turns', offerContinuations],
      ['queues', coordinator.restoreQueues],
    ]
    for (const [what, step] of afterOpening) {
      try {
        await step()
      } catch (error) {
        log.error(`start-up without its ${what}`, error)
      }
    }
    isOpen = true
    accounts.ownerOpened()
  }

  async function leave(): Promise<void> {
    if (isOpen) await accounts.endOwnerWork()
    isOpen = false
    await data.localDb.close()
  }

  async function untilTurnsEnd(signal: AbortSignal): Promise<void> {
    const end = Date.now() + LAST_TURNS_MS
    const isAtWork = () =>
      records.isStorageBlocked() || sessionHost.listActiveSessions().some((session) => session.isTurnRunning())
    while (isAtWork() && Date.now() < end) await wait(LOOK_EVERY_MS, undefined, { signal, ref: false })
  }

  const change: ChangeOwner = async ({ next, reason, signal, commit }) => {
    const before = accounts.getActiveAppSession()
    const wanted = placeOf(next)
    if (isThere(before, wanted)) {
      await commit()
      return 'done'
    }
    if (reason === 'expired') await untilTurnsEnd(signal)
    signal.throwIfAborted()
    if (records.isStorageBlocked()) {
      core.showNotice(core.texts.t('databaseWrite.blocked'))
      throw new AuthApiError('AUTH_FLOW_SUPERSEDED', 409, 'What agents have said is not stored yet')
    }
    // A start never asks. The last owner's data stays open while the user thinks.
    const ownerId = next.kind === 'account' && reason !== 'restored' ? next.ownerId : null
    const adoption = ownerId === null ? null : await data.adoption.load()
    const choice = ownerId === null ? undefined : await adoption?.decide(ownerId, signal)
    signal.throwIfAborted()
    let finish = () => {}
    const settled = new Promise<void>((resolve) => (finish = resolve))
    // Nobody gets what was asked of somebody else, unless he stays.
    router.holdBackAllBut(
      WITHOUT_DATABASE,
      settled,
      () => !isThere(accounts.getActiveAppSession(), placeOfLast(before)),
    )
    try {
      await leave()
      try {
        signal.throwIfAborted()
        if (ownerId !== null && choice) await adoption?.adoptLocalProfile(ownerId, choice, signal)
        await commit()
      } catch (error) {
        await enter(placeOfLast(before))
        throw error
      }
      await enter(wanted)
      return 'done'
    } finally {
      finish()
    }
  }

  return {
    /** Opens the data that was open last, from what lies on this computer alone. Other requests wait for it. */
    openFirst(): Promise<void> {
      const opened = firstPlace().then(enter)
      router.holdBackAllBut(WITHOUT_DATABASE, opened)
      opened.then(noteEntered, noteEntered)
      return opened
    },
    /** It is known whose data the app starts with: what comes with a page is his. */
    entered,
    change,
  }
}

const placeOf = (next: NextOwner): Place =>
  next.kind === 'account' ? { mode: 'cloud', ownerId: next.ownerId } : { mode: next.kind }

const placeOfLast = ({ mode, dataOwnerId }: AppSession): Place => ({
  mode,
  ...(mode === 'cloud' && dataOwnerId !== null && { ownerId: dataOwnerId }),
})

const isThere = ({ mode, dataOwnerId }: AppSession, { mode: wanted, ownerId }: Place): boolean =>
  mode === wanted && dataOwnerId === (wanted === 'local' ? LOCAL_DATA_OWNER_ID : (ownerId ?? null))
