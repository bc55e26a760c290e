import { textOf } from '@marnu/maker-shared/records'
import type { ListedWindow } from './types'

export interface WindowFilter {
  readonly query?: unknown
  readonly workspace_root?: unknown
  readonly process_name?: unknown
  readonly pid?: unknown
  readonly on_screen_only?: unknown
}

export function searchableWindowText(window: ListedWindow): string {
  const { window_id, pid, title, app_name, process, identity } = window
  const known = process && [
    process.pid,
    process.parent_pid,
    process.name,
    process.command,
    process.cwd,
    process.executable,
  ]
  const inferred = identity && [identity.kind, identity.workspace_root, ...identity.labels]
  return [window_id, pid, title, app_name, ...(known ?? []), ...(inferred ?? [])]
    .filter((part) => part !== undefined && part !== null && part !== '')
    .join(' ')
    .toLowerCase()
}

/** One form for all ways to write a path. */
const comparable = (text: string, platform: NodeJS.Platform) =>
  (platform === 'win32' ? text.toLowerCase() : text).replaceAll('\\', '/')

const comparableRoot = (root: string, platform: NodeJS.Platform) =>
  comparable(root, platform).replace(/(?<=[^/])\/{1,100}$/, '')

/** Whether a command line names the folder, or something in it. */
export function commandContainsSameOrChildPath(command: string, root: string, platform = process.platform): boolean {
  const line = comparable(command, platform)
  const wanted = comparableRoot(root, platform)
  if (!line || !wanted) return false
  for (let at = line.indexOf(wanted); at >= 0; at = line.indexOf(wanted, at + 1)) {
    const before = line[at - 1]
    const after = line[at + wanted.length]
    const begins = before === undefined || /[\s"'=]/.test(before)
    if (begins && (after === undefined || /[/\s"']/.test(after))) return true
  }
  return false
}

export function workspaceMatches({ process, identity }: ListedWindow, root: string, platform?: NodeJS.Platform) {
  const system = platform ?? globalThis.process.platform
  const wanted = comparableRoot(root, system)
  const isWithin = (place: string | undefined) => {
    const found = textOf(place) && comparable(String(place), system)
    return Boolean(found && (found === wanted || found.startsWith(`${wanted}/`)))
  }
  return (
    [process?.cwd, process?.executable, identity?.workspace_root].some(isWithin) ||
    commandContainsSameOrChildPath(process?.command ?? '', root, system)
  )
}

/** "Terminal" and "terminal.exe" are the same program, and so is the name that its windows show. */
function isProcessNamed({ process, app_name }: ListedWindow, wanted: string): boolean {
  const plain = (name: unknown) =>
    String(name ?? '')
      .toLowerCase()
      .replace(/\.exe$/, '')
  return [process?.name, app_name].some((name) => plain(name).includes(plain(wanted)))
}

/** `applyDriverSideFilters`: nobody has looked at number and visibility yet. */
export function filterEnrichedWindows(
  windows: readonly ListedWindow[],
  filter: WindowFilter,
  { applyDriverSideFilters = false } = {},
): readonly ListedWindow[] {
  const query = textOf(filter.query)?.trim().toLowerCase()
  const root = textOf(filter.workspace_root)?.trim()
  const name = textOf(filter.process_name)?.trim()
  const pid = Number.isSafeInteger(filter.pid) && Number(filter.pid) > 0 ? filter.pid : undefined
  return windows.filter((window) => {
    if (applyDriverSideFilters && pid !== undefined && window.pid !== pid) return false
    if (applyDriverSideFilters && filter.on_screen_only === true && window.is_on_screen === false) return false
    if (query && !searchableWindowText(window).includes(query)) return false
    if (root && !workspaceMatches(window, root)) return false
    return !name || isProcessNamed(window, name)
  })
}
