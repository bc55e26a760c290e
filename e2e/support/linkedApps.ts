import type { TestCloud } from '../../src/main/cloud/testing'
import { startApp } from './app'
import type { AppOptions } from './host'
import { type LinkedApp, linkApps } from './linkApps'

export { scriptedDevice as scriptedPhone } from '../../src/main/deviceLink/line/line.testing'

export type { LinkedApp } from './linkApps'

/** Apps of one account, each with a home of its own, which let each other in. */
export async function linkedApps(
  cloud: TestCloud,
  count: number,
  {
    email = 'ada@example.com',
    displays = [],
    ...options
  }: Omit<AppOptions, 'home'> & {
    readonly email?: string
    /** For apps that are not to be seen on the same one. */
    readonly displays?: readonly string[]
  } = {},
): Promise<readonly LinkedApp[]> {
  const env = { ...cloud.environment(), ...options.env }
  const apps = await Promise.all(
    Array.from({ length: count }, (_, index) => {
      const display = displays[index]
      return startApp({ ...options, env: display === undefined ? env : { ...env, DISPLAY: display } })
    }),
  )
  return linkApps(cloud, apps, email)
}
