import { createCipheriv, createDecipheriv, createHash, randomBytes } from 'node:crypto'
import { readBoundedBytes } from '../../../foundation/boundedText'
import { CDN_FALLBACK_ORIGIN, requireTencentMediaUrl } from './addresses'
import { WechatIlinkError } from './ilinkError'
import type { InboundMedia } from './messages'

// Files lie encrypted where the service keeps them, each with a key of its own that stands in the message.

export const WECHAT_MEDIA_MAX_BYTES = 5 * 1024 * 1024
const BLOCK_BYTES = 16
/** A whole block more, when the last one was full. */
const WECHAT_MEDIA_CIPHERTEXT_MAX_BYTES = WECHAT_MEDIA_MAX_BYTES + BLOCK_BYTES
const CIPHER = 'aes-128-ecb'

type Fetch = typeof globalThis.fetch

export function downloadUrlFor({ downloadUrl, encryptedQuery }: InboundMedia): URL {
  if (downloadUrl) return requireTencentMediaUrl(downloadUrl, 'iLink media download URL')
  if (!encryptedQuery.trim()) {
    throw new WechatIlinkError('PROTOCOL_ERROR', 'iLink media omitted its download reference.')
  }
  return cdnAddress('download', { encrypted_query_param: encryptedQuery })
}

export function parseAesKey({ aesKeyHex, aesKeyBase64 }: InboundMedia): Buffer {
  if (aesKeyHex && isHexKey(aesKeyHex)) return Buffer.from(aesKeyHex, 'hex')
  if (!aesKeyBase64) throw new WechatIlinkError('PROTOCOL_ERROR', 'iLink media omitted its AES key.')
  const key = Buffer.from(aesKeyBase64, 'base64')
  if (key.length === BLOCK_BYTES) return key
  const digits = key.toString('latin1')
  if (isHexKey(digits)) return Buffer.from(digits, 'hex')
  throw new WechatIlinkError('PROTOCOL_ERROR', 'iLink media AES key has an invalid encoding.')
}

const isHexKey = (text: string) => /^[\da-f]{32}$/i.test(text)

export async function downloadWechatMedia(media: InboundMedia, fetch: Fetch, signal: AbortSignal): Promise<Buffer> {
  const response = await fetch(downloadUrlFor(media), { redirect: 'manual', signal })
  if (!response.ok) await failHttp('download', response)
  const tooLong = () => new WechatIlinkError('BAD_RESPONSE', 'iLink media exceeded the size limit.')
  const plaintext = decrypt(media, await readBoundedBytes(response, WECHAT_MEDIA_CIPHERTEXT_MAX_BYTES, tooLong))
  const { length } = plaintext
  const hasWrongLength = media.kind === 'file' && media.byteLength !== undefined && media.byteLength !== length
  if (!length || length > WECHAT_MEDIA_MAX_BYTES || hasWrongLength) {
    throw new WechatIlinkError('PROTOCOL_ERROR', 'iLink media plaintext size did not match its metadata.')
  }
  if (media.md5Hex && media.md5Hex.toLowerCase() !== md5(plaintext)) {
    throw new WechatIlinkError('PROTOCOL_ERROR', 'iLink media checksum did not match its metadata.')
  }
  return plaintext
}

function decrypt(media: InboundMedia, ciphertext: Buffer): Buffer {
  try {
    const decipher = createDecipheriv(CIPHER, parseAesKey(media), null)
    return Buffer.concat([decipher.update(ciphertext), decipher.final()])
  } catch (cause) {
    throw new WechatIlinkError('PROTOCOL_ERROR', 'iLink media decryption failed.', false, { cause })
  }
}

export interface PreparedUpload {
  readonly aesKey: Buffer
  readonly aesKeyHex: string
  readonly ciphertext: Buffer
  /** By which the service knows the file. */
  readonly fileKey: string
  readonly md5Hex: string
}

export function prepareWechatUpload(plaintext: Uint8Array): PreparedUpload {
  if (!plaintext.length || plaintext.length > WECHAT_MEDIA_MAX_BYTES) {
    throw new WechatIlinkError('PROTOCOL_ERROR', 'WeChat outbound media must be between 1 byte and 5 MB.')
  }
  const aesKey = randomBytes(BLOCK_BYTES)
  const cipher = createCipheriv(CIPHER, aesKey, null)
  return {
    aesKey,
    aesKeyHex: aesKey.toString('hex'),
    ciphertext: Buffer.concat([cipher.update(plaintext), cipher.final()]),
    fileKey: randomBytes(16).toString('hex'),
    md5Hex: md5(plaintext),
  }
}

interface CiphertextUpload {
  readonly uploadFullUrl?: string | undefined
  readonly uploadParam?: string | undefined
  readonly fileKey: string
  readonly ciphertext: Uint8Array
}

/** Answers what the message needs to name the file. */
export async function uploadWechatCiphertext(
  { uploadFullUrl, uploadParam, fileKey, ciphertext }: CiphertextUpload,
  fetch: Fetch,
  signal: AbortSignal,
): Promise<string> {
  const response = await fetch(uploadAddress(uploadFullUrl?.trim(), uploadParam, fileKey), {
    method: 'POST',
    headers: { 'Content-Type': 'application/octet-stream' },
    body: Buffer.from(ciphertext),
    redirect: 'manual',
    signal,
  })
  if (response.status !== 200) await failHttp('upload', response)
  await response.body?.cancel()
  const encryptedQuery = response.headers.get('x-encrypted-param')?.trim()
  if (encryptedQuery) return encryptedQuery
  throw new WechatIlinkError('BAD_RESPONSE', 'iLink media upload omitted x-encrypted-param.', true)
}

function uploadAddress(fullUrl: string | undefined, uploadParam: string | undefined, fileKey: string): URL {
  if (fullUrl) return requireTencentMediaUrl(fullUrl, 'iLink media upload URL')
  if (uploadParam?.trim()) return cdnAddress('upload', { encrypted_query_param: uploadParam, filekey: fileKey })
  throw new WechatIlinkError('BAD_RESPONSE', 'iLink omitted its media upload URL.', true)
}

function cdnAddress(what: 'download' | 'upload', parameters: Readonly<Record<string, string>>): URL {
  const address = new URL(`/c2c/${what}`, CDN_FALLBACK_ORIGIN)
  address.search = new URLSearchParams(parameters).toString()
  return address
}

async function failHttp(what: 'download' | 'upload', { status, body }: Response): Promise<never> {
  await body?.cancel()
  throw new WechatIlinkError('HTTP_ERROR', `iLink media ${what} failed with HTTP ${status}.`, status >= 500)
}

const md5 = (bytes: Uint8Array): string => createHash('md5').update(bytes).digest('hex')
