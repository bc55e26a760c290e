import type { HostBridge } from '@marnu/maker-shared/channels'
import type { TestCloud } from '../../src/main/cloud/testing'
import { type RunningApp, startApp, until } from './app'
import type { AppOptions } from './host'
import { signIn } from './signIn'

export { scriptedDevice as scriptedPhone } from '../../src/main/deviceLink/line/line.testing'

export interface LinkedApp extends RunningApp {
  readonly deviceId: string
}

/** Apps of one account, each with a home of its own, which let each other in. */
export async function linkedApps(
  cloud: TestCloud,
  count: number,
  { email = 'ada@example.com', ...options }: Omit<AppOptions, 'home'> & { readonly email?: string } = {},
): Promise<readonly LinkedApp[]> {
  const env = { ...cloud.environment(), ...options.env }
  const apps = await Promise.all(Array.from({ length: count }, () => startApp({ ...options, env })))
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
