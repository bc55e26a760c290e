import fs from 'node:fs'
import { createNetwork } from '../../foundation/network'
import { type Service, type SocketService, startServiceProxy } from '../../foundation/network/serviceProxy.testing'
import { makeTestDir } from '../../foundation/testProcesses'
import { silentLogger } from '../../sessions/records.testing'
import type { ImHost, ImInboundMessage, SecretReading } from '../types'

/** A host for one connector. The platform's own names lead to the test. */
export async function testHost(
  services: Readonly<Record<string, Service>>,
  sockets: Readonly<Record<string, SocketService>> = {},
) {
  const proxy = await startServiceProxy(services, sockets)
  const dir = makeTestDir()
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
        return value === undefined ? { kind: 'missing' } : { kind: 'value', value }
      },
      write: (key, value) => Boolean(secrets.set(key, value)),
      remove(key) {
        secrets.delete(key)
        return true
      },
    },
    network,
    files: {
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
    onWake: () => () => {},
    t: (key) => key,
    log: silentLogger,
  }
  const messages: ImInboundMessage[] = []
  return {
    host,
    proxy,
    messages,
    async close() {
      network.dispose()
      await proxy.close()
    },
  }
}
