/*
 * Joins shared sessions to the cloud, the linked devices and the input coordinator. The main part
 * loads with a request, with a guest who is let in, or in a ready step if this computer is linked
 * and the owner shares or has joined something. What was loaded last is kept with the path of its
 * owner's sign-out file, because signing out must close the tasks of that owner and no other.
 */
import { writeFile } from 'node:fs/promises'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { isReachable } from '@marnu/host-files/isReachable'
import { sharedTaskChannels } from '@marnu/maker-shared/channels'
import type { Hook } from '@marnu/maker-shared/hook'
import type { Cloud } from '../cloud'
import type { createSharedTasks } from '../deviceLink/sharedTasks'
import { hasSharedTasks } from '../deviceLink/sharedTasks/hasSharedTasks'
import { endGuestWork } from '../engine/send'
import type { OwnerWork } from '../foundation/ownerWork'
import type { OnSignOut } from './cloud'
import type { Core } from './core'
import type { Data } from './data'
import type { LinkedDevices } from './deviceLink'
import { createOnDemand, whenThere } from './onDemand'
import type { Sessions } from './sessions'

const JOINED_FILE = 'joined-sessions.json'
const SIGNED_OUT_FILE = 'sharing-ended'
/**
 * Bounds how long signing out waits, not how long closing may take.
 */
const LAST_WORD_MS = 3000

/** The owner shares a session, or is in one of somebody else's. */
export const sharesSessions = async ({ accounts }: Pick<Core, 'accounts'>, owner: OwnerWork): Promise<boolean> =>
  (await hasSharedTasks(owner)) || (await isReachable(accounts.ownerScopedUserDataPath(JOINED_FILE)))

/**
 * What the caller lends: a look at what is in use, run again when sharing changes, and the hook
 * that signing out calls.
 */
interface SharingHelpers {
  readonly lookWhatIsInUse: () => Promise<void>
  readonly onSignOut: Hook<OnSignOut>
}

/** Sessions that several people are in. Who has none needs nothing of it but a look whether that is so. */
export function connectSharedTasks(
  core: Core,
  { captureOwner }: Data,
  { coordinator, records }: Sessions,
  cloud: (() => Promise<Cloud>) | null,
  { link, ask, baseUrl, letGuestIn, isLinked }: LinkedDevices,
  { lookWhatIsInUse, onSignOut }: SharingHelpers,
): void {
  const { router, accounts, readySteps, log } = core
  const file = () => accounts.ownerScopedUserDataPath(JOINED_FILE)
  const signedOutFile = () => accounts.ownerScopedUserDataPath(SIGNED_OUT_FILE)
  /** Those of the last owner still know what he shared when he signs out. */
  let last: { readonly file: string; readonly tasks: Awaited<ReturnType<typeof createSharedTasks>> } | undefined
  const load = createOnDemand(core)(
    'shared tasks',
    sharedTaskChannels,
    async () => {
      // The code and the link are fetched side by side. The link then serves as the line to others
      // and also shuts guests out.
      const [shared, devices] = await Promise.all([import('../deviceLink/sharedTasks'), link()])
      const tasks = await shared.createSharedTasks({
        ...{ router, owner: captureOwner(), file: file(), server: baseUrl, line: devices },
        askService: (path, options = {}) => ask(path, options),
        shutOutGuests: devices.shutOutGuests,
        endGuestWork: (...guest) => endGuestWork(coordinator, ...guest),
        onStatusChanged: records.onStatusChanged,
        isElsewhere: coordinator.hooks.isElsewhere.call,
        signedOutFile: signedOutFile(),
        onSharingChanged: () => void lookWhatIsInUse(),
        async self() {
          // Without a cloud or a signed-in user the name is an empty string, so the caller gets no
          // null for it.
          const { user, deviceId } = (await cloud?.())?.getAuthState() ?? { user: null, deviceId: '' }
          return { name: user?.name ?? '', deviceId }
        },
      })
      // Remembered only once creation has succeeded. The path serves as the key by which signing
      // out recognises the owner.
      last = { file: signedOutFile(), tasks }
      return tasks
    },
    { ofOwner: true },
  )
  // A guest can arrive before anything was loaded, so letting one in loads it first.
  letGuestIn.set(async (peer) => (await load()).letGuestIn(peer))
  // It ends for all who are in. Where the service can't be reached, it hears of that after the next sign-in.
  onSignOut.set(async (accountKey) => {
    // Taken from the account key that was handed in, since the current owner may no longer be the
    // one who signs out.
    const folder = accounts.ownerDir(accountKey)
    const end = path.join(folder, SIGNED_OUT_FILE)
    // The marker is written before the service is asked, so it is there even if closing fails or
    // takes too long. An account without a folder gets none, as the write would fail.
    if (await isReachable(folder)) await writeFile(end, '')
    // If nothing was loaded, or it belonged to another owner, there are no live tasks to close and
    // the marker alone has to do.
    if (last?.file !== end) return
    // Caught here and not around the race, so that a failure after the time is up is still
    // handled.
    const closing = last.tasks.closeAll().catch((error) => log.info('the service still counts guests', { error }))
    // If closing takes 5 seconds, signing out goes on after 3 while closing continues. The timer
    // is unreferenced, so it doesn't keep the process alive.
    await Promise.race([closing, wait(LAST_WORD_MS, undefined, { ref: false })])
  })
  accounts.onOwnerOpened(() =>
    readySteps.add('shared tasks', async () => {
      // The link is tested first, so without one nothing of the owner's is looked up.
      const isThere = async () => isLinked() && sharesSessions(core, captureOwner())
      await whenThere(isThere, load, async () => (await link()).begin())
    }),
  )
}
