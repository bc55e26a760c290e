/*
 * Gives the account tests a temporary user-data folder and an AES-256-GCM encryption whose random
 * key lives in memory, so one instance can't decipher what another has enciphered.
 */
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { onTestFinished } from 'vitest'
import type { StringEncryption } from '../../shell/types'

/** A user-data folder that is gone after the test. */
export function makeUserData(): string {
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'marnu-accounts-'))
  onTestFinished(() => fs.rmSync(folder, { recursive: true, force: true, maxRetries: 5 }))
  return folder
}

export function makeEncryption(): StringEncryption & { available: boolean } {
  const secret = randomBytes(32)
  return {
    available: true,
    keyHome: 'key-file',
    isAvailable() {
      // Read from the object at each call, so a test can switch the encryption off midway.
      return this.available
    },
    encrypt(text) {
      const iv = randomBytes(12)
      const cipher = createCipheriv('aes-256-gcm', secret, iv)
      const body = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()])
      // `decrypt` relies on this order: bytes 0 to 11 the nonce, 12 to 27 the tag, then the body.
      return Buffer.concat([iv, cipher.getAuthTag(), body])
    },
    decrypt(bytes) {
      const decipher = createDecipheriv('aes-256-gcm', secret, bytes.subarray(0, 12))
      decipher.setAuthTag(bytes.subarray(12, 28))
      return Buffer.concat([decipher.update(bytes.subarray(28)), decipher.final()]).toString('utf8')
    },
  }
}
