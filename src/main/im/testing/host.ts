import fs from 'node:fs'
import { expect } from 'vitest'
import { createNetwork } from '../../foundation/network'
import { type Service, type SocketService, startServiceProxy } from '../../foundation/network/serviceProxy.testing'
import { makeTestDir } from '../../foundation/testProcesses'
import { silentLogger } from '../../sessions/records.testing'
import { USUAL_BEHAVIOR } from '../behavior'
import type {
  GroupMessage,
  ImCardAction,
  ImConnector,
  ImEvents,
  ImHost,
  ImInboundMessage,
  SecretReading,
} from '../types'
import type { StandIn } from './standIn'

/** A host for one connector. The platform's own names lead to the test. */
export async function testHost(
  services: Readonly<Record<string, Service>>,
  sockets: Readonly<Record<string, SocketService>> = {},
) {
  const proxy = await startServiceProxy(services, sockets)
  const dir = makeTestDir()
  // The directory has to exist first, as the proxy's settings for it name the certificate file
  // that is read just below.
  const { HTTPS_PROXY, NODE_EXTRA_CA_CERTS } = proxy.environment(dir)
  const network = createNetwork({
    userDataDir: dir,
    env: { HTTPS_PROXY: HTTPS_PROXY ?? '' },
    extraCertificates: [fs.readFileSync(NODE_EXTRA_CA_CERTS ?? '', 'utf8')],
  })
  const secrets = new Map<string, string>()
  let notes = ''
  const host: ImHost = {
    secrets: {
      read: (key): SecretReading => {
        const value = secrets.get(key)
        // Compares with undefined, so a stored empty string still counts as a value.
        return value === undefined ? { kind: 'missing' } : { kind: 'value', value }
      },
      // `Map.set` returns the map, so this is true each time.
      write: (key, value) => Boolean(secrets.set(key, value)),
      remove(key) {
        secrets.delete(key)
        return true
      },
    },
    network,
    files: {
      // Nothing is written to disk; the path is made up from the name.
      stage: async ({ fileName: name, mimeType = '' }) => ({
        ...{ kind: 'file', absPath: `/staged/${name}`, mimeType, name, discard: async () => {} },
      }),
    },
    notes: {
      read: () => notes,
      write(text) {
        notes = text
      },
    },
    behavior: () => USUAL_BEHAVIOR,
    onWake: () => () => {},
    // Texts come out as their keys, so tests can compare them without a language.
    t: (key) => key,
    log: silentLogger,
  }
  const messages: ImInboundMessage[] = []
  const heard: GroupMessage[] = []
  const presses: ImCardAction[] = []
  const events: ImEvents = {
    onMessage: async (message) => void messages.push(message),
    onGroupMessage: async (message) => void heard.push(message),
    onCardAction: async (action) => void presses.push(action),
    onChange: () => {},
  }
  return {
    host,
    proxy,
    /** What a connector tells is kept in these lists. */
    events,
    messages,
    heard,
    presses,
    async close() {
      // The network goes first, while the proxy that it uses is still there.
      network.dispose()
      await proxy.close()
    },
  }
}

/** Connects the bot, with its credentials where it has none yet, and makes somebody its owner. */
export async function connectOwned(
  connector: ImConnector,
  { credentials, say }: Pick<StandIn, 'credentials' | 'say'>,
  person = 'ann',
): Promise<void> {
  const soon = { timeout: 20_000, interval: 30 }
  await connector.init()
  // A connector that finds stored credentials in `init` is not idle and keeps them.
  if (connector.getStatus().kind === 'idle') await connector.setUp(credentials)
  await expect.poll(() => connector.getStatus().kind, soon).toBe('connected')
  const { ownerCode } = connector.describe()
  // Without a code nothing is said, and the wait below succeeds only if `person` is already the
  // owner.
  if (ownerCode) say(person, ownerCode)
  await expect.poll(() => connector.describe().ownerId, soon).toBe(person)
}
