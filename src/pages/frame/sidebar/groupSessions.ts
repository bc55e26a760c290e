import { folderOfProject, projectKeyComparisonKey } from '@marnu/maker-shared/projectKeys'
import type { SessionRow } from '@marnu/maker-shared/sessionRecords'
import { shortestNames } from '../../common/shortestNames'
import type { LinkedComputer } from '../../stores/devices/LinkedDevices'
import type { ArrangementState } from './arrangement'
import { projectKeyOf } from './projectKeyOf'

export interface SessionGroup {
  /** The project's key, when it is one. */
  readonly key: string
  readonly kind: 'pinned' | 'project' | 'dialogues' | 'all' | 'computer'
  /** Where its sessions live, if not on this computer. */
  readonly computer?: LinkedComputer | undefined
  /** The folder of a project. */
  readonly directory: string
  /** The user's name of it, or its last part; with as much before it as tells it from others of the same name. */
  readonly name: string
  readonly isPinned: boolean
  readonly sessions: readonly SessionRow[]
}

export type ArrangedProjects = Omit<ArrangementState, 'isLoaded' | 'tags' | 'tagsElsewhere' | 'tagIds'>

interface GroupingOptions {
  readonly isFlat?: boolean
  /** One list for each computer, without projects. */
  readonly isByComputer?: boolean
  /** Given where there are other computers. */
  readonly computerOf?: (sessionId: string) => LinkedComputer | undefined
  /** Such a session stands there although its project was removed from the sidebar. */
  readonly callsUser?: (sessionId: string) => boolean
}

/** By this name the order of pins knows a session. */
export const pinOfSession = (sessionId: string): string => `session:${sessionId}`

/**
 * Sessions by project folder, those without one together. Groups stand in the order of their first session, registered
 * projects without one after them; or all in the user's own order. Pinned sessions come before all, then pinned projects.
 */
export function groupSessions(
  rows: readonly SessionRow[],
  arranged: ArrangedProjects,
  options: GroupingOptions = {},
): readonly SessionGroup[] {
  const { isFlat = false, isByComputer = false, computerOf = () => undefined } = options
  const groups = projectsOf(rows, arranged, options)
  if (!isFlat && !isByComputer) return groups
  const [pinned, others] = [
    groups.filter(({ kind }) => kind === 'pinned'),
    groups.filter(({ kind }) => kind !== 'pinned'),
  ]
  const listed = new Set(others.flatMap(({ sessions }) => sessions))
  const sessions = rows.filter((row) => listed.has(row))
  if (isByComputer) return [...pinned, ...computersOf(sessions, computerOf)]
  const all: SessionGroup = { key: 'all', kind: 'all', directory: '', name: '', isPinned: false, sessions }
  return sessions.length ? [...pinned, all] : pinned
}

/** This computer first, the others by their names. */
function computersOf(
  rows: readonly SessionRow[],
  computerOf: (sessionId: string) => LinkedComputer | undefined,
): readonly SessionGroup[] {
  const groups = new Map<string, SessionGroup & { readonly sessions: SessionRow[] }>()
  for (const row of rows) {
    const computer = computerOf(row.id)
    const key = `computer:${computer?.deviceId ?? ''}`
    const group = groups.get(key)
    const base = { kind: 'computer', directory: '', name: computer?.name ?? '', isPinned: false } as const
    if (group) group.sessions.push(row)
    else groups.set(key, { ...base, key, sessions: [row], computer })
  }
  return [...groups.values()].sort((a, b) => (!a.name ? -1 : !b.name ? 1 : a.name.localeCompare(b.name)))
}

interface FoundGroup {
  readonly key: string
  readonly directory: string
  readonly computer?: LinkedComputer | undefined
  /** The SSH host on which the folder lies. */
  readonly host?: string | undefined
  readonly sessions: SessionRow[]
}

