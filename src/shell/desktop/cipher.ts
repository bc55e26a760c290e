/*
 * Encrypts a text into one self-contained byte array and opens it again with the same 32-byte key.
 * Each call of seal draws a new initialisation vector, because GCM must not use one twice under
 * the same key.
 */
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'

export const KEY_BYTES = 32
const VERSION = 1
const IV_BYTES = 12
const TAG_BYTES = 16
const HEADER_BYTES = 1 + IV_BYTES + TAG_BYTES

/** Version byte, initialisation vector, tag, then the text under AES-256-GCM. */
export function seal(key: Uint8Array, text: string): Uint8Array {
  const iv = randomBytes(IV_BYTES)
  const cipher = createCipheriv('aes-256-gcm', key, iv)
  const body = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()])
  return Buffer.concat([Buffer.of(VERSION), iv, cipher.getAuthTag(), body])
}

export function unseal(key: Uint8Array, bytes: Uint8Array): string {
  if (bytes[0] !== VERSION || bytes.length < HEADER_BYTES) throw new Error('These bytes are not an encrypted text')
  const decipher = createDecipheriv('aes-256-gcm', key, bytes.subarray(1, 1 + IV_BYTES), { authTagLength: TAG_BYTES })
  decipher.setAuthTag(bytes.subarray(1 + IV_BYTES, HEADER_BYTES))
  // final() throws when the tag doesn't fit the key and bytes, so altered content yields no text.
  return Buffer.concat([decipher.update(bytes.subarray(HEADER_BYTES)), decipher.final()]).toString('utf8')
}
