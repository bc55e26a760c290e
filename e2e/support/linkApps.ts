import type { HostBridge } from '@marnu/maker-shared/channels'
import type { TestCloud } from '../../src/main/cloud/testing'
import { type RunningApp, until } from './host'
import { signIn } from './signIn'

export interface LinkedApp extends RunningApp {
  readonly deviceId: string
}

/** Signs running apps in with one account, and has them let each other in. */
export async function linkApps(
  cloud: TestCloud,
  apps: readonly RunningApp[],
  email: string,
): Promise<readonly LinkedApp[]> {
  const linked: LinkedApp[] = []
  // One after the other: the newest code in the mailbox is that of the last who asked.
  for (const app of apps) {
    await signIn(app.page, cloud, email)
    const deviceId = await app.page.evaluate(async () => {
      const { account, deviceLink } = (globalThis as unknown as { readonly hostBridge: HostBridge }).hostBridge
      await deviceLink.setRemoteControlEnabled(true)
      return (await account.initialize())?.deviceId ?? ''
    })
    linked.push(Object.assign(app, { deviceId }))
  }
  for (const { deviceId } of linked)
    await until('the device is online', async () => cloud.deviceLink.isOnline(deviceId))
  return linked
}
