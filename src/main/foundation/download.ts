/*
 * Downloads into a part file beside the target, checks its hash and only then renames it. An
 * earlier part is continued with a range request, and redirects are followed by hand so that every
 * address on the way is asked about. A wrong hash removes the part, while one that ran short is
 * left for the next try. The target's folder must exist, since it is listed for old parts.
 */
import { createHash } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import { hostMatches, parseProviderUrl } from '@marnu/model-providers/addresses'
import { saveBody } from './saveBody'

const MAX_REDIRECTS = 5

export interface DownloadRequest {
  readonly address: string
  /** Asked for every address on the way. */
  readonly isAllowed: (address: string) => boolean
  readonly file: string
  readonly size: number
  /** As the official list has it, in hexadecimal digits. */
  readonly sha256: string
}

export interface DownloadTools {
  readonly fetch: typeof globalThis.fetch
  readonly signal: AbortSignal
  /**
   * Gets the bytes there are in total, with those of an earlier try, not the size of the last
   * piece.
   */
  readonly onProgress: (completed: number) => void
  readonly onVerifying?: () => void
}

/** Fetches a file, and goes on where an earlier try has ended. The file is there only when every byte is the right one. */
export async function download(request: DownloadRequest, tools: DownloadTools): Promise<void> {
  const { file, size, sha256 } = request
  const { signal, onProgress, onVerifying } = tools
  if (sizeOf(file) === size) return onProgress(size)
  // Named by the hash too, so that a part of other content isn't continued.
  const partial = `${file}.${sha256.slice(0, 12)}.part`
  removeOtherParts(file, partial)
  if (sizeOf(partial) > size) fs.rmSync(partial)
  // A part of full size isn't fetched again but goes straight to the hash, as when a try ended
  // just before that.
  if (sizeOf(partial) < size) await fetchRest(partial, request, tools)
  onVerifying?.()
  if ((await hashOf(partial, signal)) !== sha256.toLowerCase()) {
    // Left there, it would have the full size, skip the fetch and fail here at each later try.
    fs.rmSync(partial, { force: true })
    throw new Error('the downloaded file is not the one that was published')
  }
  fs.renameSync(partial, file)
}

/** Of an earlier version of the file, which nobody can go on with. */
function removeOtherParts(file: string, partial: string): void {
  const parts = fs.readdirSync(path.dirname(file)).filter((name) => name.endsWith('.part'))
  for (const name of parts) {
    const part = path.join(path.dirname(file), name)
    if (part !== partial && part.startsWith(`${file}.`)) fs.rmSync(part)
  }
}

const sizeOf = (file: string): number => fs.statSync(file, { throwIfNoEntry: false })?.size ?? 0

async function fetchRest(partial: string, request: DownloadRequest, tools: DownloadTools): Promise<void> {
  const { size } = request
  const { signal, onProgress } = tools
  const known = sizeOf(partial)
  const response = await follow(request, tools, known ? { range: `bytes=${known}-` } : {})
  if (!response.ok || !response.body) {
    await response.body?.cancel()
    throw new Error(`the download failed (HTTP ${response.status})`)
  }
  // Only 206 means that the server goes on at the range. With 400 bytes known, a 200 brings the
  // file from its start, so counting begins at 0 and the flag 'w' replaces the part.
  let completed = response.status === 206 ? known : 0
  const flags = completed ? 'a' : 'w'
  onProgress(completed)
  await saveBody(response.body, partial, {
    flags,
    signal,
    onPiece({ length }) {
      completed += length
      if (completed > size) throw new Error('the download is longer than it should be')
      onProgress(completed)
    },
  })
  if (completed < size) throw new Error('the connection was closed before the download was complete')
}

async function follow(
  { address, isAllowed }: DownloadRequest,
  { fetch, signal }: DownloadTools,
  headers: Record<string, string>,
): Promise<Response> {
  let next = address
  // The first address and up to five redirects, so at most six requests.
  for (let hop = 0; hop <= MAX_REDIRECTS; hop++) {
    if (!isAllowed(next)) throw new Error(`nothing is downloaded from ${URL.parse(next)?.host ?? next}`)
    const response = await fetch(next, {
      redirect: 'manual',
      signal,
      headers: { 'user-agent': 'Marnu-Desktop', ...headers },
    })
    const location = response.headers.get('location')
    // A 3xx status without a location goes back as it is, and fetchRest refuses it as not ok.
    if (response.status < 300 || response.status >= 400 || !location) return response
    await response.body?.cancel()
    next = new URL(location, next).href
  }
  throw new Error('the download leads in circles')
}

async function hashOf(file: string, signal: AbortSignal): Promise<string> {
  const hash = createHash('sha256')
  // In pieces of 1 MiB, so that a large file is not held in memory as a whole.
  for await (const chunk of fs.createReadStream(file, { signal, highWaterMark: 1024 * 1024 }))
    hash.update(chunk as Buffer)
  return hash.digest('hex')
}

/** An https address without user name, password and port, in one of these domains. */
export function isHttpsAt(address: string, domains: readonly string[]): boolean {
  const url = parseProviderUrl(address)
  // What can't be parsed is refused as well.
  if (url?.protocol !== 'https:' || url.port) return false
  return domains.some((domain) => hostMatches(url.hostname, domain))
}
