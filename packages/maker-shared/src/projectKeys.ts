const PREFIX = 'local:'

/** The one name of a project folder on this computer, however its path is written. Null for what names none. */
export function normalizeProjectKey(value: unknown): string | null {
  if (typeof value !== 'string') return null
  const path = value.startsWith(PREFIX) ? value.slice(PREFIX.length).trim() : value.trim()
  const isWindowsPath = /^(?:[A-Za-z]:)?[\\/]{2}|^[A-Za-z]:[\\/]/.test(path)
  const directory = isWindowsPath ? path.replaceAll('\\', '/') : path
  const trimmed = directory.replace(/\/+$/, '')
  // A root keeps its slash.
  const root = /^[A-Za-z]:$/.test(trimmed) || (!trimmed && directory) ? '/' : ''
  return directory ? PREFIX + trimmed + root : null
}

/** Equal for two keys of one project: Windows doesn't tell letters from capitals. */
export function projectKeyComparisonKey(key: string): string {
  return /^local:(?:[A-Za-z]:\/|\/\/)/.test(key) ? key.toLowerCase() : key
}

/** Equal for all ways to write the folder of one project. */
export const projectIdentityOf = (folder: string): string => projectKeyComparisonKey(normalizeProjectKey(folder) ?? '')
