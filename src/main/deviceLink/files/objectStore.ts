/*
 * Seals bytes with AES-256-GCM and moves them through the cloud's object store. The server is
 * asked for an address for each upload or download, and the bytes then go straight to or from that
 * address. An upload gives back a key and a secret, and a reader needs both: the key finds the
 * object, the secret opens it. Sizes are checked before anything is unsealed, and removal is left
 * to whoever holds the key.
 */
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import { recordOf, textOf } from '@marnu/maker-shared/records'
import { isSafeUrl } from '@marnu/model-providers/addresses'
import type { ServerApiFetch } from '../../cloud'
import { readBoundedBytes } from '../../foundation/boundedText'
import type { Logger } from '../../foundation/types'
import { failureHint } from './failureHint'
import { REMOVE_REMOTE_TIMEOUT_MS } from './limits'

const OBJECTS_PATH = '/api/device-link/objects'
/**
 * Together they make a sealed object 28 bytes longer than its content: a part of 262,144 bytes is
 * stored as 262,172.
 */
const [NONCE_BYTES, TAG_BYTES] = [12, 16]

export interface ObjectStoreOptions {
  readonly ask: (path: string, options: Omit<Parameters<ServerApiFetch>[1], 'baseUrl'>) => Promise<unknown>
  readonly fetch: typeof globalThis.fetch
  readonly log: Pick<Logger, 'debug' | 'warn'>
}

export type ObjectStore = ReturnType<typeof createObjectStore>

/** The cloud's store, through which parts of files go where no direct line stands. It only gets what is sealed. */
export function createObjectStore({ ask, fetch, log }: ObjectStoreOptions) {
  async function upload(bytes: Uint8Array, signal: AbortSignal): Promise<string> {
    const contentType = 'application/octet-stream'
    const body = { size: bytes.length, ext: 'bin', contentType }
    const wish = recordOf(await ask(OBJECTS_PATH, { method: 'POST', body, signal }))
    const [key, putUrl] = [textOf(wish.key), textOf(wish.putUrl)]
    // Checked before any byte is sent. The redirect setting below makes the request fail rather
    // than follow the store to an address that wasn't checked.
    if (!key || !putUrl || !isSafeUrl(putUrl)) throw new Error('the store gives no place')
    try {
      const answer = await fetch(putUrl, {
        method: 'PUT',
        headers: { 'content-type': contentType },
        body: bytes as Uint8Array<ArrayBuffer>,
        redirect: 'error',
        signal,
      })
      // The body isn't needed, and cancelling it frees the connection, whether or not the upload
      // succeeded.
      await answer.body?.cancel()
      if (!answer.ok) throw new Error(`the store has answered ${answer.status}`)
    } catch (error) {
      // It may have arrived all the same.
      void removeRemote(key)
      throw error
    }
    return key
  }

  /** Null: there is more of it. */
  async function readUpTo(key: string, maxBytes: number, signal?: AbortSignal): Promise<Buffer | null> {
    const options = { method: 'POST', body: { key }, ...(signal && { signal }) } as const
    const getUrl = textOf(recordOf(await ask(`${OBJECTS_PATH}/read`, options)).getUrl)
    if (!getUrl || !isSafeUrl(getUrl)) throw new Error('the store has no such object')
    const answer = await fetch(getUrl, { redirect: 'error', ...(signal && { signal }) })
    // Reading is bounded, so an object that is too large doesn't fill the memory first.
    if (answer.ok) return readBoundedBytes(answer, maxBytes)
    await answer.body?.cancel()
    throw new Error(`the store has answered ${answer.status}`)
  }

  async function downloadToBuffer(key: string, maxBytes: number, signal?: AbortSignal): Promise<Buffer> {
    const found = await readUpTo(key, maxBytes, signal)
    if (!found) throw new Error('the object is larger than it should be')
    return found
  }

  /** Fire and forget. */
  async function removeRemote(key: string): Promise<void> {
    // Failures end in the log and don't reject, so callers can drop the promise.
    try {
      await ask(OBJECTS_PATH, { method: 'DELETE', body: { key }, timeoutMs: REMOVE_REMOTE_TIMEOUT_MS })
      log.debug(`removed key=${key}`)
    } catch (error) {
      log.warn(`removeRemote failed key=${key}: ${failureHint(error)}`)
    }
  }

  return {
    removeRemote,
    /** Nobody reads it who hasn't got the secret, which is for this one object. */
    async uploadSealed(bytes: Uint8Array, signal: AbortSignal): Promise<{ key: string; secret: string }> {
      // Drawn anew for each object, so the same key and nonce don't come together twice, which GCM
      // can't bear.
      const secret = randomBytes(32)
      const nonce = randomBytes(NONCE_BYTES)
      const cipher = createCipheriv('aes-256-gcm', secret, nonce)
      // The order is nonce, content, tag, and unseal cuts at the same places. getAuthTag works
      // only after final, so it has to stand last.
      const sealed = Buffer.concat([nonce, cipher.update(bytes), cipher.final(), cipher.getAuthTag()])
      return { key: await upload(sealed, signal), secret: secret.toString('base64') }
    },
    async readSealed(object: { key: string; secret: string }, size: number, signal: AbortSignal): Promise<Buffer> {
      const whole = size + NONCE_BYTES + TAG_BYTES
      const sealed = await downloadToBuffer(object.key, whole, signal)
      // Too long has already thrown above, so this catches what is too short.
      if (sealed.length !== whole) throw new Error('the object is cut off')
      return unseal(sealed, object.secret)
    },
    /** What a phone has left there, sealed where it says so. Null: it is longer than this. */
    async readRecording(key: string, maxBytes: number, secret?: string): Promise<Buffer | null> {
      // The limit is meant for the content, so a sealed recording may be 28 bytes longer in the
      // store.
      const found = await readUpTo(key, maxBytes + (secret ? NONCE_BYTES + TAG_BYTES : 0))
      return found && secret ? unseal(found, secret) : found
    },
  }
}

function unseal(sealed: Buffer, secret: string): Buffer {
  const decipher = createDecipheriv('aes-256-gcm', Buffer.from(secret, 'base64'), sealed.subarray(0, NONCE_BYTES))
  decipher.setAuthTag(sealed.subarray(-TAG_BYTES))
  // The last 16 bytes are the tag. final throws if it doesn't fit the content and the secret, so
  // changed bytes aren't handed on.
  return Buffer.concat([decipher.update(sealed.subarray(NONCE_BYTES, -TAG_BYTES)), decipher.final()])
}
