const PREFIX = 'local:'

/** The one name of a project folder on this computer, however its path is written. Null for what names none. */
export function normalizeProjectKey(value: unknown): string | null {
  if (typeof value !== 'string') return null
  const path = value.startsWith(PREFIX) ? value.slice(PREFIX.length).trim() : value.trim()
  const isWindowsPath = /^(?:[A-Za-z]:)?[\\/]{2}|^[A-Za-z]:[\\/]/.test(path)
  const directory = isWindowsPath ? path.replaceAll('\\', '/') : path
  let end = directory.length
  while (directory[end - 1] === '/') end--
  const trimmed = directory.slice(0, end)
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

/** Folders without those that lead to the project of an earlier one. `linked`: the keys of each project that has several. */
export function withoutRepeatedProjects(
  folders: readonly string[],
  linked: readonly (readonly string[])[],
): readonly string[] {
  const projects = new Map(
    linked.flatMap((keys, project) => keys.map((key) => [projectKeyComparisonKey(key), project])),
  )
  const seen = new Set<unknown>()
  return folders.filter((folder) => {
    const identity = projectIdentityOf(folder)
    const project = projects.get(identity) ?? identity
    return !seen.has(project) && seen.add(project)
  })
}
