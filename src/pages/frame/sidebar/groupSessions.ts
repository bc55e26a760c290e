import { projectFolderOf } from '@marnu/maker-shared/managedWorktrees'
import type { SessionRow } from '@marnu/maker-shared/sessionRecords'

export interface SessionGroup {
  readonly key: string
  readonly kind: 'pinned' | 'project' | 'dialogues'
  /** The folder of a project. */
  readonly directory: string
  /** Its last part; with as much before it as tells it from others of the same name. */
  readonly name: string
  readonly sessions: readonly SessionRow[]
}

/**
 * Sessions by project folder, those without one together. Groups stand in the order of their first session, so that a
 * list with the newest first gives groups with the newest first. Pinned ones come before all, the latest pin first.
 */
export function groupSessions(rows: readonly SessionRow[]): readonly SessionGroup[] {
  const groups = new Map<string, { kind: SessionGroup['kind']; directory: string; sessions: SessionRow[] }>()
  const pinned = rows.filter((row) => row.pinnedAt).sort((a, b) => (String(a.pinnedAt) < String(b.pinnedAt) ? 1 : -1))
  if (pinned.length) groups.set('pinned', { kind: 'pinned', directory: '', sessions: pinned })
  for (const row of rows) {
    if (row.pinnedAt) continue
    const directory =
      row.workspaceKind === 'project' ? projectFolderOf(row.workingDir).replace(/(?<=.)[/\\]+$/, '') : ''
    const key = directory ? `project:${directory}` : 'dialogues'
    const group = groups.get(key)
    if (group) group.sessions.push(row)
    else groups.set(key, { kind: directory ? 'project' : 'dialogues', directory, sessions: [row] })
  }
  const directories = [...groups.values()].map(({ directory }) => partsOf(directory))
  return [...groups].map(([key, group]) => ({ key, ...group, name: shortestName(group.directory, directories) }))
}

function shortestName(directory: string, all: readonly (readonly string[])[]): string {
  const parts = partsOf(directory)
  for (let count = 1; count < parts.length; count++) {
    const name = parts.slice(-count).join('/')
    // The one is the directory itself.
    if (all.filter((other) => other.slice(-count).join('/') === name).length === 1) return name
  }
  return directory
}

function partsOf(directory: string): readonly string[] {
  return directory.split(/[/\\]/).filter(Boolean)
}
