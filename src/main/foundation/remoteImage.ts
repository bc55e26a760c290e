import { readBoundedBytes } from './boundedText'

const REMOTE_IMAGE_MAX_BYTES = 20 * 1024 * 1024
const REMOTE_IMAGE_LIMIT_MS = 30_000
const TOO_LARGE = '图片过大,无法下载'

export interface RemoteImage {
  readonly buffer: Buffer
  /** Missing where the server names no type of pictures. */
  readonly mimeType?: string
}

/** A picture that somebody has sent as an address. Whatever the server says of its size, no more is read than may be. */
export async function fetchRemoteImage(
  fetch: typeof globalThis.fetch,
  address: string,
  limitMs: number = REMOTE_IMAGE_LIMIT_MS,
): Promise<RemoteImage> {
  const request = new AbortController()
  const timer = setTimeout(() => request.abort(new Error('the picture takes too long')), limitMs)
  try {
    const response = await fetch(address, { signal: request.signal })
    if (!response.ok) throw new Error(`HTTP ${response.status}`)
    if (!response.body) throw new Error('empty response body')
    const buffer = await readBoundedBytes(response, REMOTE_IMAGE_MAX_BYTES, () => new Error(TOO_LARGE))
    const type = (response.headers.get('content-type') ?? '').split(';')[0]?.trim() ?? ''
    return { buffer, ...(type.startsWith('image/') && { mimeType: type }) }
  } catch (error) {
    // What is still on its way is not waited for.
    request.abort()
    throw error
  } finally {
    clearTimeout(timer)
  }
}
