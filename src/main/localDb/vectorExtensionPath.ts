import { getLoadablePath } from 'sqlite-vec'

/** Where the vector extension lies, or undefined on a platform it wasn't built for. */
export function resolveSqliteVecPath(): string | undefined {
  try {
    return getLoadablePath()
  } catch {
    return undefined
  }
}
