import path from 'node:path'
import type { RequestChannel } from '@marnu/maker-shared/channels'
import { onTestFinished } from 'vitest'
import type { Shell } from '../../../shell/types'
import { createAccounts } from '../../accounts'
import { createNetwork } from '../../foundation/network'
import { createOwnerCapture } from '../../foundation/ownerWork'
import { type Caller, createRouter } from '../../foundation/router'
import type { DbClient } from '../../localDb/types'
import { createProviders } from '..'

/**
 * Takes the function type out of a channel, so that ask and askFrom check arguments and results
 * against the channel itself.
 */
type Call<C> = C extends RequestChannel<infer F> ? F : never

interface Ground {
  /** Stands for the network. */
  readonly fetch?: typeof globalThis.fetch
  /** Stands for the user's browser. */
  readonly openPage?: (address: string) => Promise<unknown>
  readonly env?: Readonly<Record<string, string>>
  readonly home: string
  readonly encryption: Shell['encryption']
  readonly database: { readonly client: DbClient; close(): void }
}

/** The real subsystem on real files and a real database, asked as a window asks it. */
export async function openProvidersOn<T extends Ground>(ground: T) {
  const { home, encryption, database } = ground
  const accounts = createAccounts({ userDataDir: home, encryption })
  await accounts.enterOwner('local')
  // Gets an empty environment of its own; the ground's env reaches only the providers.
  const network = createNetwork({ userDataDir: home, env: {}, systemProxy: async () => 'DIRECT' })
  const pushes: string[] = []
  // Keeps just the channel name of each push. The list is not emptied by a restart.
  const openWindow = { push: (name: string) => void pushes.push(name) }
  const router = createRouter({
    bridge: { onCall: () => () => {} },
    windows: { all: () => [openWindow] },
  } as unknown as Shell)

  const captureOwner = createOwnerCapture({ accounts, localDb: { getDbClient: () => database.client }, router })

  /** A start of the app; a second one finds what the first one left. */
  async function start() {
    const providers = createProviders({
      userDataDir: home,
      accounts,
      captureOwner,
      localDb: {
        getCurrentDbClientSnapshot: () => ({
          client: database.client,
          clientEpoch: 1,
          userId: accounts.getActiveAppSession().dataOwnerId ?? '',
        }),
      },
      network: ground.fetch ? { ...network, fetch: ground.fetch } : network,
      router,
      openPage: ground.openPage ?? (async () => {}),
      env: ground.env ?? {},
      homeDir: path.join(home, 'home'),
      platform: 'linux',
    })
    await providers.startForOwner(accounts.activeOwnerScopeKey())
    return providers
  }
  let providers = await start()
  // Reads the variable when the test ends, so it disposes the instance of the last restart. The
  // database closes last, after those that use it.
  onTestFinished(() => {
    providers.dispose()
    network.dispose()
    database.close()
  })

  const newWindow = () => ({ kind: 'window', window: { isAlive: () => true, on: () => () => {} } }) as unknown as Caller
  const askFrom = async <C extends RequestChannel>(caller: Caller, channel: C, ...args: Parameters<Call<C>>) =>
    (await router.dispatch(caller, channel.name, args)) as Awaited<ReturnType<Call<C>>>
  const caller = newWindow()
  const ask = <C extends RequestChannel>(channel: C, ...args: Parameters<Call<C>>) => askFrom(caller, channel, ...args)

  return {
    ...ground,
    accounts,
    captureOwner,
    router,
    pushes,
    newWindow,
    askFrom,
    ask,
    // A getter, because restart assigns a new instance; a test that destructures it keeps the old
    // one.
    get providers() {
      return providers
    },
    async restart() {
      // The old instance is disposed before the new one starts, since both use the same router.
      providers.dispose()
      providers = await start()
    },
  }
}
