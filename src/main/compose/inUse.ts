/*
 * Tells which features the owner has taken into use, through a set of small looks that read
 * secrets, settings, files or single rows without starting the feature itself. serveInUse
 * registers the service on demand and returns a function that has it look again; features call
 * that after a change.
 */
import { inUseChannels } from '@marnu/maker-shared/channels'
import { AUTH_ACCOUNT_VAULT_KEY, type SecretFiles } from '../accounts'
import { hasCloud } from '../cloud/addresses'
import { hasOwnGhosts } from '../ghosts/inUse'
import { hasReachedHosts } from '../remoteHosts/inUse'
import { isPhoneSetUp } from './android'
import { letsAgentsBrowseAsUser } from './browser'
import { isDriverThere } from './computer'
import type { Core } from './core'
import type { Data } from './data'
import { hasChatBots } from './im'
import { hasSharedMemory } from './memory'
import { createOnDemand } from './onDemand'
import { hasRelay } from './relay'
import { sharesSessions } from './sharedTasks'

/** What the owner has taken into use. Whoever can change that calls the answer. */
export function serveInUse(core: Core, { captureOwner }: Data): () => Promise<void> {
  const { router, accounts, network, log } = core
  const load = async () => {
    const { createInUse } = await import('../inUse')
    return createInUse({
      router,
      captureOwner,
      looks: {
        account: async () => hasCloud(network.getClientEndpointRealmConfig()) && hasAccounts(accounts.secrets),
        schedules: async ({ db }) => Boolean(await db.queryOne('SELECT 1 FROM schedules LIMIT 1')),
        // The folder of the owner's own ghosts is looked at only when no stored key begins with
        // ghost_.
        plugins: async () =>
          accounts.secrets.list().some((key) => key.startsWith('ghost_')) ||
          (await hasOwnGhosts(accounts.ownerScopedUserDataPath())),
        chats: async () => hasChatBots(accounts.secrets) || (await hasRelay(core)),
        sharing: (owner) => sharesSessions(core, owner),
        hosts: () => hasReachedHosts(core.userDataDir),
        voice: async () => core.settings.voiceInput.read().service !== null,
        memory: async () => hasSharedMemory(core),
        async computer() {
          // All three looks start at once and one true is enough: false, true, false gives true.
          // If one of them rejects, the whole answer does.
          const looks = [letsAgentsBrowseAsUser(core), isPhoneSetUp(core), isDriverThere()]
          return (await Promise.all(looks)).includes(true)
        },
      },
    })
  }
  const record = createOnDemand(core)('what is in use', inUseChannels, load, { ofOwner: true })
  // Never rejects: a failed look ends as a warning in the log. Callers rely on that when they drop
  // the promise with void.
  return async () => {
    try {
      await (await record()).lookAgain()
    } catch (error) {
      log.warn('what is in use is not known', error)
    }
  }
}

/** Somebody has signed in once. Whether anybody is still saved is a secret that nobody opens for this. */
const hasAccounts = (secrets: SecretFiles) => !secrets.isAtomicPersistedSecretAbsent(AUTH_ACCOUNT_VAULT_KEY)
