import { createHash } from 'node:crypto'
import fs from 'node:fs'
import { saveBody } from '../../foundation/saveBody'
import type { PackageSource } from './npmRegistry'
import type { PinnedPackage } from './pins'

export interface DownloadOptions {
  readonly fetch: typeof globalThis.fetch
  readonly source: PackageSource
  readonly signal: AbortSignal
  /** The part that has come so far, from 0 to 1; half-way guesses where the size is unknown. */
  readonly onProgress: (part: number) => void
}

/** Fetches a package into a file. It fails, and leaves no file, unless every byte is the one that was pinned. */
export async function downloadPackage(wanted: PinnedPackage, file: string, options: DownloadOptions): Promise<void> {
  const { fetch, source, signal, onProgress } = options
  const { name, version, integrity } = wanted
  const address = `${source.url}/${name}/-/${name.split('/').at(-1)}-${version}.tgz`
  const response = await fetch(address, { signal, headers: source.headers })
  if (!response.ok || !response.body)
    throw new Error(`${name} ${version} could not be fetched: HTTP ${response.status}`)
  const total = Number(response.headers.get('content-length')) || 0
  const separator = integrity.indexOf('-')
  const hash = createHash(integrity.slice(0, separator))
  let loaded = 0
  try {
    await saveBody(response.body, file, {
      flags: 'wx',
      signal,
      onPiece(piece) {
        hash.update(piece)
        loaded += piece.length
        onProgress(total ? Math.min(1, loaded / total) : 0.5)
      },
    })
    if (hash.digest('base64') !== integrity.slice(separator + 1)) {
      throw new Error(`${name} ${version} is not the package that was pinned`)
    }
  } catch (error) {
    fs.rmSync(file, { force: true })
    throw error
  }
}
