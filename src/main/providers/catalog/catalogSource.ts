/*
 * Finds out where the catalog document is to come from and gets its text, leaving the parsing to
 * the caller. The source names a local file, an address or neither, and the caller picks the
 * matching reader from that.
 */
import fs from 'node:fs/promises'
import { resolveCatalogUrl } from '@marnu/model-providers/catalogAddress'
import { readBoundedText } from '../../foundation/boundedText'
import { timeLimit } from '../../foundation/timeLimit'
import { DEFAULT_REMOTE_CATALOG_BUDGET_MS, MAX_CATALOG_BYTES } from './limits'

export interface CatalogSource {
  /** A catalog file that is read in place of the network. */
  readonly localPath?: string
  readonly url?: string
  readonly remoteBudgetMs: number
}

export interface CatalogSourceOptions {
  readonly env: Readonly<Record<string, string | undefined>>
  /** The address of the maker's service; empty in a build without one. */
  readonly modelAccessApiBaseUrl: () => string
}

export function buildSource({ env, modelAccessApiBaseUrl }: CatalogSourceOptions): CatalogSource {
  const remoteBudgetMs = DEFAULT_REMOTE_CATALOG_BUDGET_MS
  // The order matters: a local file wins even when fetching is switched off, and the switch wins
  // over an explicit address.
  if (env.TOVRA_MODELS_PATH) return { localPath: env.TOVRA_MODELS_PATH, remoteBudgetMs }
  if (env.TOVRA_DISABLE_MODELS_FETCH === '1') return { remoteBudgetMs }
  const explicit = env.TOVRA_MODELS_URL
  const url = resolveCatalogUrl(explicit ? { url: explicit } : { baseUrl: modelAccessApiBaseUrl() })
  return { ...(url ? { url } : {}), remoteBudgetMs }
}

export const readCatalogFile = (path: string) => fs.readFile(path, 'utf8')

export async function fetchText(
  fetch: typeof globalThis.fetch,
  url: string,
  timeoutMs: number,
  stopped: AbortSignal,
): Promise<string> {
  const timeout = timeLimit(timeoutMs)
  const aborter = new AbortController()
  try {
    const signal = AbortSignal.any([timeout, stopped, aborter.signal])
    const response = await fetch(url, { headers: { 'Cache-Control': 'no-cache' }, signal })
    if (response.status !== 200) throw new Error(`catalog fetch HTTP ${response.status}`)
    return await readBoundedText(response, MAX_CATALOG_BYTES)
  } catch (error) {
    // Once time has run out, whatever error the abort caused is told as a timeout.
    if (timeout.aborted) throw new Error(`catalog fetch timeout: ${url}`)
    throw error
  } finally {
    // Cancels a body that was not read to its end, as after a refused status.
    aborter.abort()
  }
}
