import { createRequire } from 'node:module'
import type { Buses } from './buses'
import { KEY_BYTES } from './cipher'
import type { Programs } from './programs'
import type { DesktopDeps } from './types'

export interface KeyStore {
  /** Null where that can't be told now, because the desktop's bus is missing. */
  isOffered(): Promise<boolean | null>
  /** The key, made on first use. Throws when the store refuses, or holds something else, which stays as it is. */
  readOrCreateKey(signal: AbortSignal): Promise<Uint8Array>
}

const SERVICE = 'org.freedesktop.secrets'
const daemon = { destination: 'org.freedesktop.DBus', path: '/org/freedesktop/DBus', interface: 'org.freedesktop.DBus' }

/** The operating system's store for secrets. */
export function createKeyStore(deps: DesktopDeps, programs: Programs, buses: Buses): KeyStore {
  return {
    async isOffered() {
      if (deps.facts.platform !== 'linux') return true
      const bus = await buses.session()
      if (!bus) return null
      const lists = ['ListNames', 'ListActivatableNames'].map((member) => bus.call({ ...daemon, member }))
      return (await Promise.all(lists)).some(([names]) => Array.isArray(names) && names.includes(SERVICE))
    },
    async readOrCreateKey(signal) {
      const library = createRequire(import.meta.url).resolve('@napi-rs/keyring')
      const args = ['-e', READ_OR_CREATE, library, deps.applicationName, String(KEY_BYTES)]
      const result = await programs.run(process.execPath, args, { signal })
      const key = Buffer.from(result.stdout.toString(), 'hex')
      if (result.code !== 0) throw new Error(result.stderr.match(/^Error: (.*)/m)?.[1] ?? 'the key store refused')
      if (key.length !== KEY_BYTES) throw new Error(`its entry is not a key: ${key.length} bytes`)
      return key
    },
  }
}

/**
 * Runs in a process of its own: the library waits for the key store without letting go, even in its asynchronous
 * form, and a store that asks the user for a password would stop the host, or keep it from ending.
 * Without "secret-service", Linux would fall back to the kernel's key ring, which forgets everything at the next boot.
 * After a first write it waits and reads again: another first start may be writing too, and the last one wins for both.
 */
const READ_OR_CREATE = `
const [library, service, bytes] = process.argv.slice(1)
const { Entry } = require(library)
const entry = new Entry(service, 'encryption-key', { linux: { store: 'secret-service' } })
const print = () => process.stdout.write(Buffer.from(entry.getSecret() ?? []).toString('hex'))
if (entry.getSecret()) print()
else {
  entry.setSecret(require('node:crypto').randomBytes(Number(bytes)))
  setTimeout(print, 200)
}
`
