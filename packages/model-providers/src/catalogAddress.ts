/*
 * Chooses the address from which the catalog is fetched. An explicit url wins over a base address,
 * and only the catalog API path gets the registry query parameters.
 */
import { withoutTrailingSlashes } from './addresses'
import { REGISTRY_SCHEMA_VERSION } from './registry'

const CATALOG_API_PATH = '/api/model-catalog/catalog'

/** Where the catalog is fetched; nothing when no address is configured. */
export function resolveCatalogUrl(source: { readonly url?: string; readonly baseUrl?: string }): string | undefined {
  const base = withoutTrailingSlashes(source.baseUrl?.trim() ?? '')
  const address = source.url?.trim() || (base && `${base}${CATALOG_API_PATH}`)
  if (!address) return undefined
  const url = new URL(address)
  // Any other path, such as that of a static file, is returned without added parameters.
  if (!url.pathname.endsWith(CATALOG_API_PATH)) return address
  url.searchParams.set('registrySchemaVersion', String(REGISTRY_SCHEMA_VERSION))
  url.searchParams.set('registryMedia', '1')
  url.searchParams.set('registryLocalRuntimes', '1')
  return url.href
}
