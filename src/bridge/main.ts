import { hostChannels } from '@marnu/maker-shared/channels'
import { HostConnection, START_MS } from './bridgeConnection'
import { watchBrowserHabits } from './browserHabits'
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
  readonly startValuesFrom: number
}

const { token, startValues, startValuesFrom, ...facts } = marnuWindow
// A page that is loaded anew, by the user or after a crash, runs this script once more, when the values are old.
const [navigation] = performance.getEntriesByType('navigation') as PerformanceNavigationTiming[]
const isFirstLoad = navigation?.type === 'navigate' && Date.now() - startValuesFrom < START_MS
const connection = new HostConnection(token, isFirstLoad ? startValues : {})

Object.defineProperty(window, 'hostBridge', {
  value: buildHostBridge(hostChannels, connection, facts),
  enumerable: true,
})
reportWindow(connection)
watchBrowserHabits(facts.platform, (address) => connection.send('@open-external', [address]))
