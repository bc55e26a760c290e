import { createHash } from 'node:crypto'
import path from 'node:path'
import { atomicWriteFileSync, readAtomicFileSync } from '@marnu/host-files/atomicFiles'
import type { ModelCatalog } from '@marnu/maker-shared/modelCatalog'
import { parseCatalogDocument } from '@marnu/model-providers/catalogDocument'
import { selectNewerModelRegistry } from '@marnu/model-providers/registryRevisions'
import { CATALOG_LKG_VERSION } from './limits'

// The newest catalog that was ever accepted from an address, for starts without network.

const catalogScopeHash = (scope: string) => createHash('sha256').update(scope).digest('hex')

export const catalogLkgPath = (directory: string, scope: string) =>
  path.join(directory, `model-catalog-${catalogScopeHash(scope).slice(0, 16)}.json`)

/** Throws when there is a copy that can't be read. */
export function readCatalogLkg(directory: string, scope: string): string | undefined {
  const text = readAtomicFileSync(catalogLkgPath(directory, scope))
  if (text === null) return undefined
  const { version, scopeHash, catalog } = JSON.parse(text) as Readonly<Record<string, unknown>>
  const matches = version === CATALOG_LKG_VERSION && scopeHash === catalogScopeHash(scope)
  return matches && typeof catalog === 'string' ? catalog : undefined
}

/** Answers the catalog that counts: the stored one when it is newer, and then nothing is written. */
export function writeCatalogLkg(directory: string, scope: string, candidate: string): ModelCatalog {
  const next = parseCatalogDocument(JSON.parse(candidate))
  const stored = readStored(directory, scope)
  if (stored && selectNewerModelRegistry(next, stored).fromFallback) return stored
  const envelope = { version: CATALOG_LKG_VERSION, scopeHash: catalogScopeHash(scope), catalog: candidate }
  atomicWriteFileSync(catalogLkgPath(directory, scope), JSON.stringify(envelope))
  return next
}

/** A damaged copy counts as none, or it could never be replaced. */
function readStored(directory: string, scope: string): ModelCatalog | undefined {
  try {
    const text = readCatalogLkg(directory, scope)
    return text === undefined ? undefined : parseCatalogDocument(JSON.parse(text))
  } catch {
    return undefined
  }
}
