import type { HostBridge } from '@marnu/maker-shared/channels'
import type { Page } from 'playwright-core'
import type { TestCloud } from '../../src/main/cloud/testing'
import { toNextOwner } from './nextOwner'

type Bridge = { readonly hostBridge: HostBridge }

/** Signs in with a mailed code, and waits until the page has begun anew with the data of the account. */
export async function signIn(page: Page, cloud: TestCloud, email: string): Promise<void> {
  await page.evaluate(async (identifier) => {
    const { account } = (globalThis as unknown as Bridge).hostBridge
    await account.initialize()
    await account.login.getState()
    await account.login.act({ type: 'request-code', kind: 'email', identifier })
  }, email)
  const mailed = cloud.state.mailbox.at(-1)?.code ?? ''
  await toNextOwner(page, () =>
    page.evaluate(
      (code) => (globalThis as unknown as Bridge).hostBridge.account.login.act({ type: 'verify-code', code }),
      mailed,
    ),
  )
}
