const PREFIX = 'local:'
/** The folder follows the id of a linked device, or of a host that is reached by SSH. */
const ELSEWHERE = /^(device|remote):([^:]*):/

/**
 * The one name of a project folder, however its path is written. Without a prefix it lies on this computer. Null for what
 * names none.
 */
export function normalizeProjectKey(value: unknown): string | null {
  if (typeof value !== 'string') return null
  const key = value.trim()
  const [prefix, kind, machine = ''] = ELSEWHERE.exec(key) ?? []
  if (!prefix) return /^(?:device|remote):/.test(key) ? null : normalizeFolder(key)
  const folder = normalizeFolder(key.slice(prefix.length))
  try {
    const id = decodeURIComponent(machine)
    return id && folder ? `${kind}:${encodeURIComponent(id)}:${folder.slice(PREFIX.length)}` : null
  } catch {
    return null // no id was ever written like this
  }
}

/** The project of a folder on a linked device. */
export const deviceProjectKey = (deviceId: string, folder: string): string | null =>
  normalizeProjectKey(`device:${encodeURIComponent(deviceId)}:${folder}`)

/** The project of a folder on an SSH host. */
export const hostProjectKey = (hostId: string, folder: string): string | null =>
  normalizeProjectKey(`remote:${encodeURIComponent(hostId)}:${folder}`)

/** The folder that a key names, wherever it lies. */
export const folderOfProject = (key: string): string => key.replace(ELSEWHERE, '').replace(/^local:/, '')

function normalizeFolder(value: string): string | null {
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