function projectsOf(
  rows: readonly SessionRow[],
  arranged: ArrangedProjects,
  { callsUser = () => false, computerOf }: GroupingOptions,
): readonly SessionGroup[] {
  const groups = new Map<string, FoundGroup>()
  const hidden = new Set(arranged.hiddenProjectKeys.map(projectKeyComparisonKey))
  const projectKeys = new Map<string, string>()
  for (const row of rows) {
    if (row.pinnedAt) continue
    const directory = row.workspaceKind === 'project' ? row.workingDir : ''
    const computer = computerOf?.(row.id)
    const { remoteHostId: host } = row
    const place = JSON.stringify([computer?.deviceId, host, directory])
    const key = projectKeys.get(place) ?? keyOf(directory, arranged, computer, host)
    projectKeys.set(place, key)
    const identity = projectKeyComparisonKey(key)
    if (hidden.has(identity) && !callsUser(row.id)) continue
    const group = groups.get(identity)
    if (group) group.sessions.push(row)
    else
      groups.set(identity, {
        ...{ key, computer, host },
        directory: isDialogues(key) ? '' : folderOfProject(key),
        sessions: [row],
      })
  }
  for (const registered of arranged.registeredProjectKeys) {
    const key = projectKeyOf(folderOfProject(registered), arranged) ?? registered
    const identity = projectKeyComparisonKey(key)
    if (hidden.has(identity) || groups.has(identity)) continue
    groups.set(identity, { key, directory: folderOfProject(key), sessions: [] })
  }
  const found = [...groups.values()]
  // Two folders on two computers are told apart by these.
  const names = new Map(
    [...new Set(found.map(placeOf))].map((place) => {
      const folders = found.filter((group) => placeOf(group) === place).map(({ directory }) => directory)
      return [place, shortestNames(folders)] as const
    }),
  )
  const nameOf = (group: FoundGroup) => {
    const name = names.get(placeOf(group))?.(group.directory) ?? ''
    return group.host ? `${name} · ${group.host}` : name
  }
  const pinRank = ranksOf(arranged.pinnedOrder)
  const listed = [...groups].map(
    ([identity, group]): SessionGroup => ({
      ...group,
      kind: group.directory ? 'project' : 'dialogues',
      name: arranged.aliases.get(identity) ?? nameOf(group),
      isPinned: pinRank.has(identity),
    }),
  )
  return [...pinnedSessions(rows, pinRank), ...inOrder(listed, pinRank, arranged)]
}

const DIALOGUES = 'dialogues'
const isDialogues = (key: string) => key.startsWith(DIALOGUES)

const placeOf = ({ computer, host }: FoundGroup) => computer ?? host

const keyOf = (
  directory: string,
  arranged: ArrangedProjects,
  computer: LinkedComputer | undefined,
  host: string | undefined,
): string =>
  (directory && projectKeyOf(directory, arranged, computer?.deviceId, host)) ||
  (computer ? `${DIALOGUES}:${computer.deviceId}` : DIALOGUES)

/** In the order that the user gave them; what was pinned since then stands above, the latest pin first. */
function pinnedSessions(rows: readonly SessionRow[], ranks: ReadonlyMap<string, number>): readonly SessionGroup[] {
  const rankOf = ({ id }: SessionRow) => ranks.get(pinOfSession(id)) ?? -1
  const sessions = rows
    .filter((row) => row.pinnedAt)
    .sort((a, b) => rankOf(a) - rankOf(b) || (String(a.pinnedAt) < String(b.pinnedAt) ? 1 : -1))
  return sessions.length ? [{ key: 'pinned', kind: 'pinned', directory: '', name: '', isPinned: false, sessions }] : []
}

function inOrder(
  groups: readonly SessionGroup[],
  pinRank: ReadonlyMap<string, number>,
  { projectOrder, manualProjectOrder }: ArrangedProjects,
): readonly SessionGroup[] {
  const ownRank = ranksOf(projectOrder === 'custom' ? manualProjectOrder : [])
  const last = Number.MAX_SAFE_INTEGER
  const rankOf = ({ key, kind, isPinned }: SessionGroup): readonly [number, number] => {
    const identity = projectKeyComparisonKey(key)
    if (isPinned) return [0, pinRank.get(identity) ?? last]
    // In an order of the user's own, projects stand before all else, and new ones after those that have a place.
    return projectOrder === 'custom' && kind !== 'project' ? [2, 0] : [1, ownRank.get(identity) ?? last]
  }
  const ranks = new Map(groups.map((group) => [group, rankOf(group)]))
  const compare = (a: SessionGroup, b: SessionGroup) => {
    const [left = [0, 0], right = [0, 0]] = [ranks.get(a), ranks.get(b)]
    return left[0] - right[0] || left[1] - right[1]
  }
  return groups.toSorted(compare)
}

function ranksOf(order: readonly string[]): ReadonlyMap<string, number> {
  return new Map(order.map((entry, rank) => [projectKeyComparisonKey(entry), rank]))
}
