/*
 * Turns the session rows, newest first, into the groups of the sidebar. The rows pass through a
 * fixed chain: filter by tag and computer, sort, hold still under the pointer, then group. Phases
 * change often, so each step takes from them only what it needs, as a joined text or a constant,
 * and its memo holds while that stays the same.
 */
import type { SessionRow } from '@marnu/maker-shared/sessionRecords'
import type { TaskTag } from '@marnu/maker-shared/taskTags'
import { useMemo, useRef } from 'react'
import { useComputers } from '../../common/computers'
import { linkedDevices, sessionPlaces } from '../../host'
import { type SessionPhases, wantsUser } from '../../stores/sessions/sessionActivity'
import { useStore } from '../../ui/useStore'
import { type ArrangementState, allTags, arrangement, tagsOn } from './arrangement'
import { type ArrangedProjects, groupSessions } from './groupSessions'
import { sidebarView, THIS_COMPUTER } from './sidebarView'
import { sortSidebarSessions } from './sortSessions'

/**
 * One constant object, so that a memo that depends on it does not run again.
 */
const noPhases: SessionPhases = {}

/** The sessions as the user has arranged them. */
export function useSessionGroups(newestFirst: readonly SessionRow[], phases: SessionPhases, isPointed: boolean) {
  const arranged = useStore(arrangement)
  const { sortBy, isFlat, isByComputer, computers, tagFilter } = useStore(sidebarView())
  const computerOf = useComputers()
  const { tags, tagsElsewhere, tagIds } = arranged
  // For each session the tags it carries, taken from those known on its own device. They come in
  // the order of that device's list, and ids that are not in it drop out.
  const tagsOf = useMemo(() => {
    const known = { tags, tagsElsewhere }
    const all = [...tagIds].map(([id, own]) => {
      const there = tagsOn(known, sessionPlaces.deviceOf(id))
      return [id, there.filter((tag) => own.includes(tag.id))] as const
    })
    return new Map<string, readonly TaskTag[]>(all)
  }, [tags, tagsElsewhere, tagIds])
  // A tag that is gone filters nothing.
  const filter = useMemo(
    () => allTags({ tags, tagsElsewhere }).flatMap(({ id }) => (tagFilter.includes(id) ? id : [])),
    [tags, tagsElsewhere, tagFilter],
  )
  // Computers that are no longer linked drop out. Without computerOf nobody can tell where a
  // session is, so then no computer filters.
  const places = useMemo(
    () => computers.filter((id) => computerOf && (id === THIS_COMPUTER || isLinked(id))),
    [computers, computerOf],
  )
  const isFiltered = filter.length > 0 || places.length > 0
  // Whoever waits for the user has to be seen, whatever he looks for.
  const waiting = isFiltered ? idsOf(newestFirst, (id) => wantsUser(phases[id])) : ''
  // A row stays when it waits for the user, or when it passes both filters. One tag in common is
  // enough, a filter with nothing chosen lets everything through, and a session without a known
  // computer counts as being on this one.
  const filtered = useMemo(() => {
    if (!isFiltered) return newestFirst
    const ids = new Set(waiting.split(' '))
    const isTagged = (id: string) => !filter.length || tagsOf.get(id)?.some((tag) => filter.includes(tag.id))
    const isThere = (id: string) => !places.length || places.includes(computerOf?.(id)?.deviceId ?? THIS_COMPUTER)
    return newestFirst.filter(({ id }) => ids.has(id) || (isTagged(id) && isThere(id)))
  }, [newestFirst, isFiltered, filter, places, computerOf, tagsOf, waiting])
  // Only the order by priority depends on phases. For the others the constant spares a new sorting
  // whenever a session changes its phase.
  const decisive = sortBy === 'priority' ? phases : noPhases
  const sorted = useMemo(() => sortSidebarSessions(filtered, sortBy, decisive), [filtered, sortBy, decisive])
  const rows = useCalmOrder(sorted, isPointed)
  // Is worked out only while projects are hidden. Otherwise the text stays empty, and a change of
  // phase does not build the groups anew.
  const calling = arranged.hiddenProjectKeys.length ? idsOf(rows, (id) => wantsUser(phases[id])) : ''
  const projects = useArrangedProjects(arranged)
  const groups = useMemo(() => {
    const ids = new Set(calling.split(' '))
    const all = groupSessions(rows, projects, {
      isFlat,
      callsUser: (sessionId) => ids.has(sessionId),
      ...(computerOf && { computerOf, isByComputer }),
    })
    // A filter takes away the groups it has emptied. Without one they stay, so that a project with
    // no sessions keeps its heading.
    return isFiltered ? all.filter(({ sessions }) => sessions.length) : all
  }, [rows, isFiltered, isFlat, isByComputer, computerOf, calling, projects])
  return { rows, groups, tagsOf, isFiltered, computerOf }
}

const isLinked = (deviceId: string) => linkedDevices.find(deviceId) !== undefined

/** As one text, which stays the same while they do. */
const idsOf = (rows: readonly SessionRow[], isMeant: (sessionId: string) => boolean) =>
  rows.flatMap(({ id }) => (isMeant(id) ? [id] : [])).join(' ')

/** What decides about the groups: a change of a tag leaves it as it was. */
function useArrangedProjects(arranged: ArrangementState): ArrangedProjects {
  const { registeredProjectKeys, hiddenProjectKeys, pinnedOrder, projectOrder, manualProjectOrder } = arranged
  const { linkedProjects, aliases } = arranged
  return useMemo(
    () => ({
      ...{ registeredProjectKeys, hiddenProjectKeys, pinnedOrder, projectOrder, manualProjectOrder },
      ...{ linkedProjects, aliases },
    }),
    [registeredProjectKeys, hiddenProjectKeys, pinnedOrder, projectOrder, manualProjectOrder, linkedProjects, aliases],
  )
}

/** While the pointer is in the list, nothing moves away from under it. */
function useCalmOrder(rows: readonly SessionRow[], isPointed: boolean): readonly SessionRow[] {
  // The order shown last, which has to outlive the render because the next order is measured
  // against it.
  const shown = useRef(rows)
  return useMemo(() => {
    const places = new Map(shown.current.map(({ id }, index) => [id, index]))
    // Rows that were not there before get -1 and so stand on top, in their own order, as the
    // sorting is stable. With a b c shown and c d a b coming in, the list becomes d a b c.
    const placeOf = ({ id }: SessionRow) => places.get(id) ?? -1
    shown.current = isPointed ? rows.toSorted((a, b) => placeOf(a) - placeOf(b)) : rows
    return shown.current
  }, [rows, isPointed])
}
