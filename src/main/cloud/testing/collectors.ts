import { constants, createDecipheriv, generateKeyPairSync, privateDecrypt } from 'node:crypto'
import { parseJsonRecord } from '@marnu/maker-shared/records'
import type { AskedRequest, Realm, Routes } from './state'

const KEY_VERSION = '7'

/** Where the app could report to: the heartbeat, the usage statistics, the log store. All that comes is in the cloud's requests. */
export function collectors(urls: Readonly<Partial<Record<Realm, string>>>) {
  const kept: Routes[string] = () => ({ body: {} })
  const routes: Routes = {
    'POST /heartbeat': kept,
    'POST /analytics': kept,
    'POST /logstores/:store/track': kept,
  }
  let keys: ReturnType<typeof makeKeys> | undefined
  const base = () => urls.global ?? urls.cn ?? ''
  return {
    routes,
    /** For an app that may report to all of them. The log store has a name of its own, to which a proxy has to lead. */
    environment(): Readonly<Record<string, string>> {
      keys ??= makeKeys()
      const usage = { address: `${base()}/analytics`, appId: 'marnu-test', publicKey: keys.publicKey }
      return {
        TOVRA_ANALYTICS: JSON.stringify({ ...usage, keyVersion: KEY_VERSION }),
        TOVRA_LOG_TARGET: JSON.stringify({
          region: 'test',
          project: 'marnu-logs',
          logstore: 'client',
          endpointHost: 'cn-test.log.aliyuncs.com',
        }),
      }
    },
    /** For a host in this process: the log store's name leads here, too. */
    fetch: (async (input, init) => {
      const { hostname, pathname } = new URL(String(input))
      return fetch(hostname.endsWith('.log.aliyuncs.com') ? `${base()}${pathname}` : input, init)
    }) as typeof globalThis.fetch,
    /** What a usage report says, for the owner of the private key. */
    readUsage({ body }: Pick<AskedRequest, 'body'>): Readonly<Record<string, unknown>> | undefined {
      const { pkv, ekey, payload } = body
      if (pkv !== KEY_VERSION || !keys) return undefined
      const { RSA_NO_PADDING: padding } = constants
      // Node takes the padding of such keys no more away by itself: 0, 2, random bytes, 0.
      const padded = privateDecrypt({ key: keys.privateKey, padding }, Buffer.from(String(ekey), 'base64'))
      const decipher = createDecipheriv('aes-256-ecb', padded.subarray(padded.indexOf(0, 2) + 1), null)
      return parseJsonRecord(decipher.update(String(payload), 'base64', 'utf8') + decipher.final('utf8'))
    },
  }
}

const makeKeys = () =>
  generateKeyPairSync('rsa', {
    modulusLength: 2048,
    publicKeyEncoding: { type: 'spki', format: 'pem' },
    privateKeyEncoding: { type: 'pkcs8', format: 'pem' },
  })
