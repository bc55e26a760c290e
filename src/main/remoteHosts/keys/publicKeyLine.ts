import { fingerprintOf } from '../connection/identities'

/** The fingerprint of a public key's line, security keys too; undefined for what is none. */
export function fingerprintPublicKey(line: string): string | undefined {
  const [type = '', encoded = ''] = line.trim().split(/\s+/, 2)
  const key = Buffer.from(encoded, 'base64')
  // The key itself begins with the length of its type, and the type.
  const isWhole = key.length > 4 + type.length && key.readUInt32BE(0) === type.length
  return isWhole && key.toString('latin1', 4, 4 + type.length) === type ? fingerprintOf(key) : undefined
}
