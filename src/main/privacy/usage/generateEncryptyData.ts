import { constants, createCipheriv, publicEncrypt, randomBytes } from 'node:crypto'
import { errorText } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'

/** A payload that only the service can read. */
export interface WrappedPayload {
  /** The version of the public key. */
  readonly pkv: string
  /** The key of the payload, for the owner of the private key. */
  readonly ekey: string
  readonly payload: string
}

interface PayloadKey {
  readonly publicKey?: string
  readonly version?: string
}

/** Wraps the data the way that the service unwraps it. Without a key they are as they were. */
export function generateEncryptyData<T extends object>(
  data: T,
  { publicKey, version }: PayloadKey,
  log: Pick<Logger, 'warn'>,
): T | WrappedPayload {
  if (!publicKey || !version) return data
  try {
    // The key is a text to the service: 32 signs of it are the 32 bytes that AES takes.
    const key = randomBytes(16).toString('hex')
    const cipher = createCipheriv('aes-256-ecb', Buffer.from(key), null)
    const payload = Buffer.concat([cipher.update(JSON.stringify(data), 'utf8'), cipher.final()])
    const ekey = publicEncrypt({ key: publicKey, padding: constants.RSA_PKCS1_PADDING }, Buffer.from(key))
    return { pkv: version, ekey: ekey.toString('base64'), payload: payload.toString('base64') }
  } catch (error) {
    log.warn('加密失败，返回原数据', { error: errorText(error) })
    return data
  }
}
