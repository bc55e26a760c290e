import { isRecord } from '@marnu/maker-shared/records'
import { ownerPreference } from '../../stores/ownerPreference'

export const SORT_MODES = ['activity', 'created', 'priority'] as const
export type SortMode = (typeof SORT_MODES)[number]

export const ROW_FIELDS = ['time', 'agent', 'folder', 'tokens', 'cost', 'summary'] as const
export type RowField = (typeof ROW_FIELDS)[number]

export interface SidebarView {
  readonly sortBy: SortMode
  /** One list for all, without projects. */
  readonly isFlat: boolean
  /** One list for each computer. Without other ones this means nothing. */
  readonly isByComputer: boolean
  /** Only sessions on these show; on all when it is empty. */
  readonly computers: readonly string[]
  /** What a row tells beside the title. */
  readonly rowFields: readonly RowField[]
  /** Only sessions with one of these tags show. */
  readonly tagFilter: readonly string[]
}

/** Among the ids of other computers. */
export const THIS_COMPUTER = 'this'

/** How the user wants to see the list. The same in all windows. */
export const sidebarView = ownerPreference('sidebar.view', (stored): SidebarView => {
  const { sortBy, isFlat, isByComputer, computers, rowFields, tagFilter }: Record<string, unknown> = isRecord(stored)
    ? stored
    : {}
  return {
    sortBy: SORT_MODES.find((mode) => mode === sortBy) ?? 'activity',
    isFlat: isFlat === true,
    isByComputer: isByComputer === true,
    computers: Array.isArray(computers) ? computers.filter((id) => typeof id === 'string') : [],
    rowFields: Array.isArray(rowFields) ? ROW_FIELDS.filter((field) => rowFields.includes(field)) : ['time'],
    tagFilter: Array.isArray(tagFilter) ? tagFilter.filter((id) => typeof id === 'string') : [],
  }
})

export function changeSidebarView(change: Partial<SidebarView>): void {
  const preference = sidebarView()
  preference.set({ ...preference.getSnapshot(), ...change })
}

/** With the one when it was missing, and without it when it was there. */
export function toggled<T>(list: readonly T[], one: T): readonly T[] {
  return list.includes(one) ? list.filter((other) => other !== one) : [...list, one]
}
