import path from 'node:path'
import { atomicWriteFileSync } from '@marnu/host-files/atomicFiles'
import { readBoundedFileNoFollowSync } from '@marnu/host-files/boundedReads'
import { withoutTrailingSlashes } from '@marnu/model-providers/addresses'

// Each realm publishes the addresses of its services in one small document. A trusted copy of it carries a start
// without network.

export type Realm = 'cn' | 'global'
export type EndpointMap = Readonly<Record<string, string>>

export type FetchTextResult =
  { readonly ok: true; readonly text: string } | { readonly ok: false; readonly detail: string; readonly raw?: string }
/** Never throws. */
export type FetchText = (url: string, timeoutMs: number) => Promise<FetchTextResult>

const MAX_CACHE_FILE_BYTES = 256 * 1024
const FETCH_TIMEOUT_MS = 8000

export interface SavedManifestRequest {
  readonly userDataDir: string
  readonly realm: Realm
  readonly baseUrl: string
  readonly keys: readonly string[]
}

export interface ManifestRequest extends SavedManifestRequest {
  readonly fetchText: FetchText
}

export type ManifestResult =
  | { readonly ok: true; readonly source: 'network' | 'cache'; readonly endpoints: EndpointMap }
  | { readonly ok: false; readonly reason: string }

export async function resolveDesktopEndpointManifest(request: ManifestRequest): Promise<ManifestResult> {
  const { userDataDir, realm, keys } = request
  const sourceUrl = manifestAddress(request.baseUrl)
  if (!sourceUrl) return { ok: false, reason: 'fetch-failed:missing-manifest-base-url' }
  const answer = await request.fetchText(`${sourceUrl}?t=${Date.now()}`, FETCH_TIMEOUT_MS)
  const fresh = answer.ok ? parseManifest(answer.text, realm, keys) : null
  if (answer.ok && fresh) {
    writeEndpointManifestCache(userDataDir, realm, {
      savedAt: new Date().toISOString(),
      sourceUrl,
      manifestText: answer.text,
    })
    return { ok: true, source: 'network', endpoints: fresh }
  }
  const trusted = readSavedEndpoints(request)
  if (trusted) return { ok: true, source: 'cache', endpoints: trusted }
  return { ok: false, reason: answer.ok ? 'invalid-manifest' : `fetch-failed:${answer.detail}` }
}

/** The trusted copy, which counts only for the address that it came from. */
export function readSavedEndpoints({ userDataDir, realm, baseUrl, keys }: SavedManifestRequest): EndpointMap | null {
  const saved = readEndpointManifestCache(userDataDir, realm)
  return saved && saved.sourceUrl === manifestAddress(baseUrl) ? parseManifest(saved.manifestText, realm, keys) : null
}

/** Where a realm publishes its addresses; empty without a base address. */
export function manifestAddress(baseUrl: string): string {
  const base = withoutTrailingSlashes(baseUrl)
  return base && `${base}/endpoint.json`
}

/** Null unless the text is this realm's and every address in it is one. Keys that we don't know are left out. */
function parseManifest(text: string, realm: Realm, keys: readonly string[]): EndpointMap | null {
  let value: unknown
  try {
    value = JSON.parse(text)
  } catch {
    return null
  }
  const { region, endpoints } = (value ?? {}) as { region?: unknown; endpoints?: unknown }
  if (region !== realm || typeof endpoints !== 'object' || endpoints === null) return null
  const known = Object.entries(endpoints).filter(([key]) => keys.includes(key))
  return known.every(([, address]) => address === '' || isAddress(address)) ? Object.fromEntries(known) : null
}

function isAddress(value: unknown): boolean {
  return typeof value === 'string' && URL.canParse(value) && /^(https?|wss?):$/.test(new URL(value).protocol)
}

interface CacheRecord {
  readonly savedAt: string
  readonly sourceUrl: string
  readonly manifestText: string
}

const cacheFile = (userDataDir: string, realm: Realm) => path.join(userDataDir, `client-endpoints-${realm}.json`)

function readEndpointManifestCache(userDataDir: string, realm: Realm): CacheRecord | null {
  try {
    const bytes = readBoundedFileNoFollowSync(cacheFile(userDataDir, realm), MAX_CACHE_FILE_BYTES)
    const { savedAt, sourceUrl, manifestText } = JSON.parse(bytes ? Buffer.from(bytes).toString('utf8') : '{}')
    const texts = [savedAt, sourceUrl, manifestText].every((text) => typeof text === 'string' && text.trim() !== '')
    return texts && !Number.isNaN(Date.parse(savedAt)) ? { savedAt, sourceUrl, manifestText } : null
  } catch {
    return null // Without a readable copy the network alone decides.
  }
}

function writeEndpointManifestCache(userDataDir: string, realm: Realm, record: CacheRecord): boolean {
  const text = JSON.stringify(record, null, 2)
  if (Buffer.byteLength(text) > MAX_CACHE_FILE_BYTES) return false
  try {
    atomicWriteFileSync(cacheFile(userDataDir, realm), text)
    return true
  } catch {
    return false // The copy is only for a later start without network.
  }
}
