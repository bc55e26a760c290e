import { type JsonRecord, recordOf } from '@marnu/maker-shared/records'
import { errorText } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'
import { driverEnvironment } from '../driver/process'
import type { SwitchLocation } from './nativeCoach'
import { findComputerUseSwitchTarget, findSystemSettingsWindow, parseMcpResult } from './systemSettings'

const CONNECT_TIMEOUT_MS = 10_000
const LOOK_TIMEOUT_MS = 10_000

/** A driver of its own, by which the guide finds the switch that the user has to touch. */
async function connectSwitchLocator(command: string) {
  const [{ Client }, { StdioClientTransport }] = await Promise.all([
    import('@modelcontextprotocol/sdk/client/index.js'),
    import('@modelcontextprotocol/sdk/client/stdio.js'),
  ])
  const env = Object.fromEntries(
    Object.entries(driverEnvironment()).flatMap(([name, value]) => (value ? [[name, value]] : [])),
  )
  const client = new Client({ name: 'tovra-computer-permission-switch-locator', version: '0.1.0' })
  const session = `tovra-permission-switch-${Date.now()}`
  try {
    const transport = new StdioClientTransport({ command, args: ['mcp'], env, stderr: 'ignore' })
    await client.connect(transport, { timeout: CONNECT_TIMEOUT_MS })
  } catch (error) {
    await client.close().catch(() => undefined)
    throw new Error(`switch locator startup: ${errorText(error)}`)
  }
  const call = async (name: string, args: JsonRecord): Promise<JsonRecord> => {
    const params = { name, arguments: { ...args, session } }
    return parseMcpResult(await client.callTool(params, undefined, { timeout: LOOK_TIMEOUT_MS })) ?? {}
  }
  return { call, close: () => client.close().catch(() => undefined) }
}

type Connection = Awaited<ReturnType<typeof connectSwitchLocator>>

/** Keeps one connection as long as the guide is open. */
export function createSwitchLocator(findCommand: () => Promise<string>, log: Pick<Logger, 'debug'>) {
  let connection: Promise<Connection> | undefined

  function connect(): Promise<Connection> {
    connection ??= findCommand()
      .then(connectSwitchLocator)
      .catch((error) => {
        connection = undefined
        throw error
      })
    return connection
  }

  return {
    /** The guide goes on without it. */
    async locate(): Promise<SwitchLocation> {
      try {
        const { call } = await connect()
        const listing = await call('list_windows', {})
        const settings = findSystemSettingsWindow(listing)
        if (!settings) return { status: 'missing' }
        const { pid, window_id } = settings.window
        const place = { pid, window_id, include_screenshot: false, tree_format: 'elements' }
        const target = findComputerUseSwitchTarget(listing, await call('get_window_state', place))
        const systemWindowBounds = settings.bounds
        return target ? { status: 'found', target, systemWindowBounds } : { status: 'missing', systemWindowBounds }
      } catch (error) {
        log.debug('the switch in the system settings was not found', { error: errorText(error) })
        return { status: 'missing' }
      }
    },
    async readScreen() {
      const { call } = await connect()
      const { width, height } = recordOf(await call('get_screen_size', {}))
      return { x: 0, y: 0, width: Number(width) || 1280, height: Number(height) || 800 }
    },
    close(): void {
      void connection?.then(({ close }) => close()).catch(() => undefined)
      connection = undefined
    },
  }
}

export type SwitchLocator = ReturnType<typeof createSwitchLocator>
