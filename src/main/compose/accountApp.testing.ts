import { onTestFinished } from 'vitest'
import { makeEncryption, makeUserData } from '../accounts/testAccounts'
import { createCloud } from '../cloud'
import { startCloud } from '../cloud/testing'
import { createNetwork } from '../foundation/network'
import { createGateway } from '../gateway'
import { createGatewayAccess } from '../gateway/access'
import { createTestDatabase } from '../localDb/testing/testDatabase'
import { openProvidersOn } from '../providers/testing/openProviders'

export type AccountApp = Awaited<ReturnType<typeof startAccountApp>>

/** The app's part of an account, on the stand-in cloud: sign-in, providers and the gateway's models. */
export async function startAccountApp() {
  const service = await startCloud()
  const home = makeUserData()
  const app = await openProvidersOn({ home, encryption: makeEncryption(), database: await createTestDatabase() })
  const { accounts, router, captureOwner } = app
  const network = createNetwork({
    ...{ userDataDir: home, env: {}, systemProxy: async () => 'DIRECT' },
    ...{ realmManifestBaseUrls: service.urls, buildRealm: 'global' },
  })
  await network.initClientEndpoints()
  const texts = { t: (key: string) => key, getResolvedMainLocale: () => 'en' as const }
  const opened: string[] = []
  const opener = { openExternal: async (address: string) => void opened.push(address) }
  const shell = { dialogs: {}, clipboard: {}, paths: {}, opener }
  const cloud = createCloud({
    loadCodec: async () => undefined,
    accounts,
    network,
    userDataDir: home,
    texts,
    router,
    shell: shell as never,
  })

  const timers = new Set<() => void>()
  let ahead = 0
  const clock = {
    now: () => Date.now() + ahead,
    setTimer: (run: () => void) => {
      timers.add(run)
      return () => void timers.delete(run)
    },
  }
  const log = { debug() {}, info() {}, warn() {}, error() {}, fatal() {} }
  const access = createGatewayAccess({ accounts, providers: app.providers, log })
  const gateway = createGateway({
    ...{ accounts, providers: app.providers, cloud, network, router, captureOwner, access, clock },
  })
  access.firstAnswer.set(gateway.nextAnswer)

  let endStay = () => {}
  cloud.changeOwner.set(async ({ next, commit }) => {
    endStay()
    await commit()
    if (next.kind === 'account') accounts.commitActiveAppSession('cloud', next.ownerId)
    else accounts.commitActiveAppSession(next.kind)
    await app.providers.startForOwner(accounts.activeOwnerScopeKey())
    endStay = next.kind === 'account' ? gateway.beginForOwner() : () => {}
    return 'done'
  })
  onTestFinished(async () => {
    gateway.dispose()
    cloud.dispose()
    network.dispose()
    await service.close()
  })

  return {
    ...{ app, service, accounts, network, router, captureOwner, cloud, gateway, access, opener, opened, log },
    get providers() {
      return app.providers
    },
    ask: app.ask,
    async signIn(email: string): Promise<void> {
      const { login } = (await import('@marnu/maker-shared/channels')).accountChannels.account
      await app.ask(login.getState)
      await app.ask(login.act, { type: 'request-code', kind: 'email', identifier: email })
      const code = service.state.mailbox.at(-1)?.code ?? ''
      const answer = await app.ask(login.act, { type: 'verify-code', code })
      if (!answer.success) throw new Error(answer.code)
    },
    /** Lets time pass: whatever waits is due. */
    passTime(milliseconds: number): void {
      ahead += milliseconds
      const due = [...timers]
      timers.clear()
      for (const run of due) run()
    },
  }
}
