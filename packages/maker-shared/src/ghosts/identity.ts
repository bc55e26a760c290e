/**
 * How an installed plug-in is named. An owner can have one plug-in several times: his own copy in the root namespace,
 * and one for each organisation that delivers it. The _key_ of a copy names it everywhere: in stores, requests, paths.
 */

/** Both begin with an underscore, which no plug-in's id can: whatever is sorted by the start of a key stays apart. */
export const NAMESPACES_DIR = '_ns'
export const ROOT_NAMESPACE_DIR = '_root'

export interface PluginIdentity {
  /** An organisation's name in addresses; null for the root namespace. */
  readonly namespace: string | null
  readonly ghostId: string
}

export const isGhostId = (value: unknown): value is string =>
  typeof value === 'string' && /^[a-z0-9][a-z0-9-]{0,31}$/.test(value)

/** Names that only plug-ins of the app's makers have. */
export const isOfficialGhostId = (ghostId: string): boolean => ghostId.startsWith('marnu-')

export const isPluginNamespace = (value: unknown): value is string =>
  typeof value === 'string' && /^[a-z0-9][a-z0-9-]{0,63}$/.test(value)

/** The key of a copy: "_root__notes", "_ns__acme__notes". */
export const ghostKeyOf = ({ namespace, ghostId }: PluginIdentity): string =>
  namespace === null ? `${ROOT_NAMESPACE_DIR}__${ghostId}` : `${NAMESPACES_DIR}__${namespace}__${ghostId}`

/** Its folder below the content root, with "/" between the names. */
export const installPathOf = ({ namespace, ghostId }: PluginIdentity): string =>
  `${NAMESPACES_DIR}/${namespace ?? ROOT_NAMESPACE_DIR}/${ghostId}`

/** Reads a key. A bare id is that of a copy from before there were namespaces, and belongs to the root one. */
export function parseGhostKey(key: unknown): PluginIdentity | null {
  const parts = typeof key === 'string' ? key.split('__') : []
  const ghostId = parts.at(-1)
  if (!isGhostId(ghostId)) return null
  if (parts.length === 1) return { namespace: null, ghostId }
  if (parts.length === 2 && parts[0] === ROOT_NAMESPACE_DIR) return { namespace: null, ghostId }
  const namespace = parts[1]
  return parts.length === 3 && parts[0] === NAMESPACES_DIR && isPluginNamespace(namespace)
    ? { namespace, ghostId }
    : null
}

export const isGhostKey = (value: unknown): value is string => parseGhostKey(value) !== null
