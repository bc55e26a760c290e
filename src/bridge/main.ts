import { hostChannels } from '@marnu/maker-shared/channels'
import { watchBrowserHabits } from './browserHabits'
import { HostConnection } from './connection'
import { buildHostBridge, syncChannelsOf } from './hostBridge'
import { reportWindow } from './reportWindow'

/** What the shell puts around this script, which runs before the page's own code. */
declare const marnuWindow: {
  readonly token: string
  readonly windowId: number
  readonly platform: 'darwin' | 'win32' | 'linux'
  readonly appVersion: string
  readonly systemLocale: string
}

const { token, ...facts } = marnuWindow
const connection = new HostConnection(token)
connection.readAhead(syncChannelsOf(hostChannels))

Object.defineProperty(window, 'hostBridge', {
  value: buildHostBridge(hostChannels, connection, facts),
  enumerable: true,
})
reportWindow(connection)
watchBrowserHabits(facts.platform, (address) => connection.send('@open-external', [address]))
