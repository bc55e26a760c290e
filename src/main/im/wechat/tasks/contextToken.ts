/*
 * Encrypts the token that an answer needs and reads it back, bound to one login epoch and one
 * task. Both directions build the same additional data from these two ids, so a stored context
 * only opens with the key and the ids that it was made with.
 */
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import type { TransactionArgs } from '../../../localDb'

/** What an answer to a message needs, as the database holds it. */
export type StoredContext = TransactionArgs<'wechatCommitPollBatch'>['messages'][number]['context']

const CIPHER = 'aes-256-gcm'
const KEY_BYTES = 32
const NONCE_BYTES = 12
const TAG_BYTES = 16

export class WechatContextCryptoError extends Error {
  override readonly name = 'WechatContextCryptoError'
}

/** For the secret store. */
export const createDataKey = (): string => randomBytes(KEY_BYTES).toString('base64')

/**
 * Only the decoded length counts, since Node's decoder skips characters that aren't Base64.
 */
export const isDataKey = (text: string): boolean => Buffer.from(text, 'base64').length === KEY_BYTES

export function readDataKey(text: string): Buffer {
  if (!isDataKey(text)) throw new WechatContextCryptoError('The data key is not one.')
  return Buffer.from(text, 'base64')
}

/** It can be read for this message alone: one that was moved to another one in the database answers nobody. */
export function encryptWechatContextToken(
  token: string,
  key: Uint8Array,
  bindingEpoch: string,
  taskId: string,
): StoredContext {
  if (!token) throw new WechatContextCryptoError('Context token is empty.')
  // GCM loses its protection when a nonce repeats under one key, so each call draws a new one.
  const nonce = randomBytes(NONCE_BYTES)
  const cipher = createCipheriv(CIPHER, key, nonce, { authTagLength: TAG_BYTES })
  cipher.setAAD(placeOf(bindingEpoch, taskId))
  const ciphertext = Buffer.concat([cipher.update(token, 'utf8'), cipher.final()])
  const text = (part: Buffer) => part.toString('base64')
  return { nonce: text(nonce), ciphertext: text(ciphertext), tag: text(cipher.getAuthTag()) }
}

export function decryptWechatContextToken(
  stored: StoredContext,
  key: Uint8Array,
  bindingEpoch: string,
  taskId: string,
): string {
  try {
    const [nonce, tag] = [stored.nonce, stored.tag].map((part) => Buffer.from(part, 'base64'))
    if (nonce?.length !== NONCE_BYTES || tag?.length !== TAG_BYTES) throw new Error('another length')
    const decipher = createDecipheriv(CIPHER, key, nonce, { authTagLength: TAG_BYTES })
    decipher.setAAD(placeOf(bindingEpoch, taskId)).setAuthTag(tag)
    // `final` throws when the tag doesn't fit, so the text from `update` is never returned
    // unchecked.
    return decipher.update(stored.ciphertext, 'base64', 'utf8') + decipher.final('utf8')
  } catch (cause) {
    throw new WechatContextCryptoError('Stored WeChat context could not be decrypted.', { cause })
  }
}

/**
 * The JSON array keeps the ids apart: "a" with "bc" and "ab" with "c" would be the same text if
 * merely joined.
 */
const placeOf = (bindingEpoch: string, taskId: string) => Buffer.from(JSON.stringify([bindingEpoch, taskId]))
