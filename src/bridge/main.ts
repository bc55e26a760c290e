import { hostChannels } from '@marnu/maker-shared/channels'
import { watchBrowserHabits } from './browserHabits'
import { HostConnection } from './connection'
import { buildHostBridge } from './hostBridge'
import { reportWindow } from './reportWindow'

/** What the shell puts around this script, which runs before the page's own code. */
declare const marnuWindow: {
  readonly token: string
  readonly windowId: number
  readonly platform: 'darwin' | 'win32' | 'linux'
  readonly appVersion: string
  readonly systemLocale: string
  readonly startValues: Readonly<Record<string, unknown>>
}

const { token, startValues, ...facts } = marnuWindow
// A page that is loaded anew runs this script once more, when the values are old.
const [navigation] = performance.getEntriesByType('navigation') as PerformanceNavigationTiming[]
const connection = new HostConnection(token, navigation?.type === 'navigate' ? startValues : {})

Object.defineProperty(window, 'hostBridge', {
  value: buildHostBridge(hostChannels, connection, facts),
  enumerable: true,
})
reportWindow(connection)
watchBrowserHabits(facts.platform, (address) => connection.send('@open-external', [address]))
